/*
 * Checks on a real temporary folder which working copies are found, kept, recovered or deleted.
 * The tests create a copy, then change the files around it (fingerprint, account, lock, process
 * id, modification time) to imitate crashes, other programs and later saves. They share one folder
 * and leave copies behind, so each uses its own file ids, and most searches name the file.
 */
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeDocx } from '../../../../server/shared/officeFormats/docxWrite.ts';
import { bindAppPaths, PATHS } from '../../utils/appPaths.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { officeUserDataDir } from './editor/officeProcess.ts';
import { restoreUnsavedText } from './unsavedText.ts';
import {
  dismissUnsyncedCopies,
  findUnsyncedCopies,
  finishUnsyncedCopy,
  isOpenInLibreOffice,
  noteEditor,
  removeOldSyncedCopies,
  workingCopy,
} from './workingCopies.ts';

const HANGUL_FILE = Buffer.from('HWP Document File');
const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'working-copies-'));
beforeAll(() => bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' }));
afterAll(() => fs.rmSync(userDataFolder, { recursive: true }));

/**
 * Creates a copy that was synced as version 3. The copy counts as unsynced if `savedSha` differs
 * from the hash of its content, so any other text imitates an edit that was never uploaded.
 */
async function openCopy(fileId: string, savedSha: string) {
  const copy = workingCopy(fileId, 'session', 'mina');
  copy.name('Contract.hwp', 'board');
  await copy.writeCopy(HANGUL_FILE);
  await copy.noteSynced(savedSha, 3);
  return { copy, folder: path.join(PATHS.OFFICE_EDIT_DIR(), fileId, 'session') };
}

test('recognizes a copy that an editor has saved only in part', () => {
  const copy = workingCopy('office_truncated', 'session', 'mina');
  copy.name('Contract.docx', 'board');
  const saved = writeDocx({ title: 'Contract', blocks: [] });
  // A .docx is a zip archive with its directory at the end, so even 30 missing bytes make it
  // unreadable.
  const lengths = [saved.length, saved.length - 30, saved.length / 2, 10];
  expect(lengths.map((length) => copy.isEditable(saved.subarray(0, length)))).toEqual([true, false, false, false]);
});

test('finds unsynced copies of the same account until they are uploaded', async () => {
  const { copy } = await openCopy('office_unsynced', 'fingerprint-of-an-earlier-version');
  // This searches all files, so it must run before other tests leave unsynced copies of this
  // account in the shared folder.
  const [found] = await findUnsyncedCopies('mina');
  expect(found).toMatchObject({ fileId: 'office_unsynced', path: copy.copyPath, baseVersion: 3 });
  expect(await findUnsyncedCopies('joon')).toEqual([]);

  // While LibreOffice has the copy open, the user can continue to save it.
  const lock = path.join(path.dirname(copy.copyPath), '.~lock.Contract.hwp#');
  fs.writeFileSync(lock, '');
  // The new fingerprint is stored before the lock is checked. The copy therefore stays, but is no
  // longer found as unsynced.
  await finishUnsyncedCopy(found!, await sha256Of(HANGUL_FILE), 4);
  expect(fs.existsSync(copy.copyPath)).toBe(true);
  expect(await findUnsyncedCopies('mina')).toEqual([]);
  // The computer was switched off while the copy was open.
  fs.utimesSync(lock, 0, 0);
  await finishUnsyncedCopy(found!, await sha256Of(HANGUL_FILE), 4);
  expect(fs.existsSync(copy.copyPath)).toBe(false);
});

test('finds the edits of a crashed LibreOffice, although its lock file is still there', async () => {
  const { copy, folder } = await openCopy('office_crashed', 'fingerprint-of-an-earlier-version');
  // The end of this lock matches the profile folders of this program. Only for such locks does the
  // noted process id decide whether the editor still runs.
  const lock = ',mina,studio,29.12.2026 10:00,file:///config/Office/docs-0123456789abcdef;';
  fs.writeFileSync(path.join(folder, '.~lock.Contract.hwp#'), lock);
  await noteEditor(copy.copyPath, process.pid);
  expect(await isOpenInLibreOffice(copy.copyPath)).toBe(true);
  // `spawnSync` returns after the process has exited, so its id belongs to no running process and
  // the lock is ignored.
  const { pid } = spawnSync(process.execPath, ['--version']);
  await noteEditor(copy.copyPath, pid);
  expect(await isOpenInLibreOffice(copy.copyPath)).toBe(false);
});

test('keeps a dismissed copy, and finds it again after another save', async () => {
  const { copy } = await openCopy('office_dismissed', 'fingerprint-of-an-earlier-version');
  const find = async () => (await findUnsyncedCopies('mina', 'office_dismissed')).length;
  // Another account finds no copies here, so its dismissal stores nothing.
  await dismissUnsyncedCopies('joon', 'office_dismissed');
  expect(await find()).toBe(1);
  await dismissUnsyncedCopies('mina', 'office_dismissed');
  expect([await find(), fs.existsSync(copy.copyPath)]).toEqual([0, true]);
  // Only a modification time after the stored time of the dismissal makes the copy count again.
  const later = new Date(Date.now() + 60_000);
  fs.utimesSync(copy.copyPath, later, later);
  expect(await find()).toBe(1);
});

test('finds no damaged copies, which can never be uploaded, but the older one that is complete', async () => {
  const { copy, folder } = await openCopy('office_damaged', 'fingerprint-of-an-earlier-version');
  // The second session also gets the account and the fingerprint. Its damaged file is newer and
  // would win over the complete one if it were not skipped.
  fs.cpSync(folder, path.join(path.dirname(folder), 'later'), { recursive: true });
  fs.writeFileSync(path.join(path.dirname(folder), 'later', 'Contract.hwp'), 'half of it');
  expect(await findUnsyncedCopies('mina', 'office_damaged')).toMatchObject([{ path: copy.copyPath }]);
});

test('shows a copy without a known account only to people who open its file', async () => {
  const { folder } = await openCopy('office_older', 'fingerprint-of-an-earlier-version');
  // Without this file, the owner is unknown. A search by file then takes the person who searches
  // as the owner, while a general search skips the folder.
  fs.rmSync(path.join(folder, '.account'));
  expect(await findUnsyncedCopies('joon')).toEqual([]);
  expect(await findUnsyncedCopies('joon', 'office_older')).toHaveLength(1);
});

test('keeps files that the user has saved next to the copy', async () => {
  const { copy, folder } = await openCopy('office_exported', 'a fingerprint');
  // This name counts as a leftover of an office program and doesn't keep the folder alive, unlike
  // the PDF, whose path is returned.
  fs.writeFileSync(path.join(folder, '~$ntract.hwp'), '');
  fs.writeFileSync(path.join(folder, 'Contract.pdf'), 'exported');
  expect(await copy.removeCopy()).toBe(path.join(folder, 'Contract.pdf'));
  expect(fs.existsSync(copy.copyPath)).toBe(false);
  expect(await findUnsyncedCopies('mina', 'office_exported')).toEqual([]);

  fs.rmSync(path.join(folder, 'Contract.pdf'));
  // The copy itself is already gone, so a repeated call must not fail. With only leftovers in it,
  // the folder is removed too.
  expect(await copy.removeCopy()).toBeNull();
  expect(fs.existsSync(folder)).toBe(false);
});

test('recognizes later saves of a copy that another program still has open', async () => {
  const { copy, folder } = await openCopy('office_still_open', 'fingerprint-of-an-earlier-version');
  // Like a file that is open on Windows, a directory can't be deleted as a file.
  fs.rmSync(copy.copyPath);
  fs.mkdirSync(copy.copyPath);
  // The error must come before anything else is deleted: the last search needs the fingerprint in
  // `.saved` to notice the later save.
  await expect(copy.removeCopy()).rejects.toThrow();
  fs.rmdirSync(copy.copyPath);
  fs.writeFileSync(path.join(folder, 'Contract.hwp'), HANGUL_FILE);
  expect(await findUnsyncedCopies('mina', 'office_still_open')).toHaveLength(1);
});

test('removes nothing if the download failed before the copy had a name', async () => {
  // The path stays empty until `name` is called.
  expect(await workingCopy('office_failed', 'session', 'mina').removeCopy()).toBeNull();
});

test('lets no editor save a read-only copy', async () => {
  const copy = workingCopy('office_read_only', 'session', 'mina');
  copy.name('Contract.hwp', 'board');
  await copy.writeCopy(HANGUL_FILE, { isReadOnly: true });
  // The mask covers the write permissions of owner, group and others.
  expect(fs.statSync(copy.copyPath).mode & 0o222).toBe(0);
  await copy.removeCopy();
  expect(fs.existsSync(copy.copyPath)).toBe(false);
});

test('shortens a long Korean title to a valid file name', async () => {
  const copy = workingCopy('office_long', 'session', 'mina');
  copy.name(`${'가'.repeat(120)}.hwp`, 'board');
  await copy.writeCopy(HANGUL_FILE);
  // Each syllable takes 3 bytes in UTF-8. With a limit of 200 bytes, 66 of them fit (198), and 67
  // would need 201. The extension is added afterwards.
  expect(path.basename(copy.copyPath)).toBe(`${'가'.repeat(66)}.hwp`);
});

test('deletes old copies only if the server has their content and nobody can still need them', async () => {
  const sha = await sha256Of(HANGUL_FILE);
  const copies = {
    office_synced: await openCopy('office_synced', sha),
    office_unsent: await openCopy('office_unsent', 'fingerprint-of-an-earlier-version'),
    office_with_autosave: await openCopy('office_with_autosave', sha),
    office_locked: await openCopy('office_locked', sha),
  };
  // The autosave file counts as a second file in the folder, which is enough to keep both. A lock
  // file is not counted, so the next copy is kept only because it is open.
  fs.writeFileSync(path.join(copies.office_with_autosave.folder, 'Contract.asv'), 'unsaved text');
  fs.writeFileSync(path.join(copies.office_locked.folder, '.~lock.Contract.hwp#'), '');
  const left = () =>
    Object.entries(copies).flatMap(([fileId, { copy }]) => (fs.existsSync(copy.copyPath) ? [fileId] : []));
  await removeOldSyncedCopies();
  expect(left()).toHaveLength(4);
  // Synced copies are kept for 30 days. The argument moves only the age limit; whether a lock is
  // current still depends on the real time.
  await removeOldSyncedCopies(Date.now() + 31 * 24 * 60 * 60_000);
  expect(left()).toEqual(['office_unsent', 'office_with_autosave', 'office_locked']);
});

test('recovers text that was never saved, after LibreOffice and this program were killed', async () => {
  const profiles = fs.mkdtempSync(path.join(os.tmpdir(), 'office-profiles-'));
  const app = { packaged: false, folder: () => profiles };
  const copy = workingCopy('office_unsaved', 'session', 'mina');
  copy.name('Contract.docx', 'board');
  await copy.writeCopy(writeDocx({ title: 'Contract', blocks: [] }));
  await copy.noteSynced(await sha256Of(fs.readFileSync(copy.copyPath)), 3);
  // Text is recovered only if the editor is known to have ended, so the copy needs the id of a
  // process that has exited.
  await noteEditor(copy.copyPath, spawnSync('true').pid);
  const recoveryCopy = path.join(officeUserDataDir(app, 'docs', copy.copyPath), 'user/backup/Contract.docx_0.odt');
  fs.mkdirSync(path.dirname(recoveryCopy), { recursive: true });
  fs.writeFileSync(recoveryCopy, 'unsaved');
  const unsaved = writeDocx({ title: 'Unsaved', blocks: [] });
  // The converter is replaced, so the content of the recovery copy doesn't matter and LibreOffice
  // isn't needed.
  const restore = (isOpen: boolean) =>
    restoreUnsavedText(
      app,
      'mina',
      () => isOpen,
      async (_source, target) => fs.writeFileSync(target, unsaved),
    );

  await restore(true);
  expect(await findUnsyncedCopies('mina', 'office_unsaved')).toEqual([]);
  await restore(false);
  // Recovery changes the copy but not `.saved`. The text thus counts as an unsynced edit of
  // version 3.
  expect(await findUnsyncedCopies('mina', 'office_unsaved')).toMatchObject([{ path: copy.copyPath, baseVersion: 3 }]);
  expect(fs.readFileSync(copy.copyPath)).toEqual(Buffer.from(unsaved));
  // If it were left, the next recovery would write the same text over later edits.
  expect(fs.existsSync(recoveryCopy)).toBe(false);
  fs.rmSync(profiles, { recursive: true });
});
