/**
 * Creates a board row with its first body, which is the only body that the main process writes. It first checks that
 * the folder belongs to the account. Ids are never used again.
 */

import { collectBoardAssetIds } from '../../../../shared/board/assets/boardAssetIdCollector.ts';
import { primaryBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import { boardToSupabaseRow } from '../../../../shared/board/rows/boardRemoteRow.ts';
import { normalizeBoardRevision } from '../../../../shared/board/rows/boardRevision.ts';
import { workspaceIdOf } from '../../../../shared/board/rows/boardScopeIds.ts';
import { insertBoardRow } from '../../../../shared/board/saving/boardSaveCas.ts';
import { createBoardWriteError } from '../../../../shared/board/saving/boardWriteError.ts';
import type { ReferenceClaimSet } from '../../../../shared/channels/board.ts';
import type { ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId, WorkspaceId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { type AssetReferences, projectExtensions } from '../projectExtensions.ts';
import type { ProjectOperationTimer } from '../projectOperationPerf.ts';
import { boardNodeCount } from './projectRowMappers.ts';
import { isProjectSpaceSchemaMissingError } from './projectSpaceScope.ts';
import { COUNTED, rowOf } from './remoteRows.ts';

/**
 * Checks the folder and the id, builds the row, inserts it and then tries to mark its asset
 * references as synced. Everything that can refuse the board cheaply comes before the insert.
 * After the insert only an unreadable revision still throws; a failed marker becomes part of the
 * result, because the board is already stored. The revision from the insert receipt ties the steps
 * together: it identifies what the marker confirms and is returned to the caller.
 */
type Client = ProjectUserReadContext['client'];

export interface BoardCreateInput {
  projectId: FolderId;
  board: LooseRecord & { id: string };
  /**
   * Without claims, a board that shows images is still created, but its references stay
   * unconfirmed.
   */
  assetReferenceClaims?: ReferenceClaimSet | null;
}

/**
 * The same object is also passed on to `insertBoardRow`.
 */
interface CreateOptions {
  now?: string;
  performance?: Pick<ProjectOperationTimer, 'stageAsync'>;
  recoveryCopy?: boolean;
  /**
   * Leaving this out selects the registered extension, while null switches reference handling off.
   */
  references?: AssetReferences | null;
}

/**
 * The last two cases differ for the caller: only the one with `error` also produces a warning.
 */
export type AssetReferenceSync =
  | {
      ok: true;
      current: { ok: true; projectRefs: { total: 0 }; boardResults: [MarkedBoard] };
      stale: { ok: true; skipped: true; count: 0 };
    }
  | { ok: false; reason: 'board_reference_sync_unconfirmed' }
  | { ok: false; error: string };

interface MarkedBoard {
  ok: true;
  complete: true;
  boardId: ProjectId;
  revision: number;
  referenceCount: number;
  replayed: boolean;
}

export interface RemoteBoardCreateResult {
  /**
   * `referencesSyncedRevision` is either equal to `revision` or null, never an older revision.
   */
  board: LooseRecord & { id: string; revision: number; updatedAt: string; referencesSyncedRevision: number | null };
  assetReferenceSync: AssetReferenceSync;
  warnings: ProjectWarning[];
}

/**
 * Shared answer for three cases: an image without a claim, no reference service, and a marker that
 * was not accepted.
 */
const UNCONFIRMED: AssetReferenceSync = { ok: false, reason: 'board_reference_sync_unconfirmed' };

export async function writeRemoteBoardSnapshot(
  client: Client,
  userId: string,
  { projectId, board: wanted, assetReferenceClaims = null }: BoardCreateInput,
  options: CreateOptions = {},
): Promise<RemoteBoardCreateResult> {
  const { now = new Date().toISOString(), references = projectExtensions.assetReferences, performance } = options;
  const timed = performance?.stageAsync ?? untimed;
  // A new row contains only its first canvas, whatever canvas the content came from.
  const board = { ...wanted, canvasId: primaryBoardCanvasId(wanted.id), canvases: undefined };

  // Must come before the insert, because the row takes over the workspace id that this check
  // returns.
  const workspaceId = await timed('scope', () => proveOwnedFolder(client, userId, projectId));
  await timed('identity', () => requireUnusedId(client, board.id));
  // The folder id is used twice, because a folder and its entry in `board_folders` have the same
  // id.
  const place = placeOf(projectId, projectId, workspaceId);
  // Without this, a board that was emptied would keep its old node count.
  const nodeCount = boardNodeCount(board);
  // `place` is spread after the board, so folder and workspace ids that came with the content
  // cannot override the checked ones.
  const row = {
    ...boardToSupabaseRow({ ...board, ...place, nodeCount, node_count: nodeCount }, projectId, userId, now),
    id: board.id,
    // The server copies only documents that belong to this project.
    ...(typeof wanted.copiedFrom === 'string' && { copied_from: wanted.copiedFrom }),
  };
  // Without a reference service the row is inserted as it is.
  const stamped = references?.stampAssetReferenceClaimRequirement(row, assetReferenceClaims, board.id) ?? row;
  const receipt = await timed('persist', () => insertBoardRow(client, stamped, options));

  const revision = normalizeBoardRevision(receipt.revision);
  // The row exists at this point, but without a revision neither the marker nor the returned
  // record could say which state they refer to.
  if (revision === null) {
    throw createBoardWriteError('board_revision_invalid', 'Persisted board row returned an invalid revision', {
      boardId: board.id,
    });
  }
  // The server's time takes precedence over the one that was sent. Marker and result use the same
  // value.
  const updatedAt = receipt.updated_at ?? row.updated_at;
  const marker = { userId, boardId: board.id, revision, expectedUpdatedAt: updatedAt };
  const referenceClaims = assetReferenceClaims?.claims ?? [];
  // With images A and B on the board and a claim only for A, the marker is not even attempted and
  // the board stays unconfirmed.
  const sync = areAssetsClaimed(board, referenceClaims)
    ? await timed('asset-reference-sync', () => markBoardReferencesSynced(references, { ...marker, referenceClaims }))
    : UNCONFIRMED;
  const referencesSyncedRevision = sync.ok ? revision : null;
  // Folder, workspace and creation time come from the receipt where it has them, otherwise from
  // the values that were sent.
  return {
    board: {
      ...board,
      ...placeOf(projectId, receipt.board_folder_id ?? projectId, receipt.real_project_id ?? workspaceId),
      createdAt: receipt.created_at ?? row.created_at,
      updatedAt,
      revision,
      referencesSyncedRevision,
      references_synced_revision: referencesSyncedRevision,
    },
    assetReferenceSync: sync,
    warnings: 'error' in sync ? [{ code: 'asset_reference_sync_failed', error: sync.error }] : [],
  };
}

/**
 * Stands in for the timer, so that the steps above are written only once.
 */
function untimed<Result>(_stage: string, work: () => Promise<Result>): Promise<Result> {
  return work();
}

/** Returns the workspace of the folder. Throws if the folder does not belong to the account. */
async function proveOwnedFolder(client: Client, userId: string, folderId: FolderId): Promise<string> {
  const details = { projectId: folderId };
  // Starts before the project is known, to save a round trip. It filters only by id, so that a
  // folder with a different owner is reported as a mismatch and not as missing.
  const folderRead = rowOf(
    client.from('board_folders').select('id, user_id, project_id', COUNTED).eq('id', folderId).limit(1),
  );
  // If the project does not exist, the other read is no longer awaited. This avoids an unhandled rejection.
  folderRead.catch(() => {});
  const project = await rowOf(
    client.from('projects').select('id, user_id', COUNTED).eq('id', folderId).eq('user_id', userId).limit(1),
  );
  if (!project) throw createBoardWriteError('project_not_found', 'Owned project not found', details);

  const workspaceId = workspaceIdOf(userId);
  try {
    const folder = await folderRead;
    if (!folder) throw createBoardWriteError('board_folder_not_found', 'Owned board folder not found', details);
    // The folder must match in both respects: the account as owner and the account's workspace as
    // parent.
    if (folder.user_id !== userId || folder.project_id !== workspaceId) {
      const message = 'Board folder ownership scope does not match';
      throw createBoardWriteError('board_folder_scope_mismatch', message, details);
    }
  } catch (error) {
    // A server without workspaces has no such table, so there the owned project row is proof
    // enough. The errors thrown in the block above also pass through here and are thrown on.
    if (!isProjectSpaceSchemaMissingError(error)) throw error;
  }
  return workspaceId;
}

/**
 * Filters neither by account nor by `deleted_at`, so a deleted board still blocks its id.
 */
async function requireUnusedId(client: Client, boardId: ProjectId): Promise<void> {
  const row = await rowOf(client.from('boards').select('id', COUNTED).eq('id', boardId).limit(1));
  if (row) throw createBoardWriteError('board_already_exists', 'Board id already exists', { boardId });
}

/**
 * Gives every id in both spellings, so that readers of records and of rows find the same place.
 */
function placeOf(folderId: FolderId, boardFolderId: FolderId, realProjectId: WorkspaceId) {
  return {
    projectId: folderId,
    project_id: folderId,
    boardFolderId,
    board_folder_id: boardFolderId,
    realProjectId,
    real_project_id: realProjectId,
  };
}

/** Checks that every image has a claim, because the server may delete images without one as unused. */
function areAssetsClaimed(board: LooseRecord, claims: readonly object[]): boolean {
  const claimed = new Set(claims.map((claim) => recordOf(claim).assetId));
  // Only images in nodes need a claim. A board without any passes, because `every` is true for an
  // empty list.
  const shown = collectBoardAssetIds(board, { withEntries: true }).filter(({ source }) => source === 'node');
  return shown.every(({ assetId }) => claimed.has(assetId));
}

/**
 * Never throws, because the board already exists. Assets of an unmarked revision count as in use and are not deleted.
 */
async function markBoardReferencesSynced(
  references: AssetReferences | null,
  marker: Parameters<AssetReferences['syncBoardReferencesWithRetry']>[0],
): Promise<AssetReferenceSync> {
  if (!references) return UNCONFIRMED;
  const { boardId, revision } = marker;
  const report = (code: string, reason: string) =>
    references.reportBoardReferenceSyncFailure({ boardId, revision, code, reason });
  try {
    const result = await references.syncBoardReferencesWithRetry(marker);
    // An answer without a row counts as a failure too, even if it says ok.
    if (!result.ok || !result.row) {
      report('sync_marker_update_failed', messageOf(result.error) || result.reason || 'unknown_error');
      return UNCONFIRMED;
    }
    const { referenceCount = 0, replayed = false } = result;
    const marked = { ok: true, complete: true, boardId, revision, referenceCount, replayed } as const;
    // Only the new board was marked, so the parts about other references are constant.
    return {
      ok: true,
      current: { ok: true, projectRefs: { total: 0 }, boardResults: [marked] },
      stale: { ok: true, skipped: true, count: 0 },
    };
  } catch (error) {
    // Reported like a refused marker, but the message is also returned, which leads to the
    // warning.
    report('sync_marker_threw', messageOf(error));
    return { ok: false, error: messageOf(error) };
  }
}
