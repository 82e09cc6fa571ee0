/*
 * Checks what users are told when the back end answers the password sign-in with an error other
 * than a wrong password. Both handlers run against a local test back end, whose rule answers every
 * call with the status and body of the case.
 */
import { afterAll, expect, it, vi } from 'vitest';
import { authSessionProvider as provider } from './authSessionProvider.ts';
import { handleChangePasswordUnlocked, handleReauthenticatePasswordUnlocked } from './reauthentication.ts';
import { startTestBackEnd, testSession } from './testBackEnd.ts';

const backEnd = await startTestBackEnd();
afterAll(() => backEnd.close());

it.each([
  [429, { error_code: 'over_request_rate_limit', msg: 'Too many requests' }, 'over_request_rate_limit'],
  [503, {}, 'reauth_unavailable'],
])('explains why the current password could not be checked (status %i)', async (status, body, code) => {
  vi.stubEnv('SUPABASE_URL', backEnd.url);
  vi.stubEnv('SUPABASE_ANON_KEY', 'public');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const session = testSession('11111111-1111-4111-8111-111111111111');
  provider.beginSessionIncarnation({ ...session, user: { ...session.user, email: 'kim@example.com' } });
  backEnd.rule = async () => ({ status, body });
  const answer = await handleChangePasswordUnlocked({ currentPassword: 'old password', newPassword: 'new password 1' });
  expect(answer).toEqual({ ok: false, error: 'update_failed', code });
  const confirmation = await handleReauthenticatePasswordUnlocked({ password: 'old password' });
  // The confirmation already names the failure itself, so a code is only expected for 429; for
  // 503, spreading false adds nothing. Neither attempt counts as a wrong password.
  expect(confirmation).toMatchObject({ ok: false, error: 'reauth_unavailable', ...(status === 429 && { code }) });
});
