import { type CodedError, codedError } from '../../errors/codedError.ts';
import { isBoundedId } from '../content/recordRules.ts';

/** Thrown when a document is invalid. `reason` is sent to the other side of the connection. */
export interface CollaborationContractError extends CodedError {
  reason: string;
}

export function contractError(code: string, reason = 'collaboration-document-invalid'): CollaborationContractError {
  return codedError(code, { reason }) as CollaborationContractError;
}

export function normalizeBoundedId(value: unknown, label: string): string {
  if (!isBoundedId(value)) throw contractError(`board_collaboration_${label}_invalid`);
  return value;
}
