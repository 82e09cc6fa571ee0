/*
 * Checks how the recovery reacts to hangs and crashes by sending events through a fake window
 * while time stands still. `setUp` installs the recovery on a new window and collects its prompts,
 * exits, abandoned pages and notes in arrays for the tests to compare. A prompt stays open until a
 * test answers it or its signal is aborted. Fake timers must be active before `setUp`, because the
 * recovery picks up `Date.now` when it is created.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeWindow } from './fakeWindow.ts';
import { createRendererRecovery, parseDevRecoveryTest } from './rendererRecovery.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const fake = createFakeWindow();
  const prompts: { mode: string; signal: AbortSignal; answer: (choice: string) => void }[] = [];
  const exits: unknown[] = [];
  const left: unknown[] = [];
  const notes: boolean[] = [];
  createRendererRecovery({
    showDialog: ({ mode, signal }) =>
      new Promise((resolve) => {
        prompts.push({ mode, signal, answer: resolve });
        // A withdrawn prompt must resolve too, or the recovery would wait for it forever.
        signal.addEventListener('abort', () => resolve('cancel'));
      }),
    exitApp: (input) => exits.push(input),
    leavePage: (window) => left.push(window),
    noteBroken: (_window, isBroken) => notes.push(isBroken),
  }).install(fake.window);
  const lose = async (reason = 'crashed') => {
    fake.emitFromPage('gone', { reason, exitCode: 1 });
    // Advancing by 0 ms runs the `setImmediate` callback in which the recovery reacts to a crash,
    // and the promises that follow.
    await vi.advanceTimersByTimeAsync(0);
  };
  return { ...fake, prompts, exits, left, notes, lose };
}

test('reloads the page with a notice after two crashes, and offers to quit after the third within a minute', async () => {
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

test('only reloads after a third crash 61 seconds after the first, and ignores a normal exit', async () => {
  const { lose, page } = setUp();
  await lose();
  // The crashes happen at 0, 30 and 61 seconds. At the third, the first is older than the
  // 60-second window, so two count and the limit of three isn't reached.
  await vi.advanceTimersByTimeAsync(30_000);
  await lose();
  await vi.advanceTimersByTimeAsync(31_000);
  await lose();
  await lose('clean-exit');
  expect(page.reloads).toBe(3);
});

test('asks nothing after a short hang, asks again after "Wait", and closes the prompt when the page answers', async () => {
  const { emit, prompts } = setUp();
  emit('unresponsive');
  // One millisecond before the prompt is due.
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

test('asks about a page that hangs again while the notice about its reload is shown', async () => {
  const { emit, lose, prompts } = setUp();
  await lose();
  emit('unresponsive');
  // The hang timer runs out at 3 and 6 seconds, while the notice is still open, and is set again.
  // The notice is withdrawn at 8 seconds, so the question comes at 9.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(prompts.map(({ mode }) => mode)).toEqual(['reloaded', 'hang']);
});

test('leaves a page that hangs if the user agrees, without counting this as a crash', async () => {
  const { emit, prompts, page, left, window } = setUp();
  emit('unresponsive');
  await vi.advanceTimersByTimeAsync(3_000);
  prompts[0]?.answer('reload');
  await vi.advanceTimersByTimeAsync(0);
  // The fake page reports `gone` when it is ended on purpose. No reload may follow from that.
  expect([left, page.reloads]).toEqual([[window], 0]);
  expect(prompts).toHaveLength(1);
});

test('leaves a page that has crashed while it hung', async () => {
  const { emit, lose, page, left, notes, window } = setUp();
  emit('unresponsive');
  await lose('oom');
  // The first note comes from the hang, the second from the crash during it.
  expect([left, page.reloads, notes]).toEqual([[window], 0, [true, true]]);
});

test('notes a page as broken while it hangs, and when it keeps crashing', async () => {
  const { emit, lose, notes } = setUp();
  emit('unresponsive');
  emit('responsive');
  for (let crashes = 0; crashes < 3; crashes += 1) await lose();
  // In order: the hang, the page's answer, two single crashes, and the third crash, which makes it
  // a loop.
  expect(notes).toEqual([true, false, false, false, true]);
});

// "hang@1234" is rejected because the delay may have at most three digits.
test.each([
  ['crash', { kind: 'crash', delayMs: 20_000 }],
  ['hang@5', { kind: 'hang', delayMs: 5_000 }],
  ['hang@1234', null],
  ['other', null],
  [undefined, null],
])('development test %s', (value, expected) => {
  expect(parseDevRecoveryTest(value)).toEqual(expected);
});
