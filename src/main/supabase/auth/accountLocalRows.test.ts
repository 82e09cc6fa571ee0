/*
 * Runs the two clean-up functions one after the other on a real database in a temporary folder,
 * and checks after each which rows are left.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { getDb, initDb } from '../../db/index.ts';
import { clearAccountSQLite, removeRowsOfDeletedAccount } from './accountLocalRows.ts';

it('keeps the library, and the tabs until the account is deleted', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'account-rows-'));
  const db = await initDb({ DB_FILE_PATH: path.join(folder, 'tarvex.db') });
  db.init();
  // The two tab rows differ only in their id: 'default' belongs to no particular account, while
  // 'user:u' is the prefix followed by the user id that is passed below.
  db.exec(`
    INSERT INTO projects (id, name, created_at) VALUES ('p', 'P', '');
    INSERT INTO boards (id, project_id, name, created_at, updated_at) VALUES ('b', 'p', 'B', '', '');
    INSERT INTO project_tab_sessions (id, updated_at) VALUES ('default', ''), ('user:u', '');
    INSERT INTO library_folders (id, name, created_at) VALUES ('f', 'F', '');
  `);
  clearAccountSQLite();
  const idsOf = (table: string) =>
    getDb()
      .query<{ id: string }>(`SELECT id FROM ${table}`)
      .map(({ id }) => id);
  expect([idsOf('projects'), idsOf('boards')]).toEqual([[], []]);
  expect([idsOf('project_tab_sessions'), idsOf('library_folders')]).toEqual([['user:u'], ['f']]);
  // Only now does 'user:u' go, since the sign-out clean-up deletes just the 'default' row.
  removeRowsOfDeletedAccount('u');
  expect(idsOf('project_tab_sessions')).toEqual([]);
  fs.rmSync(folder, { recursive: true });
});
