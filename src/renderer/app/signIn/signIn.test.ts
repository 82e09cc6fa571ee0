import { expect, test, vi } from 'vitest';
import { createSignIn } from './signIn.ts';

const SIGNED_IN = { ok: true, user: { id: 'user-a' }, sessionIncarnation: 1, userChanged: true };

function setUp(answers: Record<string, unknown[]>) {
  const asked: unknown[][] = [];
  const onSignedIn = vi.fn();
  const invoke = async (...call: [string, unknown?]) => {
    asked.push(call);
    const answer = answers[call[0]]?.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  };
  return { auth: createSignIn({ invoke: invoke as never, onSignedIn }), asked, onSignedIn };
}

test('a new account waits for its mail, or goes straight in where none is asked for', async () => {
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

  await auth.signUp('a@example.com', 'long enough');
  expect(onSignedIn).toHaveBeenCalledWith(SIGNED_IN);
});

test('a second press while a sign-in runs sends nothing, and a broken call frees the form', async () => {
  const { auth, asked } = setUp({ 'auth:signin': [new Error('channel_unavailable')] });
  await Promise.all([auth.signIn('a@example.com', 'x'), auth.signIn('a@example.com', 'x')]);
  expect(asked).toHaveLength(1);
  expect(auth.store.getState()).toMatchObject({ busy: false, refusal: { message: 'channel_unavailable' } });
});

test('a recovery asks for the code that the account needs, and starts over when its time has run out', async () => {
  const { auth, asked } = setUp({
    'auth:complete-password-recovery': [
      { ok: false, error: 'password_recovery_mfa_required' },
      { ok: false, error: 'password_recovery_session_required', recoveryEnded: true },
    ],
  });
  auth.linkAccepted({ ok: true, passwordRecovery: true, recoveryId: 'grant' });
  await auth.completeRecovery('long enough', '');
  expect(auth.store.getState()).toMatchObject({ mode: 'password-recovery', needsCode: true });
  await auth.completeRecovery('long enough', '123456');
  expect(asked.map(([, argument]) => argument)).toEqual([
    { recoveryId: 'grant', newPassword: 'long enough' },
    { recoveryId: 'grant', newPassword: 'long enough', mfaCode: '123456' },
  ]);
  expect(auth.store.getState()).toMatchObject({ mode: 'forgot-password', recoveryId: null, needsCode: false });
});
