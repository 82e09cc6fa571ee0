// @vitest-environment jsdom
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { isRendererReadyFence } from '../../../shared/closing/rendererReadyFence.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { type FlushAnswer, releaseAccountLifecycle } from './accountRelease.ts';
import { createBoardSessionFreeze } from './boardSessionFreeze.ts';
import { type BoardSessionIdentity, createBoardSessionRegistry } from './boardSessionRegistry.ts';
import { createFreezer, type HeldWork } from './heldWork.ts';
import { createWindowClose } from './windowClose.ts';

const MAIN_PREPARATION_MS = 25_000;

const board = (boardId: string, sessionEpoch = 1): BoardSessionIdentity => ({
  boardId,
  sessionEpoch,
  documentId: null,
  connectionGeneration: null,
  sessionKey: null,
  connectionId: null,
  providerGeneration: null,
  providerSessionKey: null,
});

function work(drain: HeldWork['drain'] = async () => {}) {
  return {
    frozen: false,
    freeze() {
      this.frozen = true;
    },
    thaw() {
      this.frozen = false;
    },
    drain,
  };
}

function setUp() {
  const freezer = createFreezer();
  const registry = createBoardSessionRegistry(freezer);
  const sessions = createBoardSessionFreeze({ registry, freezer });
  const listeners = new Map<string, (event: object, payload: { requestId: string }) => void>();
  const answers: { channel: string; answer: unknown }[] = [];
  const main = { closes: true, session: null as object | null };
  const window = createWindowClose({
    registry,
    freezer,
    sessions,
    listen: ((channel: string, listener: never) => {
      listeners.set(channel, listener);
      return () => {};
    }) as never,
    invoke: (async (channel: string, answer: unknown) => {
      if (channel === 'auth:get-session') return main.session;
      answers.push({ channel, answer });
      return main.closes
        ? { ok: true, closing: true }
        : { ok: true, closed: false, error: 'file_library_shutdown_pending' };
    }) as never,
  });
  window.follow();
  const push = (channel: string, requestId: string) => listeners.get(channel)?.({}, { requestId });
  return { registry, sessions, window, answers, main, push };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

describe('closing the window', () => {
  const CLOSE = 'window:native-close-request';

  it('reports which sessions it froze, and keeps them frozen for longer than the main process may need', async () => {
    setCurrentAccount({ userId: 'user-a', sessionIncarnation: 2 });
    const { registry, window, answers, push } = setUp();
    const canvas = work();
    const page = work();
    registry.open(board('board_a'), canvas);
    window.holdWork(page);
    push(CLOSE, 'first');
    await vi.advanceTimersByTimeAsync(0);

    const { mainLeaseFence } = answers[0]!.answer as { mainLeaseFence: { deadlineAt: number } };
    expect(answers[0]!.answer).toMatchObject({ requestId: 'first', ready: true });
    expect(isRendererReadyFence(mainLeaseFence)).toBe(true);
    expect(mainLeaseFence).toMatchObject({
      accountUserId: 'user-a',
      sessionIncarnation: 2,
      sessions: [board('board_a')],
    });
    expect(mainLeaseFence.deadlineAt - Date.now()).toBeGreaterThan(MAIN_PREPARATION_MS);
    await vi.advanceTimersByTimeAsync(MAIN_PREPARATION_MS);
    expect([canvas.frozen, page.frozen]).toEqual([true, true]);
  });

  it('reports an expired session that the page does not know of yet, but not the session of another user', async () => {
    setCurrentAccount({ userId: 'user-a', sessionIncarnation: 2 });
    const { registry, main, answers, push } = setUp();
    registry.open(board('board_a'), work());
    main.session = { user: null, reauthRequired: { userId: 'user-a' }, sessionIncarnation: 3 };
    push(CLOSE, 'expired');
    await vi.advanceTimersByTimeAsync(0);
    main.session = { user: { id: 'user-b' }, reauthRequired: null, sessionIncarnation: 4 };
    push(CLOSE, 'replaced');
    await vi.advanceTimersByTimeAsync(0);
    expect(answers.map(({ answer }) => answer)).toMatchObject([
      { mainLeaseFence: { accountUserId: null, sessionIncarnation: 3 } },
      { mainLeaseFence: { accountUserId: 'user-a', sessionIncarnation: 2 } },
    ]);
  });

  it('accepts text that is still being typed before it freezes', async () => {
    const { registry, push } = setUp();
    const canvas = work();
    registry.open(board('board_a'), canvas);
    const field = document.body.appendChild(document.createElement('input'));
    const saved: string[] = [];
    field.onblur = () => void (canvas.frozen || saved.push(field.value));
    field.focus();
    field.value = '김철수';
    push(CLOSE, 'first');
    expect(saved).toEqual(['김철수']);
  });

  it.each([
    [
      'the code of what could not be saved',
      codedError('close_collaboration_sync_pending'),
      'close_collaboration_sync_pending',
    ],
    ['a plain failure', new Error('disk'), 'close_save_pending'],
  ])('refuses with %s and accepts edits again', async (_case, failure, code) => {
    const { registry, answers, main, push } = setUp();
    main.closes = false;
    const canvas = work(() => Promise.reject(failure));
    registry.open(board('board_a'), canvas);
    push(CLOSE, 'first');
    await vi.advanceTimersByTimeAsync(0);
    expect(answers.map(({ answer }) => answer)).toEqual([{ requestId: 'first', ready: false, error: code }]);
    expect(canvas.frozen).toBe(false);
  });

  it('answers before the timeout of the main process if a save never ends', async () => {
    const { registry, answers, push } = setUp();
    registry.open(
      board('board_a'),
      work(() => new Promise(() => {})),
    );
    push(CLOSE, 'first');
    await vi.advanceTimersByTimeAsync(MAIN_PREPARATION_MS - 1_000);
    expect(answers[0]?.answer).toMatchObject({ ready: false, error: 'close_save_pending' });
  });

  it('accepts edits again if the main process cannot close the window', async () => {
    const { registry, main, push, window } = setUp();
    main.closes = false;
    const canvas = work();
    registry.open(board('board_a'), canvas);
    push(CLOSE, 'first');
    await vi.advanceTimersByTimeAsync(0);
    expect(canvas.frozen).toBe(false);
    expect(window.store.getState().closing).toBe(false);
  });

  it('answers only the newer of two requests, and the older one does not release its freeze', async () => {
    const { registry, answers, push } = setUp();
    const first = Promise.withResolvers<void>();
    const drain = vi.fn<HeldWork['drain']>().mockReturnValueOnce(first.promise).mockResolvedValue();
    const canvas = work(drain);
    registry.open(board('board_a'), canvas);
    push(CLOSE, 'first');
    push(CLOSE, 'second');
    await vi.advanceTimersByTimeAsync(0);
    first.reject(new Error('too late'));
    await vi.advanceTimersByTimeAsync(0);
    expect(answers.map(({ answer }) => (answer as { requestId: string }).requestId)).toEqual(['second']);
    expect(canvas.frozen).toBe(true);
  });

  it.each([
    ['nobody can preserve', undefined, false],
    ['the board was preserved', async () => ({ ok: true }) as const, true],
    ['preserving failed', () => Promise.reject(new Error('full')), false],
  ])('reports whether the board was saved in an emergency: %s', async (_case, forcePreserve, ok) => {
    const { sessions, answers, push } = setUp();
    if (forcePreserve) sessions.registerForcePreserve({ forcePreserve });
    push('window:force-preserve-request', 'exit');
    await vi.advanceTimersByTimeAsync(0);
    expect(answers).toEqual([{ channel: 'window:force-preserve-response', answer: { requestId: 'exit', ok } }]);
  });
});

describe('freezing boards', () => {
  it('keeps a board frozen until its last freeze is released, and freezes boards that open in the meantime', () => {
    const { registry, sessions } = setUp();
    const [first, second] = [work(), work()];
    registry.open(board('board_a'), first);
    const tab = sessions.freezeExactBoardSession({ identity: board('board_a') });
    const all = sessions.freezeAllBoardSessions({ reason: 'account-release' });
    registry.open(board('board_b'), second);
    expect(second.frozen).toBe(true);
    all.release();
    expect([first.frozen, second.frozen]).toEqual([true, false]);
    tab.release();
    expect(first.frozen).toBe(false);
  });

  it('releases the other boards if one fails', () => {
    const { registry, sessions } = setUp();
    const [first, stuck] = [
      work(),
      {
        ...work(),
        thaw: () => {
          throw new Error('stuck');
        },
      },
    ];
    registry.open(board('board_a'), first);
    registry.open(board('board_b'), stuck);
    sessions.keepPendingFreeze({ batch: sessions.freezeAllBoardSessions({ reason: 'update' }), surfaceClaims: [] });
    expect(sessions.abandonPendingFreeze()).toEqual({ ok: true, abandoned: true, error: 'stuck' });
    expect(first.frozen).toBe(false);
    expect(sessions.abandonPendingFreeze()).toEqual({ ok: true, skipped: true });
  });

  it('refuses an invalid combination of options before anything is frozen', () => {
    const { sessions } = setUp();
    expect(() => sessions.freezeAllBoardSessions({ reason: 'tab-close' })).toThrow(
      'board_session_lifecycle_all_freeze_invalid',
    );
    expect(() => sessions.freezeExactBoardSession({ identity: board('board_a'), reason: 'update' })).toThrow(
      'board_session_lifecycle_exact_freeze_invalid',
    );
  });

  it('closes only the session with the given identity', () => {
    const { registry, sessions } = setUp();
    registry.open(board('board_a', 2), work());
    expect(sessions.closeExactBoardSession(board('board_a', 1))).toEqual({
      closed: false,
      reason: 'session-lineage-changed',
    });
    expect(sessions.closeExactBoardSession(board('board_a', 2))).toMatchObject({ closed: true });
    expect(sessions.closeExactBoardSession(null)).toEqual({ closed: false, reason: 'identity-unavailable' });
  });
});

interface ReleaseCase {
  flushed?: FlushAnswer;
  completion?: { ok: boolean; code: string };
}

test.each<[string, ReleaseCase, object, string[]]>([
  [
    'an unsaved project',
    { flushed: { success: false, error: 'offline' } as const },
    { success: false, error: 'offline' },
    [],
  ],
  [
    'a refused release',
    { completion: { ok: false, code: 'busy' } },
    { ok: false, error: 'busy', detail: { ok: false, code: 'busy' } },
    ['signOut'],
  ],
  ['a released account', {}, { ok: true }, ['signOut', 'clearAuthState', 'cleanupLocal']],
])('signing out with %s', async (_case, { flushed = { success: true }, completion }, outcome, steps) => {
  const done: string[] = [];
  const step = (name: string) => () => void done.push(name);
  const result = await releaseAccountLifecycle({
    flushProjects: async () => flushed,
    signOut: async () => {
      done.push('signOut');
      return { ok: true };
    },
    completeLifecycle: () => completion,
    clearAuthState: step('clearAuthState'),
    cleanupLocal: step('cleanupLocal'),
  });
  expect(result).toEqual(outcome);
  expect(done).toEqual(steps);
});
