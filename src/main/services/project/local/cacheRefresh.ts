/** Stores the server's answers in the local copy. */

import { primaryBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import type { FolderId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { LocalDatabase } from '../../../db/index.ts';
import { upsertRows } from '../../../db/rows.ts';
import { mapInBatches } from '../mapInBatches.ts';
import { supabaseRowToBoard } from '../remote/projectRowMappers.ts';
import { type CachedBoardRow, planListRefresh } from './listRefreshPlan.ts';
import {
  BOARD_METADATA_COLS,
  boardMetadataToRow,
  boardToRow,
  HAS_BODY,
  type ProjectLocalRow,
  projectToRow,
} from './projectLocalRowMappers.ts';

const CACHED_BOARDS = `SELECT ${BOARD_METADATA_COLS}, ${HAS_BODY} AS has_body FROM boards`;

export function createCacheRefresh(getDb: () => LocalDatabase) {
  return {
    /**
     * Stores the account's complete list, or one folder if `projectId` is given. Rows that the server no longer lists
     * are deleted, except those in the trash when only one folder was read. The whole list is written at once, but only
     * if `mayStillApply` still returns true then.
     */
    async cacheRemoteProjectsToSqlite(
      remoteFolders: readonly LooseRecord[],
      remoteBoards: readonly LooseRecord[],
      {
        projectId = null,
        mayStillApply = () => true,
      }: { projectId?: FolderId | null; mayStillApply?: () => boolean } = {},
    ): Promise<void> {
      const now = new Date().toISOString();
      const folders = remoteFolders.map((row) => projectToRow(row, now));
      const boards = await mapInBatches(remoteBoards, (row) =>
        boardMetadataToRow(supabaseRowToBoard(row), String(row.project_id), now),
      );
      if (!mayStillApply()) return;
      const db = getDb();
      const plan = planListRefresh({
        folders,
        boards,
        projectId,
        cachedFolders: db.query<ProjectLocalRow>('SELECT * FROM projects'),
        cachedBoards: db.query<CachedBoardRow>(CACHED_BOARDS),
      });
      for (const { id: boardId, project_id } of plan.orphans) {
        console.warn('[projectService] skipping orphan board during cache sync:', { boardId, projectId: project_id });
      }
      const skipped = plan.orphans.length;
      if (skipped) console.warn(`[projectService] skipped ${skipped} orphan boards during cache sync`);
      const changes = [plan.folders, plan.boards, plan.unlistedBoards, plan.unlistedFolders];
      if (changes.every(({ length }) => length === 0)) return;
      db.transaction(() => {
        upsertRows(db, 'projects', plan.folders);
        upsertRows(db, 'boards', plan.boards);
        for (const id of plan.unlistedBoards) db.run('DELETE FROM boards WHERE id = ?', [id]);
        // Delete folders last, because deleting a folder also deletes the boards that are still in it.
        for (const id of plan.unlistedFolders) db.run('DELETE FROM projects WHERE id = ?', [id]);
      });
      await db.save();
    },

    /** Stores a board that was read with the body of one canvas. */
    async cacheRemoteBoardDetailToSqlite(row: LooseRecord): Promise<{ skipped: boolean; reason?: string }> {
      const db = getDb();
      if (!row.id || !row.project_id) return { skipped: true, reason: 'missing-board-row' };
      const [boardId, projectId] = [String(row.id), String(row.project_id)];
      if (!db.query('SELECT id FROM projects WHERE id = ?', [projectId]).length) {
        return { skipped: true, reason: 'missing-project' };
      }
      const board = supabaseRowToBoard(row);
      const [cached] = db.query<{ canvas_id: string | null; has_body: number; revision: number }>(
        `SELECT canvas_id, ${HAS_BODY} AS has_body, revision FROM boards WHERE id = ?`,
        [boardId],
      );
      if (
        cached?.has_body &&
        board.canvasId &&
        board.canvasId !== (cached.canvas_id || primaryBoardCanvasId(boardId))
      ) {
        return { skipped: true, reason: 'other-board-of-project' };
      }
      // Two reads may end in a different order than they began.
      if (cached && cached.revision > (board.revision ?? 0)) return { skipped: true, reason: 'older-revision' };
      upsertRows(db, 'boards', [boardToRow(board, projectId)]);
      await db.save();
      return { skipped: false };
    },
  };
}
