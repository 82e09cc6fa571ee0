/**
 * The only two writes that send the content of a board to the server: creating a board, which never changes an existing
 * row, and saving, which needs the expected revision. Everything that isn't a confirmed success is reported as an
 * error.
 */
import type { FolderId, ProjectId } from '../../ids.ts';
import type { LooseRecord } from '../../records/looseValues.ts';
import type { BoardRemoteRow } from '../rows/boardRemoteRow.ts';
import { normalizeBoardRevision } from '../rows/boardRevision.ts';
import { idOrNull } from '../rows/boardScopeIds.ts';
import { normalizeServerTimestamp } from '../rows/serverTime.ts';
import { type BoardDataClient, procedureResult } from './boardDataClient.ts';
import { createBoardWriteError } from './boardWriteError.ts';

/**
 * boardSaveRpcError compares the server's message with these whole texts and reuses them as error
 * codes, so after changing one here the refusal falls through as an unknown error.
 */
export const BOARD_SAVE_ASSET_NOT_LIVE = 'board_save_asset_not_live';
export const BOARD_SAVE_ASSET_SCAN_FAILED = 'board_save_asset_scan_failed';
export const BOARD_CANVAS_NOT_FOUND = 'board_canvas_not_found';

/** The procedure rejects unknown keys, so only these are copied from the row. */
export const BOARD_SAVE_CAS_PAYLOAD_KEYS = Object.freeze([
  'name',
  'starred',
  'unsaved',
  'thumbnail_asset_id',
  'node_count',
  'nodes_json',
  'edges_json',
  'draw_strokes_map_json',
  'flow_strokes_json',
  'global_references_json',
  'object_analysis_json',
  'planning_json',
  'schema_version',
  'last_opened_at',
  'last_mutation_id',
  'canvas_id',
] as const);

export interface BoardWriteReceipt {
  id: string;
  user_id: string;
  project_id: string;
  board_folder_id: string | null;
  real_project_id: string | null;
  created_at: string | null;
  updated_at: string | null;
}

/** The revision is returned unchecked; the caller has to validate it. */
export type BoardCreateReceipt = BoardWriteReceipt & { revision: unknown };
/**
 * readSaveAnswer throws before it builds this receipt if the revision or the time can't be
 * normalized, so neither is null here. created_at still may be.
 */
export type BoardSaveReceipt = BoardWriteReceipt & { revision: number; updated_at: string };

export interface BoardSaveInput {
  userId: string;
  projectId: FolderId;
  boardId: ProjectId;
  expectedRevision: number;
  /** The version that was loaded with the content. Omit it if it is unknown. */
  expectedLifecycleVersion?: number | null;
  row: Partial<BoardRemoteRow>;
  /**
   * Unless this is exactly true, expectedLifecycleVersion is dropped without being validated or
   * sent.
   */
  lifecycleFenceEnabled?: boolean;
}

interface CreateOptions {
  /** True for a new board that contains changes from a save that failed because of a conflict. */
  recoveryCopy?: boolean;
}

/**
 * Accepts the answer only if it names the id that was sent. No row, or another board's id, becomes
 * board_write_unconfirmed, because it doesn't prove that this row was stored.
 */
export async function insertBoardRow(
  client: BoardDataClient,
  row: BoardRemoteRow & { id: string },
  options: CreateOptions = {},
): Promise<BoardCreateReceipt> {
  const { data, error } = await buildBoardCreateQuery(client, row, options);
  if (error) throw boardSaveRpcError(error, row.id);
  const answer = procedureResult(data);
  if (!answer?.board_id || answer.board_id !== row.id) {
    throw createBoardWriteError('board_write_unconfirmed', 'Board write did not return a persisted row', {
      boardId: row.id,
    });
  }
  return {
    id: row.id,
    user_id: row.user_id,
    ...placeOf(answer, row.project_id),
    created_at: normalizeServerTimestamp(answer.server_created_at),
    updated_at: normalizeServerTimestamp(answer.server_updated_at),
    revision: answer.server_revision,
  };
}

/**
 * Picks the procedure by recoveryCopy and returns the query without awaiting it. The row goes out
 * whole, whereas a save copies a fixed list of keys.
 */
export function buildBoardCreateQuery(
  client: BoardDataClient,
  row: BoardRemoteRow,
  { recoveryCopy = false }: CreateOptions = {},
): ReturnType<BoardDataClient['rpc']> {
  const procedure = recoveryCopy === true ? 'create_private_board_recovery_snapshot' : 'create_private_board_snapshot';
  return client.rpc(procedure, { p_user_id: row.user_id, p_project_id: row.project_id, p_row: row });
}

export async function saveBoardRowWithCas(client: BoardDataClient, input: BoardSaveInput): Promise<BoardSaveReceipt> {
  const { boardId, projectId, userId } = input;
  // The payload is built before the request, so an invalid lifecycle version rejects the save
  // without calling the server. input doubles as the options argument, from which
  // lifecycleFenceEnabled is read.
  const payload = buildBoardSaveCasPayload(input.row, input.expectedLifecycleVersion, input);
  const { data, error } = await client.rpc('save_board_snapshot_cas', {
    p_user_id: userId,
    p_board_id: boardId,
    p_project_id: projectId,
    p_expected_revision: input.expectedRevision,
    p_payload: payload,
  });
  if (error) throw boardSaveRpcError(error, boardId);
  return readSaveAnswer(procedureResult(data), input);
}

