/** Results of AI jobs that another computer has started, on all kinds of boards. */
import { expect, test } from 'vitest';
import { BOARD_KINDS } from './support/aiResults.ts';
import { runAiResults } from './support/aiResultsRun.ts';

test.each(BOARD_KINDS)('adds each result once to a %s board, whatever interrupts the program', async (kind) => {
  expect(await runAiResults({ seed: kind, rounds: 1, kinds: [kind] })).toEqual([]);
});
