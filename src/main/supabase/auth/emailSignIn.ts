/** Sign-up and sign-in with e-mail address and password. */
import type { AuthCalls, AuthRefusal, SigninAnswer, SignupAnswer } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { completeAcceptedSignIn, sessionForPages } from './acceptedSignIn.ts';
import { authCoordinatorState as state } from './authCoordinatorState.ts';
import { authRepository, refusalCode, refusalOf } from './authRepository.ts';
import { clearPendingReauthOAuth } from './reauthRecords.ts';
import { rememberRequestedMail } from './requestedMails.ts';
import { isUserBanned, rejectBannedSession } from './sessionRefresh.ts';

type Credentials = AuthCalls['auth:signin']['argument'];

/** Creates the account but doesn't sign in. The user signs in with the link in the e-mail or with the password. */
export async function handleSignupUnlocked({ email, password }: Credentials): Promise<SignupAnswer | AuthRefusal> {
  if (state.activePasswordRecovery) return { ok: false, error: 'password_recovery_in_progress' };
  if (typeof password !== 'string' || password.length < ACCOUNT_PASSWORD_MIN_LENGTH) {
    return { ok: false, error: 'password_too_short' };
  }
  rememberRequestedMail(email);
  const { data, error } = await authRepository.signUpWithEmail({ email, password });
  if (error) return refusalOf(error);
  const { user, session } = data;
  if (user && session) return { ok: true, user, session: sessionForPages(session), needsEmailConfirmation: false };
  // Return the same response for existing accounts, so that nobody can find out which addresses have one. The owner is
  // informed by e-mail.
  if (user?.identities?.length === 0) await mailExistingAccount(email);
  return { ok: true, session: null, needsEmailConfirmation: true };
}

async function mailExistingAccount(email: string): Promise<void> {
  const failure = await authRepository.requestExistingSignupRecovery({ email }).then(
    ({ error }) => error,
    (thrown: unknown) => thrown,
  );
  if (failure) console.warn('[Auth] existing-signup mail failed:', refusalCode(failure));
}

/** Sends the confirmation e-mail again. This is allowed at any time and from any window. */
export async function handleResendConfirmation({ email }: { email: string }): Promise<{ ok: true } | AuthRefusal> {
  rememberRequestedMail(email);
  const { error } = await authRepository.resendSignupConfirmation({ email });
  return error ? refusalOf(error) : { ok: true };
}

/**
 * Signs in and replaces the previous session. The password length isn't checked, because older accounts may have
 * shorter passwords.
 */
export async function handleSigninUnlocked({ email, password }: Credentials): Promise<SigninAnswer | AuthRefusal> {
  clearPendingReauthOAuth();
  if (state.activePasswordRecovery) return { ok: false, error: 'password_recovery_in_progress' };
  const { data, error } = await authRepository.signInWithPassword({ email, password });
  if (error) return refusalOf(error);
  if (isUserBanned(data.user)) return rejectBannedSession();
  return completeAcceptedSignIn(data.session);
}
