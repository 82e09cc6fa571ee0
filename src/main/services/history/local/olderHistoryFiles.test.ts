/*
 * Runs the import of the old monthly files against a real database in a temporary folder, then
 * runs it again to show that the second call does nothing.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { connect } from '../../../db/localDatabase.ts';
import { migrate } from './olderHistoryFiles.ts';

it('imports the monthly files once, and moves them to a backup folder', async () => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'older-history-'));
  onTestFinished(() => fs.rmSync(root, { recursive: true }));
  const folder = path.join(root, 'history');
  fs.mkdirSync(folder);
  const write = (name: string, text: string) => fs.writeFileSync(path.join(folder, name), text);
  // The files are imported in the order of their names, so `a` from January is stored first and
  // this later `VIDEO` entry is ignored.
  write('2024-02.json', JSON.stringify({ entries: [{ id: 'a', type: 'VIDEO' }, { id: 'b' }] }));
  write('2024-01.json', JSON.stringify({ entries: [{ id: 'a', type: 'UPSCALE', createdAt: '2024-01-02' }] }));
  write('2024-03.json', 'cut off {');
  const db = connect(path.join(root, 'tarvex.db'));
  db.init();

  const move = () => migrate({ openDb: () => db, folder });
  // Counts the entries read, including the duplicate `a`, so it is 3 although the table gets two
  // rows.
  expect(await move()).toEqual({ migrated: 3, skipped: false });
  expect(db.query('SELECT id, type FROM history ORDER BY id')).toMatchObject([
    { id: 'a', type: 'UPSCALE' },
    { id: 'b', type: 'UNKNOWN' },
  ]);
  expect(fs.readdirSync(path.join(folder, 'json-backup'))).toHaveLength(3);
  expect(await move()).toEqual({ migrated: 0, skipped: true });
});
