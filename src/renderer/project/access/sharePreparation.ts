/** Builds the request that converts a private board into a shared document. */

import { BOARD_SNAPSHOT_SCHEMA_VERSION } from '../../../shared/board/content/boardSnapshotSchema.ts';
import { BOARD_BODY_FIELDS, isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../shared/records/looseValues.ts';

/** The server is still working on these preparations, so they are continued instead of started again. */
const CONTINUED_PHASES: readonly unknown[] = ['requested', 'document_bootstrap'];

/**
 * Returns the content as stored. Throws if a field is missing, because sharing would delete that part for everybody.
 */
export function buildSharePreparationBody(board: LooseRecord | null | undefined): LooseRecord {
  if (!isRecord(board) || !isBoardBodyLoaded(board)) {
    throw refusal('board_share_prepare_board_body_unavailable', 'document_validation');
  }
  if (!BOARD_BODY_FIELDS.every((field) => Object.hasOwn(board, field))) {
    throw refusal('board_share_prepare_board_body_incomplete', 'document_validation');
  }
  const body = Object.fromEntries(BOARD_BODY_FIELDS.map((field) => [field, board[field]]));
  return { schemaVersion: board.schemaVersion ?? BOARD_SNAPSHOT_SCHEMA_VERSION, ...body };
}

export function resolveSharePreparationOperationId(
  last: { phase?: unknown; operationId?: unknown } | null | undefined,
  createId: (() => string) | undefined = () => crypto.randomUUID(),
): string {
  const { phase, operationId } = last ?? {};
  if (CONTINUED_PHASES.includes(phase) && typeof operationId === 'string' && operationId) return operationId;
  const id = createId?.();
  if (!id) throw refusal('board_share_prepare_operation_id_unavailable', 'request_validation');
  return id;
}

function refusal(code: string, stage: string): Error {
  return codedError(code, { stage });
}
