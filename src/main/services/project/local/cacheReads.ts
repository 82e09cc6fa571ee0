import type { BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import type { LocalDatabase, SqlRow } from '../../../db/index.ts';
import { countRows } from '../../../db/rows.ts';
import { mapInBatches } from '../mapInBatches.ts';
import { supabaseRowToProject } from '../remote/projectRowMappers.ts';
import { BOARD_METADATA_COLS, rowToBoard } from './projectLocalRowMappers.ts';

export function createCacheReads(getDb: () => LocalDatabase) {
  /**
   * Returns boards without their bodies. A list refresh stores the newest revision next to an older body, and saving
   * that combination would overwrite newer content on the server.
   */
  function activeBoards(where = '', values: string[] = []): Promise<BoardRecord[]> {
    const sql = `SELECT ${BOARD_METADATA_COLS} FROM boards WHERE deleted_at IS NULL ${where} ORDER BY updated_at DESC`;
    return mapInBatches(getDb().query(sql, values), rowToBoard);
  }

  return {
    async readAllProjectsFromSqlite(): Promise<ProjectRecord[]> {
      const folders = getDb().query('SELECT * FROM projects ORDER BY is_default DESC, created_at');
      const boardsOf = Map.groupBy(await activeBoards(), ({ projectId }) => projectId);
      return folders.map((row) => ({ ...supabaseRowToProject(row), boards: boardsOf.get(String(row.id)) ?? [] }));
    },

    async readProjectByIdFromSqlite(id: string): Promise<ProjectRecord | null> {
      const [row] = getDb().query('SELECT * FROM projects WHERE id = ?', [id]);
      return row ? { ...supabaseRowToProject(row), boards: await activeBoards('AND project_id = ?', [id]) } : null;
    },

    /**
     * Returns the board with the last body that was read, if any. Use it only for display, because the body may be
     * older than the revision.
     */
    readBoardByIdFromSqlite(id: string): BoardRecord | null {
      const [row] = getDb().query<SqlRow>('SELECT * FROM boards WHERE id = ? AND deleted_at IS NULL', [id]);
      return row ? rowToBoard(row) : null;
    },

    countProjects: () => countRows(getDb(), 'projects'),
  };
}
