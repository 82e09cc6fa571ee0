/** Changes the account's own folders and board rows on the server, but not the bodies of boards. */

import { idOrNull } from '../../../../shared/board/rows/boardScopeIds.ts';
import { isoOrFallback } from '../../../../shared/board/rows/serverTime.ts';
import { procedureResult } from '../../../../shared/board/saving/boardDataClient.ts';
import {
  type BoardMutationReceipt,
  moveBoardWithCas,
  updateBoardMetadataWithCas,
} from '../../../../shared/board/saving/boardMetadataCas.ts';
import { createBoardWriteError } from '../../../../shared/board/saving/boardWriteError.ts';
import type { FolderStats } from '../../../../shared/channels/project.ts';
import type { FolderId, ProjectId } from '../../../../shared/ids.ts';
import { firstPresent, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../../shared/records/untitled.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { numberOf } from './projectRowMappers.ts';
import { writeIfSupported } from './projectSpaceScope.ts';
import { allRowsOf, COUNTED, remoteFailure, rowOf, settled } from './remoteRows.ts';

type Client = ProjectUserReadContext['client'];

/**
 * Receipt of a deletion. `projectId` is null if the server named no folder, so a caller can't rely
 * on it to find the list to refresh.
 */
export interface BoardDeleteResult {
  boardId: ProjectId;
  projectId: FolderId | null;
  boardCount: number;
  nodeCount: number;
  alreadyDeleted: boolean;
}

/**
 * Besides the new counts, this tells whether `board_folders` was written too. `schema-missing` is
 * a normal result on an older server, not a failure.
 */
export type RemoteFolderStats = FolderStats & {
  projectSpaceStats: { skipped: false } | { skipped: true; reason: 'schema-missing' };
};

/**
 * `affectedProjectIds` lists the folders that the change touched: source and target for a move,
 * and one folder for a change of metadata.
 */
export type RemoteBoardChange = BoardMutationReceipt & { affectedProjectIds: string[] };

/**
 * Deletes through one procedure and builds the result from its receipt instead of reading the
 * board again.
 */
export async function deleteRemoteBoard(
  client: Client,
  userId: string,
  boardId: ProjectId,
  { mutationId = null }: { mutationId?: string | null } = {},
): Promise<BoardDeleteResult> {
  const { data, error } = await client.rpc('delete_board', {
    p_user_id: userId,
    p_board_id: boardId,
    p_mutation_id: mutationId,
  });
  if (error) throw remoteFailure(error);
  const row = procedureResult(data);
  // An answer without an error is not enough. The server may or may not have deleted the board, so
  // the caller gets an error instead of a made-up result.
  if (!row) throw createBoardWriteError('board_write_unconfirmed', 'Board delete returned no receipt', { boardId });
  // The id falls back to the requested one, so the result names a board even if the receipt does
  // not.
  return {
    boardId: idOrNull(row.deleted_board_id) ?? boardId,
    projectId: idOrNull(row.project_id),
    boardCount: numberOf(row.board_count),
    nodeCount: numberOf(row.node_count),
    alreadyDeleted: Boolean(row.already_deleted),
  };
}

/** Moves the board if a source or target folder is given. Otherwise it changes only the row's metadata. */
export async function updateRemoteBoardMetadata(
  client: Client,
  userId: string,
  input: LooseRecord,
): Promise<RemoteBoardChange> {
  const boardId = idOrNull(input.boardId ?? input.id);
  if (!boardId) throw new Error('missing boardId');
  const expectedRevision = input.expectedRevision ?? input.expected_revision ?? input.revision;
  // The presence of a key decides, not its value. An input with `toProjectId: undefined` is still
  // a move and must then pass the check of both folders, rather than silently becoming a change of
  // metadata. A plain `projectId` does not make it a move.
  const isMove = ['toProjectId', 'previousProjectId', 'fromProjectId'].some((key) => Object.hasOwn(input, key));
  if (isMove) {
    const fromProjectId = idOrNull(input.previousProjectId ?? input.fromProjectId);
    // If only the source is given under its own key, `projectId` is taken as the target. With `{
    // fromProjectId: 'a', projectId: 'b' }`, the board moves from a to b.
    const targetProjectId = idOrNull(input.toProjectId ?? input.projectId);
    if (!fromProjectId || !targetProjectId) throw new Error('board-move-project-id-required');
    const move = { userId, boardId, fromProjectId, targetProjectId, expectedRevision };
    return { ...(await moveBoardWithCas(client, move)), affectedProjectIds: [fromProjectId, targetProjectId] };
  }
  const projectId = idOrNull(input.projectId ?? input.project_id);
  if (!projectId) throw new Error('board-metadata-project-id-required');
  const change = { userId, boardId, projectId, expectedRevision, input };
  return { ...(await updateBoardMetadataWithCas(client, change)), affectedProjectIds: [projectId] };
}

/**
 * Changes one folder row and returns it together with the patch that was sent, so that the caller
 * can use the same values.
 */
export async function updateRemoteProjectMetadata(
  client: Client,
  userId: string,
  input: LooseRecord,
  now: string = new Date().toISOString(),
): Promise<{ row: LooseRecord; patch: LooseRecord }> {
  const id = idOrNull(input.projectId ?? input.id);
  if (!id) throw new Error('missing projectId');
  const patch = buildProjectMetadataPatch(input, now);
  // The filter on `user_id` limits the change to the account's own folders. `COUNTED` is needed
  // because `rowOf` accepts an empty answer only with the count 0. That case becomes
  // `project-not-updated` below, while an empty answer without a count throws earlier.
  const change = client.from('projects').update(patch, COUNTED).eq('id', id).eq('user_id', userId);
  const row = await rowOf(change.select('id, updated_at'));
  if (!row) throw new Error('project-not-updated');
  return { row, patch };
}

/**
 * Returns the columns that a change of a folder sets, both locally and on the server. Columns without a key in the
 * input are not changed.
 */
export function buildProjectMetadataPatch(input: LooseRecord, now: string) {
  const holds = (...keys: string[]) => keys.some((key) => Object.hasOwn(input, key));
  // Spreading `false` adds nothing, so an absent key leaves its column out of the update. `{}`
  // yields only `updated_at`, and `{ name: '' }` also yields `name` with `UNTITLED`.
  return {
    ...(holds('name') && { name: String(input.name || UNTITLED) }),
    ...(holds('thumbnailAssetId', 'thumbnail_asset_id', 'thumbnail') && {
      thumbnail_asset_id: idOrNull(firstPresent(input.thumbnailAssetId, input.thumbnail_asset_id, input.thumbnail)),
    }),
    ...(holds('lastOpenedAt', 'last_opened_at') && {
      last_opened_at: isoOrFallback(input.lastOpenedAt ?? input.last_opened_at, null),
    }),
    updated_at: isoOrFallback(input.updatedAt ?? input.updated_at, now),
  };
}

/**
 * Counts the boards from their rows instead of adjusting the stored numbers, so repeating it
 * corrects earlier deviations.
 */
export async function recomputeRemoteStats(
  client: Client,
  userId: string,
  folderId: FolderId,
): Promise<RemoteFolderStats> {
  // `allRowsOf` needs a function because it builds a new query for each page. The column `id` must
  // stay selected, since the next page starts after the last id.
  const rows = await allRowsOf(() =>
    client
      .from('boards')
      .select('id, node_count', COUNTED)
      .eq('project_id', folderId)
      .eq('user_id', userId)
      .is('deleted_at', null)
      // The hidden home project is in no list, so it must not be counted.
      .eq('home_library', false),
  );
  const nodeCount = rows.reduce((sum, row) => sum + numberOf(row.node_count), 0);
  const updatedAt = new Date().toISOString();
  const counts = { board_count: rows.length, node_count: nodeCount, updated_at: updatedAt };
  // Both tables receive the same counts and time. `settled` looks only at the error, so an update
  // that matches no row passes as successful.
  const write = (table: string) => settled(client.from(table).update(counts).eq('id', folderId).eq('user_id', userId));
  // This write must succeed, and an error here prevents the second one. For `board_folders`, only
  // a missing table or column is tolerated. Any other error is thrown, although `projects` has
  // been changed by then.
  await write('projects');
  const written = await writeIfSupported(() => write('board_folders'));
  return {
    boardCount: rows.length,
    nodeCount,
    updatedAt,
    projectSpaceStats: written ? { skipped: false } : { skipped: true, reason: 'schema-missing' },
  };
}
