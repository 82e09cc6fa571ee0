/*
 * Drives the close handshake with a fake window, fake channels and fake timers. A typical test
 * asks the window to close, plays the page's part by answering the last request, and then checks
 * the prompts, the forced exits or whether the window was destroyed. The handshake advances
 * through timers and promises, so a test has to move the clock, even by zero, before it looks at
 * the result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CloseLifecycle, createNativeWindowCloseHandshake } from './closeHandshake.ts';
import { createFakeChannels, createFakeWindow } from './fakeWindow.ts';

/**
 * The deadline lies in the year 2096, so the handshake's own time-out is the one that counts
 * unless a test sets an earlier deadline.
 */
const FENCE = {
  kind: 'board-session-renderer-ready-v1',
  accountUserId: null,
  accountGeneration: 0,
  sessionIncarnation: 0,
  deadlineAt: 4_000_000_000_000,
  sessions: [],
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * By default, the main process agrees at once and the user confirms. The overrides are spread
 * last, so a test can replace any of these parts.
 */
function setUp(overrides: Record<string, unknown> = {}) {
  const fake = createFakeWindow();
  const { channels, call } = createFakeChannels();
  const prompts: { code: string; canRetry: boolean; answer: (choice: string) => void }[] = [];
  const exits: unknown[] = [];
  const onCanceled = vi.fn();
  const handshake = createNativeWindowCloseHandshake({
    channels,
    prepareClose: () => ({ ready: true }),
    confirmClose: () => true,
    showBlockedDialog: ({ code, canRetry, signal }) =>
      new Promise((resolve) => {
        // The prompt stays open until the test calls `answer`. An abort also resolves it, but the
        // handshake ignores a choice that comes after its signal was aborted.
        prompts.push({ code, canRetry, answer: resolve as never });
        signal.addEventListener('abort', () => resolve('cancel'));
      }),
    onCanceled,
    emergencyExit: (input) => exits.push(input),
    prepareForcedExit: () => undefined,
    hasUnconfirmedTeamChanges: () => false,
    ...overrides,
  });
  handshake.install(fake.window);
  // Reads the id at the time of the answer, so after a reload or a retry the response belongs to
  // the newest request.
  const lastRequest = () => (fake.sent.at(-1)!.payload as { requestId: string }).requestId;
  const respond = (answer: Record<string, unknown>) =>
    call('window:native-close-response', { requestId: lastRequest(), ...answer }, fake.page);
  const close = async () => {
    // The request goes out only after the asynchronous confirmation has settled. Advancing by zero
    // lets that happen.
    fake.window.close();
    await vi.advanceTimersByTimeAsync(0);
  };
  return { ...fake, call, prompts, exits, onCanceled, respond, close, lastRequest, handshake };
}

test('closes once the page and the main process agree', async () => {
  const { window, close, respond } = setUp();
  await close();
  expect(window.destroyed).toBe(false);
  expect(await respond({ ready: true, mainLeaseFence: FENCE })).toMatchObject({ ok: true, closing: true });
  // The agreed close is queued with `setImmediate`, so the window still exists when the answer
  // returns.
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroyed).toBe(true);
});

test.each([
  ['the page refuses', { ready: false, error: 'close_local_write_failed' }, 'close_local_write_failed'],
  ['the code is not fit to show', { ready: false, error: 'no way!' }, 'window_close_renderer_not_ready'],
  [
    'the fence is malformed',
    { ready: true, mainLeaseFence: { ...FENCE, kind: 'x' } },
    'window_close_renderer_fence_invalid',
  ],
  [
    'two sessions share a key',
    { ready: true, mainLeaseFence: { ...FENCE, sessions: [session('a'), session('a')] } },
    'window_close_renderer_fence_invalid',
  ],
])('asks the user when %s', async (_case, answer, code) => {
  const { window, close, respond, prompts } = setUp();
  await close();
  // `ok` is true because the answer belonged to the open request; `closed` says that the window
  // stays. The text "no way!" contains a space and an exclamation mark, so the general code
  // replaces it.
  expect(await respond(answer)).toMatchObject({ ok: true, closed: false, error: code });
  expect(prompts).toMatchObject([{ code, canRetry: true }]);
  expect(window.destroyed).toBe(false);
});

test('shows one prompt for three clicks during a slow close, and ignores a late answer', async () => {
  const { close, respond, prompts, window } = setUp();
  await close();
  await close();
  await close();
  expect(prompts).toHaveLength(0);
  // The second click starts the five-second timer and the third finds it already running, so there
  // is one prompt and not two.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(prompts).toMatchObject([{ code: 'window_close_check_pending' }]);
  // This brings the total to 30 seconds. The 25-second time-out has dropped the request by then,
  // which makes the answer below stale, and its own prompt is skipped because one is already open.
  await vi.advanceTimersByTimeAsync(25_000);
  expect(prompts).toHaveLength(1);
  expect(await respond({ ready: true, mainLeaseFence: FENCE })).toMatchObject({ error: 'window_close_request_stale' });
  expect(window.destroyed).toBe(false);
});

