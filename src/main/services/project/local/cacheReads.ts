import type { BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import type { LocalDatabase, SqlRow } from '../../../db/index.ts';
import { countRows } from '../../../db/rows.ts';
import { mapInTurns } from '../mapInTurns.ts';
import { supabaseRowToProject } from '../remote/projectRowMappers.ts';
import { BOARD_METADATA_COLS, rowToBoard } from './projectLocalRowMappers.ts';

export function createCacheReads(getDb: () => LocalDatabase) {
  /**
   * Boards come without their bodies: a list refresh puts the newest revision beside whatever body was seen last, and
   * such a pair would pass the server's test for a save.
   */
  function activeBoards(where = '', values: string[] = []): Promise<BoardRecord[]> {
    const sql = `SELECT ${BOARD_METADATA_COLS} FROM boards WHERE deleted_at IS NULL ${where} ORDER BY updated_at DESC`;
    return mapInTurns(getDb().query(sql, values), rowToBoard);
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

    /** With its body, if one was ever seen. It is for looking at: it may be older than the revision beside it. */
    readBoardByIdFromSqlite(id: string): BoardRecord | null {
      const [row] = getDb().query<SqlRow>('SELECT * FROM boards WHERE id = ? AND deleted_at IS NULL', [id]);
      return row ? rowToBoard(row) : null;
    },

    countProjects: () => countRows(getDb(), 'projects'),
  };
}
