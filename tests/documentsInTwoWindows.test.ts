/**
 * Two people use one document at random. Nothing that somebody has seen as saved gets lost, no window shows an outdated
 * version as saved, and there is no conflict copy if only one of them edits. `scripts/soakDocuments.ts` runs it for longer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../src/renderer/bridge/account.ts';
import { runImageDocuments } from './support/documents/imageDocRun.ts';
import { runOfficeFiles } from './support/documents/officeRun.ts';
import { runPages, runSheets } from './support/documents/pageRun.ts';
import { runSlides } from './support/documents/slideRun.ts';

const SEEDS = Number(process.env.TEST_SEEDS ?? 1);
const FIRST_SEED = Number(process.env.TEST_SEED ?? 1);
const STEPS = Number(process.env.TEST_STEPS ?? 60);

beforeEach(() => {
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
});
afterEach(() => void vi.useRealTimers());

const advance = async (ms: number) => void (await vi.advanceTimersByTimeAsync(ms));
const KINDS = {
  slides: runSlides,
  pages: runPages,
  sheets: runSheets,
  'office files': runOfficeFiles,
  'image documents': runImageDocuments,
};
const cases = Object.entries(KINDS).flatMap(([kind, run]) =>
  Array.from({ length: SEEDS }, (_, index) => FIRST_SEED + index).flatMap((seed) =>
    (['one', 'both'] as const).map((editors) => ({ kind, run, seed, editors })),
  ),
);

test.each(cases)('$kind, seed $seed, edited by $editors', async ({ kind, run, seed, editors }) => {
  expect(await run({ seed: `${kind} ${seed}`, steps: STEPS, editors, advance })).toEqual([]);
});
