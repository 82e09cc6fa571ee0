import { afterEach, expect, test, vi } from 'vitest';
import type { StartupReadiness } from '../../../shared/channels/app.ts';
import type { SessionAnswer } from '../../../shared/channels/auth.ts';
import { captureAccountScope, currentAccount, isAccountScopeCurrent, setCurrentAccount } from '../../bridge/account.ts';
import { onAccountCleanup } from './accountCleanup.ts';
import { createSession, readinessOf } from './session.ts';
import { createStartupReport } from './startupReport.ts';

const USER_A = { id: 'user-a', email: 'a@example.com' };
const signedIn = (sessionIncarnation = 1): SessionAnswer => ({
  ok: true,
  session: null,
  user: USER_A,
  reauthRequired: null,
  sessionIncarnation,
});
const signedOut: SessionAnswer = { ...signedIn(), user: null };

afterEach(() => setCurrentAccount({ userId: null, sessionIncarnation: 0 }));

function setUp(...answers: (SessionAnswer | Promise<SessionAnswer>)[]) {
  const listeners = new Map<string, (event: object, payload: never) => unknown>();
  const reloadWindow = vi.fn();
  const retryRequests = vi.fn();
  const session = createSession({
    reloadWindow,
    retryRequests,
    invoke: vi.fn(async () => answers.shift() ?? signedOut) as never,
    listen: ((channel: string, listener: never) => {
      listeners.set(channel, listener);
      return () => {};
    }) as never,
  });
  session.follow();
  return {
    session,
    reloadWindow,
    retryRequests,
    push: (channel: string, payload: unknown) => listeners.get(channel)?.({}, payload as never),
  };
}

test('ignores the answer to an older request after a sign-in', async () => {
  const slow = Promise.withResolvers<SessionAnswer>();
  const { session } = setUp(slow.promise);
  const asked = session.refresh();
  void session.signedIn({ user: USER_A, sessionIncarnation: 2 });
  slow.resolve(signedOut);
  await asked;
  expect(session.store.getState()).toMatchObject({ status: 'signed-in', sessionIncarnation: 2 });
  expect(currentAccount()).toMatchObject({ userId: 'user-a', sessionIncarnation: 2 });
});

test("an expired session keeps the user's work, and the user continues after signing in again", async () => {
  const { session, push, retryRequests } = setUp(signedIn());
  await session.refresh();
  const scope = captureAccountScope();
  await push('auth:reauth-required', { userId: 'user-a', reason: 'session_expired', sessionIncarnation: 1 });
  expect(session.store.getState()).toMatchObject({ status: 'locked', user: USER_A });
  expect(currentAccount()).toMatchObject({ userId: 'user-a', signedIn: false });
  expect(readinessOf(session.store.getState())).toEqual({
    uiState: 'login',
    sessionIncarnation: 1,
    accountUserId: 'user-a',
  });
  expect(retryRequests).not.toHaveBeenCalled();
  await session.signedIn({ user: USER_A, sessionIncarnation: 2 });
  expect(retryRequests, 'lists that failed meanwhile are loaded again').toHaveBeenCalledOnce();
  expect(session.store.getState()).toMatchObject({ status: 'signed-in', user: USER_A });
  expect(isAccountScopeCurrent(scope)).toBe(true);
});

test('reloads the window for the next account after all cleanups have finished', async () => {
  const { session, push, reloadWindow } = setUp(signedIn());
  await session.refresh();
  const clearing = Promise.withResolvers<void>();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const releases = [
    onAccountCleanup(() => clearing.promise),
    onAccountCleanup(() => Promise.reject(new Error('stuck'))),
  ];
  const cleaned = push('auth:cleanup-local', { reason: 'signout' });
  await Promise.resolve();
  expect(session.store.getState()).toEqual({ status: 'loading' });
  expect(reloadWindow).not.toHaveBeenCalled();
  const nextAccount = session.signedIn({ user: { id: 'user-b' }, sessionIncarnation: 2 });
  clearing.resolve();
  await Promise.all([cleaned, nextAccount]);
  expect(reloadWindow).toHaveBeenCalledOnce();
  // The stores of this page still contain data of the previous account.
  expect(session.store.getState()).toEqual({ status: 'loading' });
  expect(warn).toHaveBeenCalledOnce();
  for (const release of releases) release();
  warn.mockRestore();
});

test('does not reload the window for its first account', async () => {
  const { session, push, reloadWindow } = setUp(signedOut, signedIn(), signedIn());
  await session.refresh();
  const clearing = Promise.withResolvers<void>();
  const release = onAccountCleanup(() => clearing.promise);
  const cleaned = push('auth:cleanup-local', { reason: 'user-changed', userId: 'user-a' });
  // The page may read the new session while the cleanup is still running.
  await session.refresh();
  clearing.resolve();
  await cleaned;
  release();
  expect(reloadWindow).not.toHaveBeenCalled();
  expect(session.store.getState()).toMatchObject({ status: 'signed-in', user: USER_A });
});

test('sends the startup report again with the current state if a sign-in made it outdated', async () => {
  const login: StartupReadiness = { uiState: 'login', sessionIncarnation: 0, accountUserId: null };
  const authenticated: StartupReadiness = { uiState: 'authenticated', sessionIncarnation: 1, accountUserId: 'user-a' };
  let expected = authenticated;
  const reports: unknown[] = [];
  const invoke = async (channel: string, argument: unknown) => {
    if (channel === 'app:get-startup-navigation') return { ok: true, navigationGeneration: 1 };
    reports.push(argument);
    const { navigationGeneration: _, ...shown } = argument as StartupReadiness & { navigationGeneration: number };
    const fits = JSON.stringify(shown) === JSON.stringify(expected);
    return fits ? { ok: true, revealed: true } : { ok: false, error: 'startup_ui_ready_auth_rejected' };
  };
  const startup = createStartupReport({
    invoke: invoke as never,
    wait: async () => {},
    // The page reads the session again, and the screen that it then shows sends its own report.
    refreshSession: async () => void startup.report(authenticated),
  });
  await startup.report(login);
  await vi.waitFor(() => expect(reports.at(-1)).toEqual({ ...authenticated, navigationGeneration: 1 }));

  expected = login;
  const sent = reports.length;
  expect(await startup.report(login)).toBe(true);
  expect(reports).toHaveLength(sent);
});
