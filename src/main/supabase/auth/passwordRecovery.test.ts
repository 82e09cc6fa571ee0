/*
 * Checks which answer a page gets when the recovery is valid but the back end does not save the
 * new password. Both failures share one error, and only the lost connection adds
 * `auth_unavailable`.
 */
import { AuthApiError, AuthRetryableFetchError } from '@supabase/supabase-js';
import { expect, it, vi } from 'vitest';
import { authCoordinatorState as state } from './authCoordinatorState.ts';
import { handleCompletePasswordRecoveryUnlocked } from './passwordRecovery.ts';

it.each([
  ['a lost connection', new AuthRetryableFetchError('fetch failed', 0), { code: 'auth_unavailable' }],
  ['a refusal of the server', new AuthApiError('failed', 500, 'unexpected_failure'), {}],
])('names %s when the new password was not saved', async (_, error, cause) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const handle = { updatePassword: async () => ({ error }) };
  // A minute left passes the expiry check, and no code is sent, so `verifyMfa` can be missing.
  state.activePasswordRecovery = { recoveryId: 'one', expiresAt: Date.now() + 60_000, handle } as never;
  const answer = await handleCompletePasswordRecoveryUnlocked({ recoveryId: 'one', newPassword: 'long enough 1' });
  expect(answer).toEqual({ ok: false, error: 'password_recovery_update_failed', ...cause });
});
