/*
 * Runs `removeFilesOfDeletedAccount` against real files in a temporary folder and a real database.
 * Two accounts get the same set of data: a library row, an image editor draft, six folders with
 * one file each and a named office copy. The paths are bound and the database is opened first,
 * because the stores and the removal both look them up when they run. The test then deletes one
 * account and compares file counts, folders and rows.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it } from 'vitest';
import { initDb } from '../../db/index.ts';
import { bindAppPaths, PATHS } from '../../utils/appPaths.ts';
import { drawingAccountRoot } from '../drawing/drawingAccountScope.ts';
import { createImageEditorDraftStore } from '../imageEditor/imageEditorDraftStore.ts';
import { maskDraftFolderOf } from '../models/caches/maskDraftCache.ts';
import { workingCopy } from '../office/workingCopies.ts';
import { accountStorageKey } from '../vr/account/vrAccountScope.ts';
import { accountRootOf } from '../vr/account/vrPathBoundary.ts';
import { JOURNAL_DIR_NAME } from './accountWriteLeaseRecoveryJournal.ts';
import { removeFilesOfDeletedAccount } from './deletedAccountFiles.ts';

const LEAVING = '11111111-1111-4111-8111-111111111111';
const STAYING = '22222222-2222-4222-8222-222222222222';

it('removes the files of the deleted account and keeps those of others', async () => {
  const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'deleted-account-'));
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  // The database lies beside the user data folder, not in it, so `storedFiles` does not count it.
  const databaseFile = `${userDataFolder}.db`;
  const database = await initDb({ DB_FILE_PATH: databaseFile });
  database.init();
  for (const userId of [LEAVING, STAYING]) {
    // The row's id is the user id, so the ids that remain tell whose rows survived.
    database.run("INSERT INTO library_folders (id, name, user_id, created_at) VALUES (?, 'Sofas', ?, '')", [
      userId,
      userId,
    ]);
  }
  for (const userId of [LEAVING, STAYING]) {
    const drafts = createImageEditorDraftStore({
      rootDir: PATHS.IMAGE_EDITOR_DRAFT_DIR(),
      accountScopeProvider: { captureAccountScope: () => ({ userId, generation: 1 }) },
    });
    await drafts.noteUnattached({ expectedAccountUserId: userId, saveId: 'save', assets: [] });
    const team = { kind: 'team', boardId: 'board' };
    for (const folder of [
      drawingAccountRoot({ userId, space: { kind: 'personal' } }),
      drawingAccountRoot({ userId, space: team }),
      accountRootOf({ storageKey: accountStorageKey(userId) }),
      maskDraftFolderOf(userId),
      path.join(PATHS.FILE_TRANSFER_DIR(), userId),
      path.join(userDataFolder, JOURNAL_DIR_NAME, userId),
    ]) {
      fs.mkdirSync(folder, { recursive: true });
      fs.writeFileSync(path.join(folder, 'work.json'), '{}');
    }
    const officeCopy = workingCopy('office_file', `session of ${userId}`, userId);
    officeCopy.name('Contract.hwp', 'board');
    await officeCopy.writeCopy(Buffer.from('HWP Document File'));
  }
  // Belongs to no account and must survive.
  fs.writeFileSync(path.join(userDataFolder, 'Preferences'), '');
  const storedFiles = () =>
    fs.readdirSync(userDataFolder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile()).length;

  const before = storedFiles();
  await removeFilesOfDeletedAccount(LEAVING);
  // Each account has 10 files, which with `Preferences` makes 21. Nine of them go, because the
  // lease journal stays: 10 + 1 + 1 = 12.
  expect([before, storedFiles()]).toEqual([21, 12]);
  expect(fs.readdirSync(path.join(userDataFolder, JOURNAL_DIR_NAME))).toEqual([LEAVING, STAYING]);
  expect(fs.existsSync(drawingAccountRoot({ userId: LEAVING, space: { kind: 'personal' } }))).toBe(false);
  // A failed library removal is only logged and the promise still resolves, so the row itself must
  // be checked.
  expect(database.query('SELECT id FROM library_folders')).toEqual([{ id: STAYING }]);
  // In this loop `path` is the string and hides the imported module.
  for (const path of [userDataFolder, databaseFile]) fs.rmSync(path, { recursive: true });
});
