import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { bindAppPaths, PATHS } from '../../utils/appPaths.ts';
import { findUnsavedCopies, workingCopy } from './workingCopies.ts';

const HANGUL_FILE = Buffer.from('HWP Document File');
const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'working-copies-'));
beforeAll(() => bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' }));
afterAll(() => fs.rmSync(userDataFolder, { recursive: true }));

async function openCopy(fileId: string, savedSha: string) {
  const copy = workingCopy(fileId, 'session', 'mina');
  copy.name('Contract.hwp');
  await copy.writeCopy(HANGUL_FILE);
  await copy.noteSaved(savedSha);
  return { copy, folder: path.join(PATHS.OFFICE_EDIT_DIR(), fileId, 'session') };
}

test('finds unsaved copies of the same account only', async () => {
  const { folder } = await openCopy('office_unsaved', 'the fingerprint of an earlier version');
  expect(await findUnsavedCopies('office_unsaved', 'mina')).toBe(folder);
  expect(await findUnsavedCopies('office_unsaved', 'joon')).toBeNull();
});

test('keeps files that the user has saved next to the copy', async () => {
  const { copy, folder } = await openCopy('office_exported', 'a fingerprint');
  fs.writeFileSync(path.join(folder, '~$ntract.hwp'), '');
  fs.writeFileSync(path.join(folder, 'Contract.pdf'), 'exported');
  expect(await copy.removeCopy()).toBe(path.join(folder, 'Contract.pdf'));
  expect(fs.existsSync(copy.copyPath)).toBe(false);
  expect(await findUnsavedCopies('office_exported', 'mina')).toBeNull();

  fs.rmSync(path.join(folder, 'Contract.pdf'));
  expect(await copy.removeCopy()).toBeNull();
  expect(fs.existsSync(folder)).toBe(false);
});

test('shortens a long Korean title to a valid file name', async () => {
  const copy = workingCopy('office_long', 'session', 'mina');
  copy.name(`${'가'.repeat(120)}.hwp`);
  await copy.writeCopy(HANGUL_FILE);
  expect(path.basename(copy.copyPath)).toBe(`${'가'.repeat(66)}.hwp`);
});
