/** A large CSV file is dropped on a board of the real program, which must go on answering while it converts the file. */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { pause } from '../src/shared/async/pause.ts';
import { dropFiles } from '../tests/support/pageActions.ts';
import { signUp, startProgram } from '../tests/support/program.ts';
import type { Measured } from './table.ts';

const ROUNDS = 3;
const CSV_BYTES = 32 * 1024 * 1024;
const LONGEST_PAUSE_MS = 50;
const SETTLING_MS = 10_000;
const PATIENCE = { timeout: 180_000 };

export async function measureCsvImport(): Promise<Measured[]> {
  const folder = makeTestFolder('tarvexbrd-csv');
  const pauses = join(folder, 'pauses.txt');
  await writeFile(pauses, '');
  const watcher = pathToFileURL(join(import.meta.dirname, 'pauseWatcher.ts'));
  const program = await startProgram({ env: { NODE_OPTIONS: `--import ${watcher}`, BENCH_PAUSES: pauses } });
  const page = await program.page('main');
  await signUp(program, { email: 'csv@example.com', password: 'correct horse 1' });
  await page.getByRole('button', { name: '건너뛰기' }).click(PATIENCE);
  await page.getByRole('button', { name: '새 프로젝트' }).first().click(PATIENCE);
  await page.locator('[data-board-canvas]').waitFor(PATIENCE);
  // Otherwise, the garbage collection that follows the start would be charged to the first file.
  await pause(SETTLING_MS);

  const longest: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const name = `자재 ${round}`;
    const file = join(folder, `${name}.csv`);
    await writeFile(file, csvText());
    await writeFile(pauses, '');
    await dropFiles(page, [file], { x: 300 + round * 100, y: 450 });
    await page.locator('.react-flow__node').filter({ hasText: name }).getByText('버전 1').waitFor(PATIENCE);
    const lines = (await readFile(pauses, 'utf8')).split('\n');
    longest.push(Math.max(0, ...lines.map(Number)));
  }
  await program.quit();
  return [
    {
      what: 'longest pause, beside what is allowed',
      ours: Math.max(...longest),
      bare: LONGEST_PAUSE_MS,
      unit: 'ms',
      goal: 1,
    },
  ];
}

function csvText(): string {
  const row = '석고보드,9.5T 900×1800,장,120,4500,거실 벽체 두 겹\n';
  return row.repeat(Math.floor(CSV_BYTES / Buffer.byteLength(row)));
}
