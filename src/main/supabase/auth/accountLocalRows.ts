import { messageOf } from '../../../shared/errors/codedError.ts';
import { getDb } from '../../db/index.ts';
import { TAB_SESSION_ID_PREFIX } from '../../services/project/local/projectTabSessionRepository.ts';

/**
 * Deletes the account's projects, boards, jobs and history from the local database when the user signs out. They are on
 * the server. The library stays, because it exists only on this computer, and so do the saved tabs of each account and
 * the history entries that the server has not received yet.
 */
export function clearAccountSQLite(): void {
  const db = getDb();
  try {
    db.transaction(() => {
      for (const table of ['jobs', 'history', 'boards', 'projects']) db.run(`DELETE FROM ${table}`);
      db.run("DELETE FROM project_tab_sessions WHERE id = 'default'");
    });
    // Without VACUUM, the file would keep its size, and saving it would take as long as before.
    db.exec('VACUUM');
    db.saveDb();
    console.log('[Auth] SQLite account data cleared (library preserved)');
  } catch (error) {
    console.warn('[Auth] clearAccountSQLite failed:', messageOf(error));
  }
}

/** Deletes what a sign-out keeps for the next sign-in, except for the library, which also has files. */
export function removeRowsOfDeletedAccount(userId: string): void {
  const db = getDb();
  try {
    db.transaction(() => {
      db.run('DELETE FROM history_outbox WHERE user_id = ?', [userId]);
      db.run('DELETE FROM project_tab_sessions WHERE id = ?', [`${TAB_SESSION_ID_PREFIX}${userId}`]);
    });
    db.saveDb();
  } catch (error) {
    console.warn('[Auth] rows of a deleted account remain:', messageOf(error));
  }
}
