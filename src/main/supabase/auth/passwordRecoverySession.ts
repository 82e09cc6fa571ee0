/** A separate session for changing a forgotten password. It never replaces the signed-in session. */

import type { SupabaseClient, User } from '@supabase/supabase-js';
import { type CodedError, codedError } from '../../../shared/errors/codedError.ts';
import { createSeparateClient } from '../client.ts';

type Auth = SupabaseClient['auth'];
type Refused = { data: null; error: CodedError };

export type PasswordRecoveryHandle = ReturnType<typeof createHandle>;

/**
 * The caller gets either a handle it has to dispose of or an error with nothing left to clean up.
 */
export async function createPasswordRecoverySession(tokens: {
  access_token: string;
  refresh_token: string;
}): Promise<{ data: { handle: PasswordRecoveryHandle; user: User }; error: null } | { data: null; error: unknown }> {
  const { auth } = createSeparateClient();
  const handle = createHandle(auth);
  // A thrown error takes the same shape as a returned one, so both reach the `dispose` below.
  const { data, error } = await auth.setSession(tokens).catch((thrown: unknown) => ({ data: null, error: thrown }));
  const user = data?.session?.user;
  if (error || !user) {
    await handle.dispose();
    return { data: null, error: error ?? new Error('password_recovery_session_required') };
  }
  return { data: { handle, user }, error: null };
}

/** After `dispose`, running operations can still finish, but new ones are rejected. */
function createHandle(auth: Auth) {
  // The methods read this before their first `await`. A call that is already running therefore
  // keeps its client when `dispose` sets this to null.
  let current: Auth | null = auth;
  return Object.freeze({
    async verifyMfa(code: string) {
      if (!current) return refused('password_recovery_session_required');
      // Only thrown errors become `password_recovery_mfa_unavailable`. A code that the server
      // refuses comes back as the server's own error, so the caller can tell the two apart.
      return verifySecondFactor(current, code).catch(() => refused('password_recovery_mfa_unavailable'));
    },
    async updatePassword(password: string) {
      if (!current) return { data: null, error: new Error('password_recovery_session_required') };
      return current.updateUser({ password });
    },
    async dispose(): Promise<{ error: unknown }> {
      // Cleared before the sign-out starts, so a second call returns at once. Errors are returned,
      // not thrown, because callers don't wait for the result. The `local` scope leaves the user's
      // sessions on other devices signed in.
      const ended = current;
      current = null;
      if (!ended) return { error: null };
      return ended.signOut({ scope: 'local' }).catch((error: unknown) => ({ error }));
    },
  });
}

async function verifySecondFactor(auth: Auth, code: string) {
  const listed = await auth.mfa.listFactors();
  if (listed.error || !Array.isArray(listed.data?.all)) return refused('password_recovery_mfa_unavailable');
  const verified = listed.data.all.filter((factor) => factor.factor_type === 'totp' && factor.status === 'verified');
  const [factor] = verified;
  // The code arrives without a factor id. With no verified factor there is nothing to check it
  // against, and with two it would be unclear which one it belongs to.
  if (!factor || verified.length > 1) return refused('password_recovery_mfa_unavailable');

  const verification = await auth.mfa.challengeAndVerify({ factorId: factor.id, code });
  if (verification.error) return verification;
  // An accepted code is not enough: the session itself must have reached `aal2`, the level for two
  // factors.
  const assurance = await auth.mfa.getAuthenticatorAssuranceLevel();
  if (assurance.error || assurance.data.currentLevel !== 'aal2') {
    return refused('password_recovery_mfa_verification_incomplete');
  }
  return verification;
}

function refused(code: string): Refused {
  return { data: null, error: codedError(code) };
}