test('keeps the window after the user goes back, whatever the page answers later', async () => {
  const { close, respond, prompts, window, onCanceled } = setUp();
  await close();
  await close();
  await vi.advanceTimersByTimeAsync(5_000);
  // Going back drops the open request, so the answer that follows no longer matches anything.
  prompts[0]?.answer('cancel');
  await vi.advanceTimersByTimeAsync(0);
  expect(await respond({ ready: true, mainLeaseFence: FENCE })).toMatchObject({ error: 'window_close_request_stale' });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(window.destroyed).toBe(false);
  expect(prompts).toHaveLength(1);
  expect(onCanceled).toHaveBeenCalledOnce();
});

test('keeps the prompt if the user goes back after the main process has started to prepare the close', async () => {
  // The test decides when the main process is ready, which holds the handshake in its preparing
  // phase.
  const prepared = Promise.withResolvers<{ ready: true }>();
  const { close, respond, prompts, window, onCanceled } = setUp({ prepareClose: () => prepared.promise });
  await close();
  const answered = respond({ ready: true, mainLeaseFence: FENCE });
  await close();
  await vi.advanceTimersByTimeAsync(5_000);
  prompts[0]?.answer('cancel');
  await vi.advanceTimersByTimeAsync(0);
  // The first prompt was answered, but the close can't be canceled during preparation, so a second
  // prompt replaces it. The successful close then aborts that one.
  expect(prompts).toHaveLength(2);
  prepared.resolve({ ready: true });
  expect(await answered).toMatchObject({ closing: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroyed).toBe(true);
  expect(onCanceled).not.toHaveBeenCalled();
});

test('gives the main process no more time to prepare than it waits for it', async () => {
  const deadlines: number[] = [];
  const { close, respond, prompts } = setUp({
    prepareClose({ mainLeaseFence }: CloseLifecycle) {
      deadlines.push(mainLeaseFence.deadlineAt - Date.now());
      // This promise never settles, so only the time-out can end the preparation.
      return new Promise(() => undefined);
    },
  });
  await close();
  const answer = respond({ ready: true, mainLeaseFence: { ...FENCE, deadlineAt: Date.now() + 30_000 } });
  await vi.advanceTimersByTimeAsync(25_000);
  expect(await answer).toMatchObject({ closed: false });
  expect(prompts).toMatchObject([{ code: 'window_close_preparation_timeout' }]);
  // The page allows 30 seconds and the handshake waits 25, so the smaller value is passed on.
  expect(deadlines).toEqual([25_000]);
});

test('closes the window when its page crashes during a close, but not after the user went back', async () => {
  const dying = setUp();
  await dying.close();
  dying.emitFromPage('gone', { reason: 'crashed', exitCode: 1 });
  await vi.advanceTimersByTimeAsync(0);
  // The close was requested and no preparation had started, so a lost page is no reason to keep
  // the window.
  expect(dying.window.destroyed).toBe(true);

  const staying = setUp();
  await staying.close();
  await staying.respond({ ready: false, error: 'x' });
  // Going back withdraws the close request. The crash below must therefore not close a window the
  // user wanted to keep.
  staying.prompts[0]?.answer('cancel');
  await vi.advanceTimersByTimeAsync(0);
  staying.emitFromPage('gone', { reason: 'crashed', exitCode: 1 });
  await vi.advanceTimersByTimeAsync(0);
  expect(staying.window.destroyed).toBe(false);
});

test('asks the new page when the page is reloaded during a close', async () => {
  const { close, respond, lastRequest, emitFromPage, prompts, window } = setUp();
  await close();
  const lost = lastRequest();
  emitFromPage('did-finish-load');
  // The new page gets a new id, and an answer with the lost one would be stale.
  expect(lastRequest()).not.toBe(lost);
  await respond({ ready: true, mainLeaseFence: FENCE });
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroyed).toBe(true);
  // Passes the time-out of the first request, to show that the reload cleared its timer.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(prompts).toEqual([]);
});

test('waits for the page to save before a forced exit, but only until its timeout', async () => {
  const { close, respond, prompts, exits, sent } = setUp({ prepareForcedExit: () => new Promise(() => undefined) });
  await close();
  await respond({ ready: false, error: 'x' });
  prompts[0]?.answer('emergency-restart');
  // Neither the page nor the main process ever finishes here, so the three-second timer alone
  // triggers the exit: nothing at 2,999 ms, one exit at 3,000 ms.
  await vi.advanceTimersByTimeAsync(2_999);
  expect(sent.at(-1)?.channel).toBe('window:force-preserve-request');
  expect(exits).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(exits).toEqual([{ restart: true }]);
});

test('tries again three seconds after "Wait and try again"', async () => {
  const { close, respond, prompts, sent } = setUp();
  await close();
  await respond({ ready: false, error: 'x' });
  prompts[0]?.answer('retry');
  // The retry timer fires after 3,000 ms and then queues a new close. The second message in `sent`
  // is the request of that new close.
  await vi.advanceTimersByTimeAsync(3_001);
  expect(sent).toHaveLength(2);
});

/**
 * Fills both key fields from one argument, so two calls with the same key produce the duplicate
 * that the fence check must reject.
 */
function session(key: string) {
  return {
    boardId: 'board_1',
    documentId: 'd',
    sessionEpoch: 1,
    connectionGeneration: 1,
    sessionKey: key,
    connectionId: 'c',
    providerGeneration: 1,
    providerSessionKey: key,
  };
}
