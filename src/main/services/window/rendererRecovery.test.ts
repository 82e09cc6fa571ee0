import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeWindow } from './fakeWindow.ts';
import { createRendererRecovery, parseDevRecoveryTest } from './rendererRecovery.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const fake = createFakeWindow();
  const prompts: { mode: string; signal: AbortSignal; answer: (choice: string) => void }[] = [];
  const exits: unknown[] = [];
  createRendererRecovery({
    showDialog: ({ mode, signal }) =>
      new Promise((resolve) => {
        prompts.push({ mode, signal, answer: resolve });
        signal.addEventListener('abort', () => resolve('cancel'));
      }),
    exitApp: (input) => exits.push(input),
  }).install(fake.window);
  const lose = async (reason = 'crashed') => {
    fake.emitFromPage('gone', { reason, exitCode: 1 });
    await vi.advanceTimersByTimeAsync(0);
  };
  return { ...fake, prompts, exits, lose };
}

test('two losses bring the page back with a notice, the third within a minute offers to leave', async () => {
  const { lose, page, prompts, exits } = setUp();
  await lose();
  await lose();
  expect(page.reloads).toBe(2);
  await lose();
  expect(page.reloads).toBe(2);
  expect(prompts.map(({ mode }) => mode)).toEqual(['reloaded', 'reloaded', 'failed']);
  prompts[2]?.answer('restart');
  await vi.advanceTimersByTimeAsync(0);
  expect(exits).toEqual([{ restart: true }]);
});

test('a third loss 61 seconds after the first only reloads, and a clean exit is nothing', async () => {
  const { lose, page } = setUp();
  await lose();
  await vi.advanceTimersByTimeAsync(30_000);
  await lose();
  await vi.advanceTimersByTimeAsync(31_000);
  await lose();
  await lose('clean-exit');
  expect(page.reloads).toBe(3);
});

test('a short stall asks nothing; a long one asks again after "Wait" and withdraws when the page answers', async () => {
  const { emit, prompts } = setUp();
  emit('unresponsive');
  await vi.advanceTimersByTimeAsync(2_999);
  emit('responsive');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(prompts).toHaveLength(0);
  emit('unresponsive');
  await vi.advanceTimersByTimeAsync(3_000);
  prompts[0]?.answer('wait');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(prompts).toHaveLength(2);
  emit('responsive');
  expect(prompts[1]?.signal.aborted).toBe(true);
});

test('a page ended by the person is loaded again without being counted', async () => {
  const { emit, prompts, page } = setUp();
  emit('unresponsive');
  await vi.advanceTimersByTimeAsync(3_000);
  prompts[0]?.answer('reload');
  await vi.advanceTimersByTimeAsync(0);
  expect(page.reloads).toBe(1);
  expect(prompts).toHaveLength(1);
});

test.each([
  ['crash', { kind: 'crash', delayMs: 20_000 }],
  ['hang@5', { kind: 'hang', delayMs: 5_000 }],
  ['hang@1234', null],
  ['other', null],
  [undefined, null],
])('development test %s', (value, expected) => {
  expect(parseDevRecoveryTest(value)).toEqual(expected);
});
