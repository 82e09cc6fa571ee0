/*
 * Tests the sign-in logic against a scripted main process. Each test lists the answers per
 * channel, calls the methods as the views would, and then checks the store, the recorded calls and
 * `onSignedIn`. The tests of the confirmation wait use fake timers, because its attempts are
 * spread over minutes.
 */
import { expect, test, vi } from 'vitest';
import { createSignIn } from './signIn.ts';

const SIGNED_IN = { ok: true, user: { id: 'user-a' }, sessionIncarnation: 1, userChanged: true };

/**
 * Each call takes the next answer of its channel, so their order matters. An `Error` in the list
 * makes the call fail, and a used-up list answers undefined.
 */
function setUp(answers: Record<string, unknown[]>) {
  const asked: unknown[][] = [];
  const onSignedIn = vi.fn();
  const invoke = async (...call: [string, unknown?]) => {
    // Recorded before the answer is looked up, so failed calls count too.
    asked.push(call);
    const answer = answers[call[0]]?.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  };
  return { auth: createSignIn({ invoke: invoke as never, onSignedIn }), asked, onSignedIn };
}

test('a new account waits for its confirmation email, or signs in at once if none is required', async () => {
  const { auth, onSignedIn } = setUp({
    'auth:signup': [
      { ok: true, session: null, needsEmailConfirmation: true },
      { ok: true, needsEmailConfirmation: false },
    ],
    'auth:signin': [SIGNED_IN],
  });
  await auth.signUp('a@example.com', 'long enough');
  expect(auth.store.getState()).toMatchObject({ mode: 'email-sent', email: 'a@example.com' });
  expect(onSignedIn).not.toHaveBeenCalled();

  // The second sign-up needs no confirmation. Its answer has no user, so the expected result has
  // to come from 'auth:signin'.
  await auth.signUp('a@example.com', 'long enough');
  expect(onSignedIn).toHaveBeenCalledWith(SIGNED_IN);
});

test('signs in when the emailed link was opened, and stops waiting when the user leaves the view', async () => {
  vi.useFakeTimers();
  const unconfirmed = { ok: false, error: 'Email not confirmed', code: 'email_not_confirmed' };
  const waiting = { ok: true, session: null, needsEmailConfirmation: true };
  const { auth, asked, onSignedIn } = setUp({
    'auth:signup': [waiting, waiting, waiting],
    'auth:signin': [
      unconfirmed,
      SIGNED_IN,
      unconfirmed,
      { ok: false, error: 'Invalid login credentials', code: 'invalid_credentials' },
    ],
  });
  const tries = () => asked.filter(([channel]) => channel === 'auth:signin').length;

  await auth.signUp('a@example.com', 'long enough');
  auth.linkRefused({ error: 'auth_transition_in_progress', reauth: false });
  // This refusal only says that another sign-in is under way, so it must not appear as an error
  // while waiting.
  expect(auth.store.getState().refusal).toBeNull();
  // The attempts come after 3 and 6 seconds. The remaining time shows that none follows a success.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onSignedIn).toHaveBeenCalledExactlyOnceWith(SIGNED_IN);

  await auth.signUp('b@example.com', 'long enough');
  // Leaves time for one attempt, at 3 seconds. The next would be at 6 seconds, but by then the
  // view has been left, so the total stays at three.
  await vi.advanceTimersByTimeAsync(4_000);
  auth.show('sign-in');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tries()).toBe(3);

  // The server answers the same for existing accounts. Retrying a wrong password would lock out the owner.
  await auth.signUp('c@example.com', 'long enough');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tries()).toBe(4);
  vi.useRealTimers();
});

test('waits for the confirmation with few attempts, also after the server has refused one for a while', async () => {
  vi.useFakeTimers();
  const limited = { ok: false, error: 'Request rate limit reached', code: 'over_request_rate_limit' };
  const unconfirmed = { ok: false, error: 'Email not confirmed', code: 'email_not_confirmed' };
  const { auth, asked, onSignedIn } = setUp({
    'auth:signup': [{ ok: true, session: null, needsEmailConfirmation: true }],
    'auth:signin': [limited, ...Array(28).fill(unconfirmed), SIGNED_IN],
  });
  await auth.signUp('a@example.com', 'long enough');
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  // Seven attempts fall within the first 21 seconds, then one every 15 seconds, 18 more by the end
  // of 5 minutes. With the sign-up, that makes 26 calls. The 30th attempt comes after 366 seconds,
  // within the second period.
  expect(asked.length).toBeLessThan(30);
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(onSignedIn).toHaveBeenCalledExactlyOnceWith(SIGNED_IN);
  vi.useRealTimers();
});

test('sends nothing on a second click, and enables the form after a failed call', async () => {
  const { auth, asked } = setUp({ 'auth:signin': [new Error('channel_unavailable')] });
  // Both calls start before the first is answered, so only the busy state can stop the second.
  // `signIn` must also handle the failure itself, or `Promise.all` would reject.
  await Promise.all([auth.signIn('a@example.com', 'x'), auth.signIn('a@example.com', 'x')]);
  expect(asked).toHaveLength(1);
  expect(auth.store.getState()).toMatchObject({ busy: false, refusal: { message: 'channel_unavailable' } });
});

test('asks for an authenticator code if needed, and starts over when the recovery has expired', async () => {
  const { auth, asked } = setUp({
    'auth:complete-password-recovery': [
      { ok: false, error: 'password_recovery_mfa_required' },
      { ok: false, error: 'password_recovery_session_required', recoveryEnded: true },
    ],
  });
  // The accepted link supplies the `recoveryId` that both requests below must carry.
  auth.linkAccepted({ ok: true, passwordRecovery: true, recoveryId: 'grant' });
  await auth.completeRecovery('long enough', '');
  expect(auth.store.getState()).toMatchObject({ mode: 'password-recovery', needsCode: true });
  await auth.completeRecovery('long enough', '123456');
  // The first request has no code, because an empty one is not sent. `toEqual` would also accept
  // `mfaCode` as undefined.
  expect(asked.map(([, argument]) => argument)).toEqual([
    { recoveryId: 'grant', newPassword: 'long enough' },
    { recoveryId: 'grant', newPassword: 'long enough', mfaCode: '123456' },
  ]);
  // `recoveryEnded` makes the old id useless, so it is cleared and the user has to request a new
  // email.
  expect(auth.store.getState()).toMatchObject({ mode: 'forgot-password', recoveryId: null, needsCode: false });
});
