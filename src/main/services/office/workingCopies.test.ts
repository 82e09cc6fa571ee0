import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { bindAppPaths, PATHS } from '../../utils/appPaths.ts';
import { findUnsavedCopies, workingCopy } from './workingCopies.ts';

test('finds unsaved copies of the same account only', async () => {
  const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'working-copies-'));
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  const copy = workingCopy('office_file', 'session', 'mina');
  copy.name('Contract.docx');
  await copy.writeCopy(new Uint8Array(1));
  await copy.noteSaved('the fingerprint of an earlier version');
  expect(await findUnsavedCopies('office_file', 'mina')).toBe(
    path.join(PATHS.OFFICE_EDIT_DIR(), 'office_file', 'session'),
  );
  expect(await findUnsavedCopies('office_file', 'joon')).toBeNull();
  fs.rmSync(userDataFolder, { recursive: true });
});
