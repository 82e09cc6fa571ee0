/** Resetting a forgotten password: requests the e-mail, and sets the new password once its link has been opened. */
import type { AuthCalls, AuthRefusal } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { type PasswordRecovery, authCoordinatorState as state } from './authCoordinatorState.ts';
import { authRepository, isServerUnreachable, refusalCode } from './authRepository.ts';
import { rememberRequestedMail } from './requestedMails.ts';
import { clearPersistedSession } from './sessionFiles.ts';

type Completion = AuthCalls['auth:complete-password-recovery']['answer'];
type Cancellation = AuthCalls['auth:cancel-password-recovery']['answer'];
type Unchecked<Fields> = { [Name in keyof Fields]?: unknown };

export const PASSWORD_RECOVERY_GRANT_MS = 15 * 60_000;
const PASSWORD_RECOVERY_TOTP_PATTERN = /^[0-9]{6}$/;
/** Maps error codes of the back end to ours. All other errors become `password_recovery_update_failed`. */
const UPDATE_REFUSALS: ReadonlyMap<string | null, string> = new Map([
  ['same_password', 'password_recovery_same_password'],
  ['insufficient_aal', 'password_recovery_mfa_required'],
]);

/**
 * Succeeds for every valid address if the server can be reached, so that nobody can find out whether it has an account.
 */
export async function handleRequestPasswordRecovery(
  payload?: Unchecked<{ email: string }> | null,
): Promise<{ ok: true } | AuthRefusal> {
  const email = typeof payload?.email === 'string' ? payload.email.trim() : '';
  if (!email.includes('@')) return { ok: false, error: 'invalid_email' };
  rememberRequestedMail(email);
  const failure = await failureOf(authRepository.requestPasswordRecovery({ email }));
  if (failure) console.warn('[Auth] password recovery mail failed:', refusalCode(failure));
  // Otherwise, the user would wait for an email that was never sent.
  return isServerUnreachable(failure) ? { ok: false, error: 'auth_unavailable' } : { ok: true };
}

/** Changes the password without signing in. The page then signs in with the new password. */
export async function handleCompletePasswordRecoveryUnlocked(
  payload?: Unchecked<AuthCalls['auth:complete-password-recovery']['argument']> | null,
): Promise<Completion> {
  const { recoveryId, newPassword } = payload ?? {};
  if (typeof newPassword !== 'string' || newPassword.length < ACCOUNT_PASSWORD_MIN_LENGTH) {
    return { ok: false, error: 'invalid_password' };
  }
  const recovery = state.activePasswordRecovery;
  if (!recovery || recoveryId !== recovery.recoveryId) {
    return { ok: false, error: 'password_recovery_session_required' };
  }
  if (Date.now() > recovery.expiresAt) {
    clearPasswordRecoverySession('password-recovery-expired');
    return { ok: false, error: 'password_recovery_session_required', recoveryEnded: true };
  }
  if (recovery.inFlight) return { ok: false, error: 'password_recovery_in_progress' };
  recovery.inFlight = true;
  try {
    const codeRefusal = payload && 'mfaCode' in payload ? await refusalOfCode(recovery, payload.mfaCode) : null;
    if (codeRefusal) return { ok: false, error: codeRefusal };
    return await changePassword(recovery, newPassword);
  } finally {
    recovery.inFlight = false;
  }
}

async function refusalOfCode({ handle }: PasswordRecovery, code: unknown): Promise<string | null> {
  const isCode = typeof code === 'string' && PASSWORD_RECOVERY_TOTP_PATTERN.test(code);
  if (!isCode) return 'password_recovery_mfa_code_invalid';
  const { error } = await handle.verifyMfa(code);
  if (!error) return null;
  const isUnavailable = codeOf(error) === 'password_recovery_mfa_unavailable';
  return isUnavailable ? 'password_recovery_mfa_unavailable' : 'password_recovery_mfa_code_invalid';
}

/** The recovery may have ended while the password was being changed, because a forced sign-out doesn't wait for it. */
async function changePassword(recovery: PasswordRecovery, newPassword: string): Promise<Completion> {
  const failure = await failureOf(recovery.handle.updatePassword(newPassword));
  if (!failure) {
    const isEnded = clearPasswordRecoverySession('password-recovery-complete', recovery);
    if (!isEnded) void recovery.handle.dispose();
    return { ok: true };
  }
  console.warn('[Auth] password recovery update failed:', refusalCode(failure));
  if (state.activePasswordRecovery !== recovery) {
    return { ok: false, error: 'password_recovery_update_failed', recoveryEnded: true };
  }
  const error = UPDATE_REFUSALS.get(codeOf(failure)) ?? 'password_recovery_update_failed';
  // Without the code, the message would only say that the password was not changed.
  return { ok: false, error, ...(isServerUnreachable(failure) && { code: 'auth_unavailable' }) };
}

/** Ends the recovery even if it has expired: as long as it exists, nobody can sign in. */
export async function handleCancelPasswordRecoveryUnlocked(
  payload?: Unchecked<{ recoveryId: string }> | null,
): Promise<Cancellation> {
  const recovery = state.activePasswordRecovery;
  if (recovery) {
    if (payload?.recoveryId !== recovery.recoveryId) return { ok: false, error: 'password_recovery_session_required' };
    if (recovery.inFlight) return { ok: false, error: 'password_recovery_in_progress' };
    clearPasswordRecoverySession('password-recovery-cancelled');
  }
  return { ok: true, recoveryEnded: true };
}

/**
 * Call this when the main page loads again. It no longer knows the recovery, so the user could neither finish nor cancel
 * it, and nobody could sign in.
 */
export function endAbandonedPasswordRecovery(): void {
  if (state.activePasswordRecovery) clearPasswordRecoverySession('password-recovery-page-reloaded');
}

/** Ends the recovery. Returns false if `expectedRecovery` is no longer the active one; nothing is changed then. */
export function clearPasswordRecoverySession(
  reason = 'password-recovery-ended',
  expectedRecovery: PasswordRecovery | null = state.activePasswordRecovery,
): boolean {
  const recovery = state.activePasswordRecovery;
  if (recovery !== expectedRecovery) return false;
  state.activePasswordRecovery = null;
  clearPersistedSession();
  void recovery?.handle.dispose();
  console.log('[Auth] Password recovery ended:', reason);
  return true;
}

async function failureOf(request: Promise<{ error: unknown }>): Promise<unknown> {
  return request.then(
    ({ error }) => error,
    (thrown: unknown) => thrown ?? 'unknown',
  );
}
