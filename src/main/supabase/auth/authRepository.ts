/** The hosted back end's authentication as the sign-in flows use it. Errors and exceptions of its client pass unchanged. */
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
  /** This installation only; the account stays signed in elsewhere. */
  signOut: () => supabase().auth.signOut({ scope: 'local' }),

  signUpWithEmail: ({ email, password }: Credentials) =>
    supabase().auth.signUp({ email, password, options: { emailRedirectTo: callbackAddress() } }),
  signInWithPassword: ({ email, password }: Credentials) => supabase().auth.signInWithPassword({ email, password }),
  updatePassword: (password: string) => supabase().auth.updateUser({ password }),
  requestPasswordRecovery: ({ email }: Pick<Credentials, 'email'>) =>
    supabase().auth.resetPasswordForEmail(email, { redirectTo: callbackAddress() }),
  /** For a sign-up whose address already has an account. */
  requestExistingSignupRecovery: ({ email }: Pick<Credentials, 'email'>) =>
    supabase().auth.resetPasswordForEmail(email, { redirectTo: `${callbackAddress()}/existing-signup` }),
  resendSignupConfirmation: ({ email }: Pick<Credentials, 'email'>) =>
    supabase().auth.resend({ type: 'signup', email, options: { emailRedirectTo: callbackAddress() } }),

  /** The chooser is always shown, so that nobody signs in with whatever account the browser used last. */
  signInWithGoogle: () => authorisationAddress('google', { prompt: 'select_account' }),
  signInWithKakao: () => authorisationAddress('kakao'),
  signInWithApple: () => authorisationAddress('apple'),

  listMfaFactors: () => supabase().auth.mfa.listFactors(),
  enrollTotpMfa: (friendlyName: string) => supabase().auth.mfa.enroll({ factorType: 'totp', friendlyName }),
  challengeAndVerifyMfa: (factorId: string, code: string) => supabase().auth.mfa.challengeAndVerify({ factorId, code }),
  unenrollMfaFactor: (factorId: string) => supabase().auth.mfa.unenroll({ factorId }),
  getMfaAssuranceLevel: () => supabase().auth.mfa.getAuthenticatorAssuranceLevel(),

  getRendererSupabaseConfig: () => ({ ok: true as const, ...backEndSettings() }),
});

/** For logs: the message of a refusal may hold an address. */
export function refusalCode(error: unknown): string {
  return (codeOf(error) ?? 'provider_error').slice(0, 80);
}

function authorisationAddress(provider: 'google' | 'kakao' | 'apple', queryParams?: Record<string, string>) {
  return supabase().auth.signInWithOAuth({
    provider,
    options: { redirectTo: callbackAddress(), skipBrowserRedirect: true, queryParams },
  });
}

/** The page that hands the tokens of a link to this program. A local back end serves it itself. */
function callbackAddress(): string {
  return process.env.TARVEXBRD_AUTH_CALLBACK_URL || `${backEndSettings().url}/auth/callback`;
}
