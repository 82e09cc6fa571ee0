/** What the board writes need of the hosted back end's client, whoever owns it. */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';

export interface BoardDataClient {
  rpc(procedure: string, args: Record<string, unknown>): PromiseLike<{ data: unknown; error: unknown }>;
}

/** A procedure answers one record, or a list whose first element is the answer. */
export function firstAnswer(data: unknown): LooseRecord | null {
  const answer: unknown = Array.isArray(data) ? data[0] : data;
  return isRecord(answer) ? answer : null;
}
