import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { getDb, initDb } from '../../db/index.ts';
import { clearAccountSQLite, removeRowsOfDeletedAccount } from './accountLocalRows.ts';

it('keeps the library and the tabs of all accounts, until an account is deleted', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'account-rows-'));
  const db = await initDb({ DB_FILE_PATH: path.join(folder, 'tarvex.db') });
  db.init();
  db.exec(`
    INSERT INTO projects (id, name, created_at) VALUES ('p', 'P', '');
    INSERT INTO boards (id, project_id, name, created_at, updated_at) VALUES ('b', 'p', 'B', '', '');
    INSERT INTO project_tab_sessions (id, updated_at) VALUES ('default', ''), ('user:u', '');
    INSERT INTO library_folders (id, name, user_id, created_at) VALUES ('f', 'F', 'u', ''), ('g', 'G', 'other', '');
    INSERT INTO library_items (id, name, asset_type, folder_id, user_id, created_at) VALUES ('i', 'I', 'image', 'f', 'u', '');
  `);
  clearAccountSQLite();
  const idsOf = (table: string) =>
    getDb()
      .query<{ id: string }>(`SELECT id FROM ${table}`)
      .map(({ id }) => id);
  expect([idsOf('projects'), idsOf('boards')]).toEqual([[], []]);
  const kept = () => [idsOf('project_tab_sessions'), idsOf('library_folders'), idsOf('library_items')];
  expect(kept()).toEqual([['user:u'], ['f', 'g'], ['i']]);
  removeRowsOfDeletedAccount('u');
  expect(kept()).toEqual([[], ['g'], []]);
  fs.rmSync(folder, { recursive: true });
});
