/** Deletes a folder on the server and moves its board rows to another one, in a single call. */

import { normalizeBoardRevision } from '../../../../shared/board/rows/boardRevision.ts';
import { idOrNull } from '../../../../shared/board/rows/boardScopeIds.ts';
import { normalizeServerTimestamp } from '../../../../shared/board/rows/serverTime.ts';
import type { ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { DEFAULT_PROJECT_NAME } from './projectRowMappers.ts';
import { allRowsOf, COUNTED, IDS_PER_QUERY, listFilter, remoteFailure, rowOf } from './remoteRows.ts';

/**
 * The order of the steps matters: read the source folder, choose the target, list the ids of the
 * source's boards, call the server procedure, then read the moved rows back. The ids must be
 * listed before the call, because afterwards nothing here tells the moved boards from those that
 * were already in the target. Failures up to and including the call are thrown. Once a valid
 * receipt has arrived, problems with the moved rows only show up in `warnings` and in the
 * completeness flag.
 */
type Client = ProjectUserReadContext['client'];

export interface MovedBoardReceipt {
  boardId: ProjectId;
  serverRevision: number;
  serverUpdatedAt: string;
  currentProjectId: string;
  currentBoardFolderId: string;
  currentRealProjectId: string;
  /**
   * Null means that the row has no marker. A marker that is present but unreadable rejects the
   * whole receipt instead.
   */
  referencesSyncedRevision: number | null;
}

export interface ProjectDeleteResult {
  projectId: FolderId;
  targetProjectId: FolderId;
  /**
   * The three counts are null together, namely when the deletion was concluded from the missing
   * folder and not from a receipt.
   */
  movedBoards: number | null;
  boardCount: number | null;
  nodeCount: number | null;
  movedBoardReceipts: MovedBoardReceipt[];
  /**
   * False does not mean that the deletion failed, only that the receipts may not cover every moved
   * board.
   */
  movedBoardReceiptsComplete: boolean;
  deleteReceiptConfirmed: boolean;
  warnings: ProjectWarning[];
}

/** These messages match those of the local cache, because callers distinguish the errors by them. */
export const SOURCE_PROJECT_NOT_FOUND = 'source_project_not_found';
export const DEFAULT_PROJECT_DELETE_FORBIDDEN = 'default-project-delete-forbidden';
export const TARGET_PROJECT_NOT_FOUND = 'target-default-project-not-found';

const MOVED_COLUMNS =
  'id, project_id, board_folder_id, real_project_id, revision, updated_at, references_synced_revision';

export async function deleteRemoteProject(
  client: Client,
  userId: string,
  id: string,
  { targetProjectId = null }: { targetProjectId?: FolderId | null } = {},
): Promise<ProjectDeleteResult> {
  const source = await readFolder(client, userId, id);
  if (!source) throw new Error(SOURCE_PROJECT_NOT_FOUND);
  // Either sign is enough, so a folder that has the reserved name but no flag is protected too.
  if (source.is_default === true || source.name === DEFAULT_PROJECT_NAME) {
    throw new Error(DEFAULT_PROJECT_DELETE_FORBIDDEN);
  }
  // The default folder is looked up only if the caller passed no target. The source itself is
  // refused as target, because its boards would have nowhere to go.
  const target = targetProjectId ?? (await findDefaultFolder(client, userId, id));
  if (!target || target === id) throw new Error(TARGET_PROJECT_NOT_FOUND);
  // There is no filter on `deleted_at`, so boards that are marked as deleted are listed as well.
  // The length of this list is later compared with the server's count of moved boards.
  const boardRows = await allRowsOf(() =>
    client.from('boards').select('id', COUNTED).eq('user_id', userId).eq('project_id', id),
  );

  const { data, error } = await client.rpc('delete_project_move_boards', {
    p_project_id: id,
    p_target_project_id: target,
    p_user_id: userId,
  });
  if (error) throw remoteFailure(error);
  const counts = readDeleteReceipt(data, id);
  if (!counts) {
    // The answer was unreadable, so check whether the folder still exists. It counts as deleted only if it is gone.
    if (await readFolder(client, userId, id)) throw codedError('project_delete_unconfirmed');
    return {
      projectId: id,
      targetProjectId: target,
      movedBoards: null,
      boardCount: null,
      nodeCount: null,
      movedBoardReceipts: [],
      movedBoardReceiptsComplete: false,
      deleteReceiptConfirmed: false,
      warnings: [{ code: 'project_delete_receipt_invalid' }],
    };
  }

  const boardIds = boardRows.map((row) => String(row.id));
  const { receipts, warnings } = await readMovedBoards(client, userId, target, boardIds);
  // Three numbers must agree. With 5 ids listed, 5 boards counted by the server and 4 readable
  // rows, the result is incomplete and the warning says expected 5, received 4.
  const complete = boardIds.length === counts.movedBoards && receipts.length === counts.movedBoards;
  // If the read failed as a whole, its own warning already explains the gap, so no second one is
  // added.
  if (!complete && !warnings.some(({ code }) => code === 'moved_board_receipts_unavailable')) {
    const facts = { expected: counts.movedBoards, received: receipts.length };
    warnings.push({ code: 'moved_board_receipts_incomplete', ...facts });
  }
  return {
    projectId: id,
    targetProjectId: target,
    ...counts,
    movedBoardReceipts: receipts,
    movedBoardReceiptsComplete: complete,
    deleteReceiptConfirmed: true,
    warnings,
  };
}

function readFolder(client: Client, userId: string, id: string): Promise<LooseRecord | null> {
  return rowOf(
    client.from('projects').select('id, name, is_default', COUNTED).eq('id', id).eq('user_id', userId).limit(1),
  );
}

/**
 * Descending order puts true before false, so a flagged folder wins over one that only has the
 * reserved name, and the oldest wins among equals. Returns null if the account has no such folder
 * besides `exceptId`.
 */
async function findDefaultFolder(client: Client, userId: string, exceptId: string): Promise<string | null> {
  const row = await rowOf(
    client
      .from('projects')
      .select('id', COUNTED)
      .eq('user_id', userId)
      .neq('id', exceptId)
      .or(`is_default.eq.true,name.eq.${DEFAULT_PROJECT_NAME}`)
      .order('is_default', { ascending: false })
      .order('created_at')
      .limit(1),
  );
  return row && String(row.id);
}

/**
 * Accepts exactly one row, which must name the deleted folder and hold three valid counts.
 * Anything else gives null, and the caller then looks for the folder itself. Counts of 3, 10 and
 * 42 are accepted in this order as moved boards, boards and nodes.
 */
function readDeleteReceipt(data: unknown, id: string) {
  const [row, ...others]: LooseRecord[] = Array.isArray(data) ? data : [];
  const counts = [row?.moved_board_count, row?.target_board_count, row?.target_node_count];
  const isReceipt = row?.deleted_project_id === id && !others.length && counts.every(isCount);
  if (!isReceipt) return null;
  // The defaults never apply, because the check above has already ensured three numbers. They only
  // give the values a definite type.
  const [movedBoards = 0, boardCount = 0, nodeCount = 0] = counts.map(Number);
  return { movedBoards, boardCount, nodeCount };
}

/** The folder is already deleted, so errors from here on are only warnings. */
async function readMovedBoards(client: Client, userId: string, target: string, boardIds: readonly string[]) {
  const receipts: MovedBoardReceipt[] = [];
  const warnings: ProjectWarning[] = [];
  try {
    for (const ids of slicesOf(boardIds, IDS_PER_QUERY)) {
      // The filter on the target leaves out a board that has been moved elsewhere in the meantime.
      // It then counts as missing and makes the receipts incomplete.
      const rows = await allRowsOf(() =>
        client
          .from('boards')
          .select(MOVED_COLUMNS, COUNTED)
          .eq('user_id', userId)
          .eq('project_id', target)
          .filter('id', 'in', listFilter(ids)),
      );
      for (const row of rows) {
        const receipt = readMovedBoard(row, target);
        if (receipt) receipts.push(receipt);
        else warnings.push({ code: 'moved_board_receipt_invalid', boardId: idOrNull(row.id) });
      }
    }
    return { receipts, warnings };
  } catch (error) {
    // Receipts from earlier slices are dropped too, so a failed read never looks like a partial
    // success.
    return { receipts: [], warnings: [{ code: 'moved_board_receipts_unavailable', error: messageOf(error) }] };
  }
}

/**
 * Returns null as soon as one required value is missing or unreadable, so callers never get a
 * half-filled receipt.
 */
function readMovedBoard(row: LooseRecord, target: string): MovedBoardReceipt | null {
  const boardId = idOrNull(row.id);
  const serverRevision = normalizeBoardRevision(row.revision);
  const serverUpdatedAt = normalizeServerTimestamp(row.updated_at);
  const currentRealProjectId = idOrNull(row.real_project_id);
  const referencesSyncedRevision = normalizeBoardRevision(row.references_synced_revision);
  // An absent marker and an unreadable one both end up as null above, so the raw value has to tell
  // them apart.
  const isMarkerReadable = (row.references_synced_revision ?? null) === null || referencesSyncedRevision !== null;
  // Both folder columns must name the target. A row where only one was changed is not accepted as
  // moved.
  const isInTarget = row.project_id === target && row.board_folder_id === target;
  if (!boardId || serverRevision === null || !serverUpdatedAt || !currentRealProjectId) return null;
  if (!isInTarget || !isMarkerReadable) return null;
  return {
    boardId,
    serverRevision,
    serverUpdatedAt,
    currentProjectId: target,
    currentBoardFolderId: target,
    currentRealProjectId,
    referencesSyncedRevision,
  };
}

function isCount(value: unknown): boolean {
  // Does not convert first, so the text "3" is rejected, as are 2.5 and -1.
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
