/** Creates temporary folders for tests. They are deleted after the test process has ended, even if it was killed. */
import { spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import { locateBrowserProfile } from './browser/browserProfile.ts';

let sweeper: Writable | null = null;

export function makeTestFolder(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), `${name}-`));
  discardAfterRun(folder);
  return folder;
}

export function discardAfterRun(...folders: string[]): void {
  sweeper ??= startSweeper();
  for (const folder of folders) sweeper.write(`${folder}\n`);
}

/**
 * Returns the folders in which the browsers of a program with this user-data folder store their files. For root, they
 * lie outside of it.
 */
export function browserFolders(userData: string): string[] {
  return ['browser', 'render'].map((name) => locateBrowserProfile(join(userData, name)).folder);
}

/** Deletes the folders from a separate process, because the test process may be killed before it can clean up. */
function startSweeper(): Writable {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'testSweeper.ts')], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  child.unref();
  (child.stdin as Writable & { unref(): void }).unref();
  return child.stdin;
}
