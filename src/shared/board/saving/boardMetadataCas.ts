/**
 * The two writes that change a board row but not its content: updating the metadata and moving the board to another
 * folder. Both need the expected revision. Only values that the server has confirmed may be written to the local cache.
 */

import type { FolderId, ProjectId } from '../../ids.ts';
import type { LooseRecord } from '../../records/looseValues.ts';
import { UNTITLED } from '../../records/untitled.ts';
import { normalizeBoardRevision } from '../rows/boardRevision.ts';
import { idOrNull } from '../rows/boardScopeIds.ts';
import { isoOfMilliseconds, normalizeServerTimestamp } from '../rows/serverTime.ts';
import { type BoardDataClient, procedureResult } from './boardDataClient.ts';
import { createBoardWriteError } from './boardWriteError.ts';

/**
 * Uses the column names of the row. A field that is absent is not sent at all, whereas null is
 * sent as a value.
 */
export interface BoardMetadataPatch {
  name?: string;
  starred?: boolean;
  unsaved?: boolean;
  thumbnail_asset_id?: string | null;
  last_opened_at?: string | null;
}

/**
 * `confirmSavedAnswer` creates this only after the response has passed its checks. The ids of the
 * board, user and folder come from the request, the other values from the response.
 */
export interface ConfirmedBoardRow {
  id: string;
  user_id: string;
  project_id: string;
  board_folder_id: string | null;
  real_project_id: string | null;
  revision: number;
  updated_at: string;
  /** The revision whose asset references have been synced. */
  references_synced_revision: number | null;
}

/**
 * `patch` contains what was sent with a metadata update and is null for a move, which changes no
 * metadata fields.
 */
export interface BoardMutationReceipt {
  row: ConfirmedBoardRow;
  patch: BoardMetadataPatch | null;
  operation: 'metadata' | 'move';
}

/**
 * `expectedRevision` and `input` may come from loose records. Both are checked before anything is
 * sent.
 */
export interface BoardMetadataInput {
  userId: string;
  boardId: ProjectId;
  projectId: FolderId;
  expectedRevision: unknown;
  input: LooseRecord;
}

export interface BoardMoveInput {
  userId: string;
  boardId: ProjectId;
  fromProjectId: string;
  targetProjectId: FolderId;
  expectedRevision: unknown;
}

/**
 * The revision and the patch are checked before the call, so invalid input is rejected without
 * reaching the server. The response is then compared with what was sent, and the receipt is
 * returned only if they match.
 */
export async function updateBoardMetadataWithCas(
  client: BoardDataClient,
  { userId, boardId, projectId, expectedRevision, input }: BoardMetadataInput,
): Promise<BoardMutationReceipt> {
  const revision = requireExpectedRevision(expectedRevision, boardId);
  const patch = buildBoardMetadataCasPatch(input);
  const { data, error } = await client.rpc('update_board_metadata_cas', {
    p_user_id: userId,
    p_board_id: boardId,
    p_project_id: projectId,
    p_expected_revision: revision,
    p_patch: patch,
  });
  // An error of the call itself is passed on unchanged. Only refusals and unreadable responses
  // become board write errors.
  if (error) throw error;
  // A metadata update leaves the board in its folder, so the source and the expected folder are
  // the same.
  const sent = {
    operation: 'metadata',
    userId,
    boardId,
    revision,
    patch,
    projectId,
    sourceProjectId: projectId,
  } as const;
  return { row: readMutationAnswer(procedureResult(data), sent), patch, operation: 'metadata' };
}

/**
 * Works like the metadata update, but without a patch. The board must be in the target folder
 * afterwards, and the source folder is kept for the error about a scope mismatch.
 */
export async function moveBoardWithCas(
  client: BoardDataClient,
  { userId, boardId, fromProjectId, targetProjectId, expectedRevision }: BoardMoveInput,
): Promise<BoardMutationReceipt> {
  const revision = requireExpectedRevision(expectedRevision, boardId);
  const { data, error } = await client.rpc('move_board_cas', {
    p_user_id: userId,
    p_board_id: boardId,
    p_from_project_id: fromProjectId,
    p_target_project_id: targetProjectId,
    p_expected_revision: revision,
  });
  if (error) throw error;
  const sent = {
    operation: 'move',
    userId,
    boardId,
    revision,
    patch: null,
    projectId: targetProjectId,
    sourceProjectId: fromProjectId,
  } as const;
  return { row: readMutationAnswer(procedureResult(data), sent), patch: null, operation: 'move' };
}

