import { type CodedError, codedError } from '../../errors/codedError.ts';
import { isBoundedId } from '../content/recordRules.ts';

/** A document that breaks the contract; `reason` is the word that the other side of a connection is told. */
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
