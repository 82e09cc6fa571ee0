import { messageOf } from '../../../shared/errors/codedError.ts';
import { getDb } from '../../db/index.ts';

/**
 * Takes the account's rows out of the local database when it leaves. Projects, boards and history come back from the
 * server. The library stays, since it exists on this computer alone, and so do the open tabs of every account.
 */
export function clearAccountSQLite(): void {
  const db = getDb();
  try {
    db.transaction(() => {
      for (const table of ['jobs', 'history', 'boards', 'projects']) db.run(`DELETE FROM ${table}`);
      db.run("DELETE FROM project_tab_sessions WHERE id = 'default'");
    });
    // Otherwise the file keeps its size, and with it the time that this save takes.
    db.exec('VACUUM');
    db.saveDb();
    console.log('[Auth] SQLite account data cleared (library preserved)');
  } catch (error) {
    console.warn('[Auth] clearAccountSQLite failed:', messageOf(error));
  }
}