/** Keeps only metadata fields. Null values are kept, because a null thumbnail removes it. */
export function buildBoardMetadataCasPatch(input: LooseRecord): BoardMetadataPatch {
  // Checks for the key and not for the value, so `{ name: '' }` sets the name to `UNTITLED`, while
  // a record without `name` leaves it out of the patch.
  const hasField = (...keys: string[]) => keys.some((key) => Object.hasOwn(input, key));
  // Spreading false adds nothing, so a field that was not given creates no key. `{ starred: 0,
  // nodeCount: 4 }` becomes `{ starred: false }`.
  const patch: BoardMetadataPatch = {
    ...(hasField('name') && { name: String(input.name || UNTITLED) }),
    ...(hasField('starred') && { starred: Boolean(input.starred) }),
    ...(hasField('unsaved') && { unsaved: Boolean(input.unsaved) }),
    ...(hasField('thumbnailAssetId', 'thumbnail_asset_id', 'thumbnail') && {
      thumbnail_asset_id: idOrNull(input.thumbnailAssetId ?? input.thumbnail_asset_id ?? input.thumbnail),
    }),
    ...(hasField('lastOpenedAt', 'last_opened_at') && {
      last_opened_at: metadataTime(input.lastOpenedAt ?? input.last_opened_at),
    }),
  };
  // Input with no metadata field, such as `{ nodeCount: 4 }`, is refused here and causes no call.
  if (!Object.keys(patch).length) {
    throw createBoardWriteError('board_metadata_patch_invalid', 'Board metadata patch is empty');
  }
  return patch;
}

/** Creates the record for the local cache from the values that the server has confirmed, not from the request. */
export function buildConfirmedBoardMetadataCacheInput(
  boardId: ProjectId,
  receipt: Partial<BoardMutationReceipt> | null | undefined,
) {
  const row: Partial<ConfirmedBoardRow> = receipt?.row ?? {};
  // For a move or a missing receipt this is an empty object, so none of the optional fields below
  // are added.
  const patch = (receipt?.operation === 'metadata' && receipt.patch) || {};
  // `in` is used instead of a check of the value, because false and null are valid: a null
  // thumbnail has to reach the cache for the removal to take effect there.
  return {
    boardId,
    projectId: row.project_id,
    boardFolderId: row.board_folder_id,
    realProjectId: row.real_project_id,
    revision: row.revision,
    referencesSyncedRevision: row.references_synced_revision ?? null,
    updatedAt: row.updated_at,
    ...('name' in patch && { name: patch.name }),
    ...('starred' in patch && { starred: patch.starred }),
    ...('unsaved' in patch && { unsaved: patch.unsaved }),
    ...('thumbnail_asset_id' in patch && { thumbnailAssetId: patch.thumbnail_asset_id }),
    ...('last_opened_at' in patch && { lastOpenedAt: patch.last_opened_at }),
  };
}

/**
 * What the response is checked against. `revision` is the one from before the write.
 */
interface SentMutation {
  operation: BoardMutationReceipt['operation'];
  userId: string;
  boardId: ProjectId;
  revision: number;
  patch: BoardMetadataPatch | null;
  /** The folder that must contain the board afterwards. */
  projectId: FolderId;
  /**
   * Only used to describe the request when the server reports a scope mismatch.
   */
  sourceProjectId: FolderId;
}

/**
 * These keys must exist in a saved response even if their value is null. This way, a missing key
 * is not mistaken for an empty value.
 */
const SCOPE_RECEIPT_KEYS = [
  'current_project_id',
  'current_board_folder_id',
  'current_real_project_id',
  'references_synced_revision',
];

/**
 * Text such as "5" is refused, as only integers count as revisions. The comparison with null lets
 * revision 0 through.
 */
function requireExpectedRevision(value: unknown, boardId: ProjectId): number {
  const revision = normalizeBoardRevision(value);
  if (revision !== null) return revision;
  throw createBoardWriteError('board_expected_revision_invalid', 'Board mutation requires a valid expected revision', {
    boardId,
  });
}

/**
 * Null clears the time. Milliseconds are converted and text must begin with a date and time;
 * anything else throws instead of being stored as null.
 */
function metadataTime(value: unknown): string | null {
  if (value === null || value === undefined) return null;
  const time = typeof value === 'number' ? isoOfMilliseconds(value) : normalizeServerTimestamp(value);
  if (time !== null) return time;
  throw createBoardWriteError('board_metadata_patch_invalid', 'Board metadata timestamp is invalid');
}

/**
 * There are three outcomes: without a status in text form the result is unconfirmed, any status
 * other than `saved` is turned into an error, and `saved` still has to pass the checks of
 * `confirmSavedAnswer`.
 */
function readMutationAnswer(answer: LooseRecord | null, sent: SentMutation): ConfirmedBoardRow {
  const label = sent.operation === 'move' ? 'Move CAS' : 'Metadata CAS';
  if (typeof answer?.status !== 'string') throw unconfirmed(sent, `${label} returned no readable result`);
  if (answer.status !== 'saved') throw refusalOf(answer, sent, label);
  return confirmSavedAnswer(answer, sent);
}

