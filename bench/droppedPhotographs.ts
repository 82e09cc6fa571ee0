/** Drops photos on a board and measures the longest pause of the main process while it imports them. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dropFiles } from '../tests/support/pageActions.ts';
import { makePhotograph } from './photographs.ts';
import { type Measured, median } from './table.ts';
import { LONG_TIMEOUT, startWatchedProgram } from './watchedProgram.ts';

const ROUNDS = 5;
const PHOTOGRAPHS = 6;
const UNNOTICED_MS = 50;

export async function measureDroppedPhotographs(): Promise<Measured[]> {
  const { program, page, folder, longestPause } = await startWatchedProgram();
  const photographs = await Promise.all(Array.from({ length: PHOTOGRAPHS }, (_, index) => makePhotograph(index)));
  // The board selects the photos when all of them have been added.
  const selected = page.getByText(`${PHOTOGRAPHS}개 선택됨`);
  const pauses: number[] = [];
  for (let round = 1; round <= ROUNDS; round += 1) {
    const dropped = photographs.map(async (photograph, index) => {
      const file = join(folder, `photograph ${round}-${index}.jpg`);
      // Extra bytes after the end of the image make it a new file in each round.
      await writeFile(file, Buffer.concat([photograph, Buffer.from(`${round}`)]));
      return file;
    });
    const files = await Promise.all(dropped);
    await page.keyboard.press('Escape');
    await selected.waitFor({ ...LONG_TIMEOUT, state: 'detached' });
    const drop = async () => {
      await dropFiles(page, files, { x: 700, y: 450 });
      await selected.waitFor({ ...LONG_TIMEOUT, state: 'attached' });
    };
    pauses.push(await longestPause(drop));
  }
  await program.quit();
  const what = `${PHOTOGRAPHS} photographs dropped on a board`;
  return [{ what, ours: median(pauses), bare: UNNOTICED_MS, unit: 'ms', goal: 1 }];
}
