/*
 * Runs privateTempFolder against real folders, with the expected name either free or already
 * taken. A fresh directory stands in for the temporary folder in each test, so the replacements
 * that the module remembers by path can't carry over from one test to the next.
 */
import { chmodSync, chownSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { privateTempFolder } from './privateFolder.ts';

let temp: string;
beforeEach(() => {
  temp = mkdtempSync(join(tmpdir(), 'private-'));
  // On POSIX systems tmpdir() reads this variable at each call, so the directory has to be created
  // before the change.
  vi.stubEnv('TMPDIR', temp);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(temp, { recursive: true });
});

const usualFolder = () => join(temp, `slides-${process.getuid?.()}`);
const modeOf = (folder: string) => statSync(folder).mode & 0o777;

test('uses the same folder each time, and closes it to other users', () => {
  expect(privateTempFolder('slides')).toBe(usualFolder());
  // 0o755 gives others no write access (0o755 & 0o022 is 0), so the folder is kept and only its
  // mode is tightened.
  chmodSync(usualFolder(), 0o755);
  expect(privateTempFolder('slides')).toBe(usualFolder());
  expect(modeOf(usualFolder())).toBe(0o700);
});

const TAKEN: Record<string, (path: string) => void> = {
  'a folder that others can write to': (path) => {
    mkdirSync(path);
    // The umask can clear bits of the mode given to mkdirSync, but not of one set by chmodSync.
    chmodSync(path, 0o777);
  },
  'a link to another folder': (path) => symlinkSync(temp, path),
  'a file': (path) => writeFileSync(path, ''),
};
// Only root may give a folder to another user, so other accounts skip this case.
if (process.getuid?.() === 0) {
  TAKEN['a folder of another user'] = (path) => {
    mkdirSync(path, { mode: 0o700 });
    chownSync(path, 2001, 2001);
  };
}

test.each(Object.entries(TAKEN))('does not use %s', (_name, take) => {
  take(usualFolder());
  const folder = privateTempFolder('slides');
  expect(dirname(folder)).toBe(temp);
  expect([folder === usualFolder(), modeOf(folder)]).toEqual([false, 0o700]);
  // A second call must find the remembered replacement instead of creating another folder.
  expect(privateTempFolder('slides')).toBe(folder);
});
