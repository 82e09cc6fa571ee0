/** All calls to the back end's sign-in service. Errors are passed on unchanged. */
import { type AuthError, isAuthRetryableFetchError } from '@supabase/supabase-js';
import type { AuthRefusal } from '../../../shared/channels/auth.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { backEndSettings, supabase } from '../client.ts';

interface Credentials {
  email: string;
  password: string;
}

interface Tokens {
  access_token: string;
  refresh_token: string;
}

export const authRepository = Object.freeze({
  setSession: ({ access_token, refresh_token }: Tokens) => supabase().auth.setSession({ access_token, refresh_token }),
  getSession: () => supabase().auth.getSession(),
  onAuthStateChange: (callback: Parameters<ReturnType<typeof supabase>['auth']['onAuthStateChange']>[0]) =>
    supabase().auth.onAuthStateChange(callback),
  /** Signs out on this computer only. */
  signOut: () => supabase().auth.signOut({ scope: 'local' }),

  signUpWithEmail: ({ email, password }: Credentials) =>
    supabase().auth.signUp({ email, password, options: { emailRedirectTo: callbackAddress() } }),
  signInWithPassword: ({ email, password }: Credentials) => supabase().auth.signInWithPassword({ email, password }),
  updatePassword: (password: string) => supabase().auth.updateUser({ password }),
  requestPasswordRecovery: ({ email }: Pick<Credentials, 'email'>) =>
    supabase().auth.resetPasswordForEmail(email, { redirectTo: callbackAddress() }),
  /** Used when somebody signs up with an address that already has an account. */
  requestExistingSignupRecovery: ({ email }: Pick<Credentials, 'email'>) =>
    supabase().auth.resetPasswordForEmail(email, { redirectTo: `${callbackAddress()}/existing-signup` }),
  resendSignupConfirmation: ({ email }: Pick<Credentials, 'email'>) =>
    supabase().auth.resend({ type: 'signup', email, options: { emailRedirectTo: callbackAddress() } }),

  /** Always asks which account to use. Otherwise Google would silently take the one that was used last. */
  signInWithGoogle: () => authorizationAddress('google', { prompt: 'select_account' }),
  signInWithKakao: () => authorizationAddress('kakao'),
  signInWithApple: () => authorizationAddress('apple'),

  listMfaFactors: () => supabase().auth.mfa.listFactors(),
  enrollTotpMfa: (friendlyName: string) => supabase().auth.mfa.enroll({ factorType: 'totp', friendlyName }),
  challengeAndVerifyMfa: (factorId: string, code: string) => supabase().auth.mfa.challengeAndVerify({ factorId, code }),
  unenrollMfaFactor: (factorId: string) => supabase().auth.mfa.unenroll({ factorId }),
  getMfaAssuranceLevel: () => supabase().auth.mfa.getAuthenticatorAssuranceLevel(),

  getRendererSupabaseConfig: () => ({ ok: true as const, ...backEndSettings() }),
});

/** Returns the answer for windows. They choose their text by the code, because messages differ between versions. */
export function refusalOf(error: AuthError): AuthRefusal {
  const code = isServerUnreachable(error) ? 'auth_unavailable' : error.code;
  return { ok: false, error: error.message, ...(code && { code }) };
}

export function isServerUnreachable(error: unknown): boolean {
  // If the server responded, the error has the HTTP status.
  return isAuthRetryableFetchError(error) && !error.status;
}

/** Returns the error code for logs. The message must not be logged, because it may contain an e-mail address. */
export function refusalCode(error: unknown): string {
  return (codeOf(error) ?? 'provider_error').slice(0, 80);
}

function authorizationAddress(provider: 'google' | 'kakao' | 'apple', queryParams?: Record<string, string>) {
  return supabase().auth.signInWithOAuth({
    provider,
    options: { redirectTo: callbackAddress(), skipBrowserRedirect: true, queryParams },
  });
}

/** The page that passes the tokens from a sign-in link to this program. A local back end serves its own page. */
function callbackAddress(): string {
  return process.env.TARVEXBRD_AUTH_CALLBACK_URL || `${backEndSettings().url}/auth/callback`;
}
