/*
 * Passes `readOrSetAside` a reader that fails with a given error, then checks both the outcome and
 * the folder on disk. Damage has to give null and move the entry, while other errors have to come
 * back unchanged with the entry still in place.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { codedError } from '../../shared/errors/codedError.ts';
import { readOrSetAside } from './damagedFiles.ts';

const diskError = (code: string) => codedError(code);

// The row with a cause has a code that alone would mean damage, but the `EMFILE` beneath it makes
// the whole error temporary.
it.each<[string, Error, boolean]>([
  ['a record that its journal refuses', codedError('journal_corrupt'), true],
  ['a file that only another user can read', diskError('EACCES'), true],
  ['too many open files', diskError('EMFILE'), false],
  ['a disk that fails', diskError('EIO'), false],
  ['a network drive that was disconnected', diskError('ESTALE'), false],
  ['an error that another one has caused', codedError('journal_corrupt', { cause: diskError('EMFILE') }), false],
  ['a sign-out', codedError('vr_account_changed'), false],
  ['a bug of the program', new TypeError('undefined is not a function'), false],
])('sets an entry aside only if it is damaged: %s', async (_case, error, isDamaged) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'damaged-files-'));
  onTestFinished(() => fs.rmSync(folder, { recursive: true }));
  const entry = path.join(folder, 'entry.json');
  fs.writeFileSync(entry, '{}');
  // The second path doesn't exist, which must not stop the first one from being moved.
  const read = readOrSetAside([entry, path.join(folder, 'missing.json')], () => Promise.reject(error));
  if (isDamaged) expect(await read).toBeNull();
  else await expect(read).rejects.toBe(error);
  expect(fs.readdirSync(folder)).toEqual([isDamaged ? 'damaged' : 'entry.json']);
});
