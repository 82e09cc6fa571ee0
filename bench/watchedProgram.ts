/** Starts the program with an empty board and measures the pauses of its main process. */
import { chmod, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { pause } from '../src/shared/async/pause.ts';
import { type Program, signUp, startProgram } from '../tests/support/program.ts';

const SETTLING_MS = 10_000;
export const LONG_TIMEOUT = { timeout: 180_000 };

interface WatchedProgram {
  program: Program;
  page: Page;
  folder: string;
  /** The longest pause of the main process during the work, in milliseconds. */
  longestPause(work: () => Promise<unknown>): Promise<number>;
}

export async function startWatchedProgram(): Promise<WatchedProgram> {
  const folder = makeTestFolder('tarvexbrd-watched');
  // When started as root, the browser runs as another user, who must be able to read the dropped files.
  await chmod(folder, 0o755);
  const pauses = join(folder, 'pauses.txt');
  await writeFile(pauses, '');
  const watcher = pathToFileURL(join(import.meta.dirname, 'pauseWatcher.ts'));
  const program = await startProgram({ env: { NODE_OPTIONS: `--import ${watcher}`, BENCH_PAUSES: pauses } });
  const page = await program.page('main');
  await signUp(program, { email: 'watched@example.com', password: 'correct horse 1' });
  await page.getByRole('button', { name: '건너뛰기' }).click(LONG_TIMEOUT);
  await page.getByRole('button', { name: '새 프로젝트' }).first().click(LONG_TIMEOUT);
  await page.locator('[data-board-canvas]').waitFor(LONG_TIMEOUT);
  // Wait for the garbage collection after the start. Otherwise it would be measured with the first file.
  await pause(SETTLING_MS);
  return {
    program,
    page,
    folder,
    async longestPause(work) {
      await writeFile(pauses, '');
      await work();
      const lines = (await readFile(pauses, 'utf8')).split('\n');
      return Math.max(0, ...lines.map(Number));
    },
  };
}
