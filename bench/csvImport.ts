/** Drops a large CSV file on a board and measures the longest pause of the main process while it converts the file. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dropFiles } from '../tests/support/pageActions.ts';
import type { Measured } from './table.ts';
import { LONG_TIMEOUT, startWatchedProgram } from './watchedProgram.ts';

const ROUNDS = 3;
const CSV_BYTES = 32 * 1024 * 1024;
const LONGEST_PAUSE_MS = 50;

export async function measureCsvImport(): Promise<Measured[]> {
  const { program, page, folder, longestPause } = await startWatchedProgram();
  const longest: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The round is part of the name, so that the locator below finds the node of this round and
    // not one left on the board by an earlier round.
    const name = `자재 ${round}`;
    const file = join(folder, `${name}.csv`);
    await writeFile(file, csvText());
    const imported = page.locator('.react-flow__node').filter({ hasText: name }).getByText('버전 1');
    // The file is written before the watch starts. The watched work lasts until the node shows its
    // version text, so the conversion falls within it.
    longest.push(
      await longestPause(async () => {
        await dropFiles(page, [file], { x: 300 + round * 100, y: 450 });
        await imported.waitFor(LONG_TIMEOUT);
      }),
    );
  }
  await program.quit();
  // Reports the worst of all rounds instead of a median, which would hide a single long pause.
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
  // Counts bytes, not characters, because a Hangul syllable takes three bytes in UTF-8. Rounding
  // down keeps the file at or just below 32 MiB, made of whole rows.
  return row.repeat(Math.floor(CSV_BYTES / Buffer.byteLength(row)));
}
