/** The part of the back end's client that is needed to save boards. */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';

export interface BoardDataClient {
  rpc(procedure: string, args: Record<string, unknown>): PromiseLike<{ data: unknown; error: unknown }>;
}

/** Returns the result of a procedure, which is either a record or a list with one record. */
export function procedureResult(data: unknown): LooseRecord | null {
  const answer: unknown = Array.isArray(data) ? data[0] : data;
  return isRecord(answer) ? answer : null;
}