function confirmSavedAnswer(answer: LooseRecord, sent: SentMutation): ConfirmedBoardRow {
  const revision = normalizeBoardRevision(answer.server_revision);
  const updatedAt = normalizeServerTimestamp(answer.server_updated_at);
  const marker = normalizeBoardRevision(answer.references_synced_revision);
  // Normalizing gives null both for a missing marker and for an invalid one, so the raw value has
  // to tell them apart: -1 throws here, null does not.
  if (marker === null && (answer.references_synced_revision ?? null) !== null) {
    throw unconfirmed(sent, 'Board mutation returned an invalid reference marker');
  }
  // A write must raise the revision by exactly one: after sending 7, only 8 is accepted. At the
  // largest revision no write can be confirmed, because the next number normalizes to null.
  if (
    revision === null ||
    updatedAt === null ||
    revision !== sent.revision + 1 ||
    !SCOPE_RECEIPT_KEYS.every((key) => Object.hasOwn(answer, key)) ||
    !isScopeConfirmed(answer, sent) ||
    !isMarkerConfirmed(marker, revision, sent)
  ) {
    throw unconfirmed(sent, 'Board mutation returned an invalid revision, timestamp, or scope receipt');
  }
  // The casts rely on `isScopeConfirmed`, which has already made sure that both ids are text or
  // null.
  return {
    id: sent.boardId,
    user_id: sent.userId,
    project_id: sent.projectId,
    board_folder_id: answer.current_board_folder_id as string | null,
    real_project_id: answer.current_real_project_id as string | null,
    revision,
    updated_at: updatedAt,
    references_synced_revision: marker,
  };
}

function isScopeConfirmed(answer: LooseRecord, { operation, projectId }: SentMutation): boolean {
  const { current_board_folder_id: folder, current_real_project_id: workspace } = answer;
  if (answer.current_project_id !== projectId) return false;
  // A moved board must be in the target folder and have a workspace. A metadata update also
  // accepts null for both, but not undefined.
  return operation === 'move' ? folder === projectId && isId(workspace) : isIdOrNull(folder) && isIdOrNull(workspace);
}

/**
 * Checks `references_synced_revision` in the response: a move keeps or clears it, and a new thumbnail must clear it.
 */
function isMarkerConfirmed(marker: number | null, revision: number, { operation, patch }: SentMutation): boolean {
  // Null means that the references have to be synced again, which is acceptable after either
  // operation.
  if (marker === null) return true;
  // After a move from revision 7 to 8, a marker that is kept must be 8.
  if (operation === 'move') return marker === revision;
  // A metadata update to revision 8 may return an older marker such as 5, but never a newer one.
  // If the patch contains the thumbnail, even as null, only a cleared marker passes.
  return marker <= revision && !(patch && 'thumbnail_asset_id' in patch);
}

/**
 * Turns a status other than `saved` into an error with a code that callers can distinguish. The
 * values of the server are normalized first, so invalid ones appear as null in the error and don't
 * hide the refusal itself.
 */
function refusalOf(answer: LooseRecord, sent: SentMutation, label: string) {
  const { boardId, operation } = sent;
  const isMove = operation === 'move';
  const server = {
    serverRevision: normalizeBoardRevision(answer.server_revision),
    serverUpdatedAt: normalizeServerTimestamp(answer.server_updated_at),
  };
  const place = {
    currentProjectId: idOrNull(answer.current_project_id),
    currentBoardFolderId: idOrNull(answer.current_board_folder_id),
    currentRealProjectId: idOrNull(answer.current_real_project_id),
  };
  switch (answer.status) {
    case 'stale':
      return createBoardWriteError(
        isMove ? 'board_move_stale' : 'board_save_stale',
        'Board mutation rejected: the server holds a newer revision',
        { boardId, ...server, ...(isMove && place) },
      );
    case 'tombstoned':
      return createBoardWriteError('board_tombstoned', 'Deleted board cannot be mutated', { boardId });
    case 'not_found':
      return createBoardWriteError('board_not_found', 'Board to mutate was not found', { boardId });
    case 'scope_mismatch':
      // For a move, this has the same code as an outdated revision, since in both cases the
      // caller's view of the board no longer matches the server.
      return createBoardWriteError(
        isMove ? 'board_move_stale' : 'board_scope_mismatch',
        'Board project scope does not match',
        { boardId, projectId: sent.sourceProjectId, ...place, ...server },
      );
    case 'target_not_found':
      return createBoardWriteError('board_move_target_not_found', 'Board move target was not found', { boardId });
    // An unknown status doesn't tell whether the board was changed, so it is reported as
    // unconfirmed and not as a refusal.
    default:
      return unconfirmed(sent, `${label} returned an unknown status`);
  }
}

/**
 * Used when the response doesn't prove the result. The write may have happened nevertheless, so
 * this must not be read as a failed save.
 */
function unconfirmed({ boardId }: SentMutation, message: string) {
  return createBoardWriteError('board_save_unconfirmed', message, { boardId });
}

function isId(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}

/**
 * Undefined is not accepted, so a missing value can't pass as null.
 */
function isIdOrNull(value: unknown): boolean {
  return value === null || isId(value);
}
