/** Folders of a test run. They go when the process that made them has ended, also when it was killed. */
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

/** Where the browsers of a program with this user-data folder keep their files: as root that is outside of it. */
export function browserFolders(userData: string): string[] {
  return ['browser', 'render'].map((name) => locateBrowserProfile(join(userData, name)).folder);
}

/** A process of its own, since the one that runs the tests may have no time to tidy up. */
function startSweeper(): Writable {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'testSweeper.ts')], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  child.unref();
  (child.stdin as Writable & { unref(): void }).unref();
  return child.stdin;
}