export function buildBoardSaveCasPayload(
  row: Partial<BoardRemoteRow>,
  expectedLifecycleVersion: number | null = null,
  { lifecycleFenceEnabled = false }: { lifecycleFenceEnabled?: boolean } = {},
): Record<string, unknown> {
  // With the fence off, a version of 3 turns into null here, skips the check and adds no key. With
  // it on, 3 is checked and sent, 0 is valid too, and null still adds no key.
  const version = lifecycleFenceEnabled === true ? expectedLifecycleVersion : null;
  // Lifecycle versions have the same range as revisions.
  if (version !== null && normalizeBoardRevision(version) === null) {
    throw createBoardWriteError('personal_board_trash_input_invalid');
  }
  // An undefined value drops its key, but null stays and is sent, so a partial row says nothing
  // about the fields it lacks.
  const values = BOARD_SAVE_CAS_PAYLOAD_KEYS.map((key) => [key, row[key]] as const);
  return {
    ...(version !== null && { expectedLifecycleVersion: version }),
    ...Object.fromEntries(values.filter(([, value]) => value !== undefined)),
  };
}

/** Converts an error of either procedure to the error to throw. Unknown errors are returned unchanged. */
export function boardSaveRpcError(error: unknown, boardId: ProjectId): unknown {
  switch (refusalText(error, 'message')) {
    case BOARD_SAVE_ASSET_SCAN_FAILED:
      return createBoardWriteError(BOARD_SAVE_ASSET_SCAN_FAILED, 'Board save refused: the body could not be checked', {
        boardId,
      });
    case BOARD_CANVAS_NOT_FOUND:
      return createBoardWriteError(
        BOARD_CANVAS_NOT_FOUND,
        'Board save refused: that board of the project is not there',
        { boardId },
      );
    case BOARD_SAVE_ASSET_NOT_LIVE: {
      // The details must consist of the count alone, with one to nine digits. not_live_assets=0
      // gives 0, while ten digits or missing details give null, so null means an unknown count and
      // not zero.
      const count = /^not_live_assets=(\d{1,9})$/.exec(refusalText(error, 'details'))?.[1];
      return createBoardWriteError(BOARD_SAVE_ASSET_NOT_LIVE, 'Board save refused: it names an image being deleted', {
        boardId,
        notLiveAssetCount: count === undefined ? null : Number(count),
      });
    }
    default:
      // The same object is returned, so its own fields, such as the code of a duplicate key, stay
      // readable for the caller.
      return error;
  }
}

/**
 * Only the status 'saved' leads to a receipt; the others throw. The board and user ids in the
 * receipt are those of the request, not values read from the answer.
 */
function readSaveAnswer(answer: LooseRecord | null, { boardId, projectId, userId }: BoardSaveInput): BoardSaveReceipt {
  const unconfirmed = (message: string) => createBoardWriteError('board_save_unconfirmed', message, { boardId });
  if (typeof answer?.status !== 'string') throw unconfirmed('CAS save returned no readable result');
  // Both are normalized ahead of the switch because three statuses use them. For 'saved' a null is
  // a failure; for 'stale' and 'scope_mismatch' it is passed on in the error details.
  const serverRevision = normalizeBoardRevision(answer.server_revision);
  const serverUpdatedAt = normalizeServerTimestamp(answer.server_updated_at);
  switch (answer.status) {
    case 'saved':
      // The comparison is with null because revision 0 is valid and a falsy test would reject it.
      if (serverRevision === null || serverUpdatedAt === null) {
        throw unconfirmed('CAS save returned an invalid revision or timestamp');
      }
      return {
        id: boardId,
        user_id: userId,
        ...placeOf(answer, projectId),
        created_at: normalizeServerTimestamp(answer.current_created_at),
        updated_at: serverUpdatedAt,
        revision: serverRevision,
      };
    case 'stale':
      throw createBoardWriteError('board_save_stale', 'Board save rejected: the server holds a newer revision', {
        boardId,
        serverRevision,
        serverUpdatedAt,
      });
    case 'tombstoned':
      throw createBoardWriteError('board_tombstoned', 'Deleted board cannot be restored by a snapshot save', {
        boardId,
      });
    case 'not_found':
      throw createBoardWriteError('board_not_found', 'Board to save was not found', { boardId });
    case 'scope_mismatch':
      throw createBoardWriteError('board_scope_mismatch', 'Board project scope does not match', {
        boardId,
        projectId,
        currentProjectId: idOrNull(answer.current_project_id),
        serverRevision,
        serverUpdatedAt,
      });
    default:
      throw unconfirmed('CAS save returned an unknown status');
  }
}

/**
 * A missing current_project_id is replaced by the folder of the request. The other two ids have no
 * such fallback and become null.
 */
function placeOf(answer: LooseRecord, folderId: FolderId) {
  return {
    project_id: idOrNull(answer.current_project_id) ?? folderId,
    board_folder_id: idOrNull(answer.current_board_folder_id),
    real_project_id: idOrNull(answer.current_real_project_id),
  };
}

/**
 * The error can have any shape, so a null error, a missing field and a value that isn't text all
 * give an empty string, which matches no code and no count.
 */
function refusalText(error: unknown, field: 'message' | 'details'): string {
  const value = (error as Record<string, unknown> | null | undefined)?.[field];
  return typeof value === 'string' ? value : '';
}
