/*
 * Checks how each session change affects the account generation, the session incarnation, the
 * usability of the session and the notice sent to listeners. The main table brings a provider into
 * a starting state, applies one change and compares the differences. Separate tests cover the
 * identity of the session object, the record of an ended session and listeners that throw.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AuthSessionProvider, SessionChangeReceipt } from './authSessionProvider.ts';
import { testSession as session } from './testBackEnd.ts';

const U = '11111111-1111-4111-8111-111111111111';
const V = '22222222-2222-4222-8222-222222222222';

let provider: AuthSessionProvider;
let receipts: SessionChangeReceipt[];

// The provider keeps its state in its module. Resetting the module registry and importing again
// gives each test a provider without a session and with counters that earlier tests haven't
// touched. A static import of the value would keep one provider for the whole file, which is why
// only types are imported above.
beforeEach(async () => {
  vi.resetModules();
  provider = (await import('./authSessionProvider.ts')).authSessionProvider;
  receipts = [];
  provider.subscribeSessionChanges((receipt) => receipts.push(receipt));
});

const signedOut = () => {};
const signedIn = () => void provider.beginSessionIncarnation(session(U));
/**
 * Ends the session of a signed-in user, so that the row's change starts from a state where only
 * the user to sign in again is remembered.
 */
const reauth = () => {
  signedIn();
  provider.markReauthRequired();
};

// `generation` and `incarnation` are increases caused by the change alone, not totals. The
// generation rises when the account comes, goes or is replaced, and the incarnation with each new
// sign-in. For example, signing in again as the same user gives 0 and 1, and a sign-out gives 1
// and 0. After an ended session, a sign-out gives 0 and 0, because the end itself has already
// raised the generation. A null `notice` means that listeners hear nothing.
test.each<
  [
    string,
    () => void,
    () => unknown,
    { generation: number; incarnation: number; notice: string | null; usable: boolean },
  ]
>([
  [
    'first sign-in',
    signedOut,
    () => provider.setCurrentSession(session(U)),
    { generation: 1, incarnation: 1, notice: 'session_assigned', usable: true },
  ],
  [
    'saving a session of the same account',
    signedIn,
    () => provider.setCurrentSession(session(U, { name: 'new' })),
    { generation: 0, incarnation: 0, notice: 'session_assigned', usable: true },
  ],
  [
    'signing in again',
    signedIn,
    () => provider.beginSessionIncarnation(session(U)),
    { generation: 0, incarnation: 1, notice: 'session_assigned', usable: true },
  ],
  [
    'another account',
    signedIn,
    () => provider.setCurrentSession(session(V)),
    { generation: 1, incarnation: 1, notice: 'session_assigned', usable: true },
  ],
  [
    'a blank account',
    signedIn,
    () => provider.setCurrentSession(session('  ')),
    { generation: 1, incarnation: 0, notice: 'session_cleared', usable: false },
  ],
  [
    'renewed tokens',
    signedIn,
    () => provider.applyRefreshedSessionTokens(session(U, { name: 'new' })),
    { generation: 0, incarnation: 0, notice: 'tokens_refreshed', usable: true },
  ],
  [
    'the same tokens',
    signedIn,
    () => provider.applyRefreshedSessionTokens(session(U)),
    { generation: 0, incarnation: 0, notice: null, usable: true },
  ],
  [
    'tokens of another account',
    signedIn,
    () => provider.applyRefreshedSessionTokens(session(V)),
    { generation: 0, incarnation: 0, notice: null, usable: true },
  ],
  [
    'an unusable session',
    signedIn,
    () => provider.markSessionUnavailable(),
    { generation: 0, incarnation: 0, notice: 'session_unavailable', usable: false },
  ],
  [
    'another account being unusable',
    signedIn,
    () => provider.markSessionUnavailable(session(V)),
    { generation: 0, incarnation: 0, notice: null, usable: true },
  ],
  [
    'sign-out',
    signedIn,
    () => provider.clearCurrentSession(),
    { generation: 1, incarnation: 0, notice: 'session_cleared', usable: false },
  ],
  [
    'an ended session',
    signedIn,
    () => provider.markReauthRequired(),
    { generation: 1, incarnation: 0, notice: 'reauth_required', usable: false },
  ],
  [
    'an ended session that is reported twice',
    reauth,
    () => provider.markReauthRequired(session(U), 'again'),
    { generation: 0, incarnation: 0, notice: 'reauth_required', usable: false },
  ],
  [
    'signing in after an ended session',
    reauth,
    () => provider.setCurrentSession(session(U)),
    { generation: 1, incarnation: 1, notice: 'session_assigned', usable: true },
  ],
  [
    'signing out after an ended session',
    reauth,
    () => provider.clearCurrentSession(),
    { generation: 0, incarnation: 0, notice: 'session_cleared', usable: false },
  ],
])('%s', (_name, start, change, expected) => {
  start();
  const scope = provider.captureAccountScope();
  const incarnation = provider.getSessionIncarnation();
  // Drops the notices of the starting state, so that only those of the change are compared.
  receipts.length = 0;

  change();

  expect(provider.captureAccountScope().generation - scope.generation).toBe(expected.generation);
  expect(provider.getSessionIncarnation() - incarnation).toBe(expected.incarnation);
  // A scope captured before the change stays current exactly when the generation hasn't moved.
  expect(provider.isAccountScopeCurrent(scope)).toBe(expected.generation === 0);
  expect(provider.isCurrentSessionUsable()).toBe(expected.usable);
  expect(receipts.map(({ reason, usable }) => ({ reason, usable }))).toEqual(
    expected.notice ? [{ reason: expected.notice, usable: expected.usable }] : [],
  );
});

// Code that holds the session object sees the new tokens without fetching it again.
test('refreshed tokens are set on the existing session object', () => {
  const held = provider.setCurrentSession(session(U));
  const renewed = session(U, { name: 'new' });
  provider.applyRefreshedSessionTokens({ ...renewed, user: { ...renewed.user, email: 'changed@example.com' } });
  expect(provider.getCurrentSession()).toBe(held);
  // `renewed` itself never got the changed e-mail address, so equality also shows that a refresh
  // doesn't take over the user data that comes with it.
  expect(held).toEqual(renewed);
});

test('an ended session is remembered together with its user', () => {
  signedIn();
  // Without a session argument, the current session's user is recorded, and a blank reason becomes
  // 'session_expired'.
  expect(provider.markReauthRequired(undefined, '  ')).toEqual({ userId: U, reason: 'session_expired' });
  expect(provider.getCurrentSession()).toBeNull();
  // A blank user id names nobody who could sign in again, so nothing is returned.
  expect(provider.markReauthRequired(session(' '))).toBeNull();
});

test('a listener that throws does not affect the change or other listeners', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Subscribed before `later`, so the test would fail if the exception stopped the round of
  // notifications.
  provider.subscribeSessionChanges(() => {
    throw Object.assign(new Error('late'), { code: 'listener_broke' });
  });
  const later = vi.fn();
  provider.subscribeSessionChanges(later);
  signedIn();
  expect(later).toHaveBeenCalledOnce();
  // Only the code is logged. The message 'late' must not appear.
  expect(warn).toHaveBeenCalledWith('[Auth] Session-change listener failed:', { code: 'listener_broke' });
});
