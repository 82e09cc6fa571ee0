/**
 * Lets signed-in users confirm their identity without signing out. This is required before they delete the account or
 * change the password.
 */
import type { AuthCalls, AuthRefusal, ReauthState, SocialProvider } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { authCoordinatorState as state } from './authCoordinatorState.ts';
import { authRepository, refusalCode, refusalOf } from './authRepository.ts';
import { type AuthSession, authSessionProvider as provider, userIdOf } from './authSessionProvider.ts';
import {
  clearPendingReauthOAuth,
  hasAppleRevocationGrant,
  rememberReauthWithoutAppleToken,
  setPendingReauthOAuth,
} from './reauthRecords.ts';
import { isRecentAuthFreshEnough, linkedSocialProviders, reauthMethodOf } from './reauthRules.ts';
import {
  endBannedSession,
  isUserBanned,
  repairSupabaseClientForCurrentAccount,
  saveSession,
} from './sessionRefresh.ts';
import { handleSocialSigninUnlocked } from './socialSignIn.ts';

type Unchecked<Fields> = { [Name in keyof Fields]?: unknown } | null;
type PasswordProof =
  | { session: AuthSession }
  /** `code` is the error code of the server, if the password could not be checked. */
  | { refusal: keyof typeof REAUTH_REFUSALS; code?: string | null };

const REAUTH_PASSWORD_MAX_LENGTH = 200;
const REAUTH_FAILURE_LIMIT = 5;
const REAUTH_FAILURE_COOLDOWN_MS = 60_000;
const NOT_AUTHENTICATED = Object.freeze({ ok: false, error: 'not_authenticated' } as const);
const INVALID_INPUT = Object.freeze({ ok: false, error: 'invalid_input' } as const);

/** Error codes for a failed password check. */
const REAUTH_REFUSALS = {
  wrongPassword: 'invalid_current_password',
  unavailable: 'reauth_unavailable',
  accountChanged: 'auth_account_changed',
  banned: 'account_banned',
} as const;

export function handleGetReauthState(): ReauthState | AuthRefusal {
  const session = provider.getCurrentSession();
  const userId = userIdOf(session);
  if (!session || !userId || !provider.isCurrentSessionUsable()) return NOT_AUTHENTICATED;
  const { user } = session;
  const providers = linkedSocialProviders(user);
  // Only a new sign-in with Apple provides the token that is needed to unlink Apple from a deleted account, so ask for
  // one.
  const wantsAppleToken = providers.includes('apple') && !hasAppleRevocationGrant(userId);
  const required = wantsAppleToken || !isRecentAuthFreshEnough(session.access_token);
  return { ok: true, required, method: reauthMethodOf(user), providers, email: user.email || null, userId };
}

export async function handleReauthenticatePasswordUnlocked(
  payload?: Unchecked<{ password: string }>,
): Promise<AuthCalls['auth:reauthenticate-password']['answer']> {
  const password = payload?.password;
  if (typeof password !== 'string' || !password || password.length > REAUTH_PASSWORD_MAX_LENGTH) return INVALID_INPUT;
  const session = provider.getCurrentSession();
  const userId = userIdOf(session);
  if (!session?.user.email || !userId) return NOT_AUTHENTICATED;
  const cooldownMs = reauthCooldownRemainingMs(userId);
  if (cooldownMs > 0) {
    return { ok: false, error: 'reauth_rate_limited', retryAfterSeconds: Math.ceil(cooldownMs / 1000) };
  }
  const proof = await provePassword(session, password);
  if ('refusal' in proof) {
    if (proof.refusal === 'wrongPassword') recordReauthFailure(userId);
    return { ok: false, error: REAUTH_REFUSALS[proof.refusal], ...(proof.code && { code: proof.code }) };
  }
  clearReauthFailures(userId);
  saveSession(proof.session);
  rememberReauthWithoutAppleToken(userId);
  return { ok: true };
}

/** Opens the browser. The sign-in link that comes back completes the confirmation. */
export async function handleReauthenticateOAuthUnlocked(
  payload?: Unchecked<{ provider: SocialProvider }>,
): Promise<AuthCalls['auth:reauthenticate-oauth']['answer']> {
  const wanted = String(payload?.provider ?? '').toLowerCase();
  if (!isSocialProvider(wanted)) return INVALID_INPUT;
  const session = provider.getCurrentSession();
  const userId = userIdOf(session);
  if (!session || !userId || !provider.isCurrentSessionUsable()) return NOT_AUTHENTICATED;
  if (!linkedSocialProviders(session.user).includes(wanted)) return INVALID_INPUT;
  setPendingReauthOAuth(userId, wanted);
  let opened = false;
  try {
    const answer = await handleSocialSigninUnlocked(wanted, { forReauthentication: true });
    opened = answer.ok;
    return answer;
  } finally {
    if (!opened) clearPendingReauthOAuth();
  }
}

export async function handleChangePasswordUnlocked(
  payload?: Unchecked<AuthCalls['auth:change-password']['argument']>,
): Promise<AuthCalls['auth:change-password']['answer']> {
  const { currentPassword, newPassword } = payload ?? {};
  if (typeof currentPassword !== 'string' || !currentPassword) return INVALID_INPUT;
  if (typeof newPassword !== 'string' || newPassword.length < ACCOUNT_PASSWORD_MIN_LENGTH) return INVALID_INPUT;
  const session = provider.getCurrentSession();
  if (!session?.user.email) return INVALID_INPUT;
  const proof = await provePassword(session, currentPassword);
  // Without the code, the message would only say that the password was not changed.
  if ('refusal' in proof && proof.refusal === 'unavailable') {
    return { ok: false, error: 'update_failed', code: proof.code ?? REAUTH_REFUSALS.unavailable };
  }
  if ('refusal' in proof) return { ok: false, error: REAUTH_REFUSALS[proof.refusal] };
  saveSession(proof.session);

  const scope = provider.captureAccountScope();
  const refusal = await authRepository.updatePassword(newPassword).then(
    ({ error }) => error && refusalOf(error),
    (thrown: unknown) => ({ ok: false as const, error: messageOf(thrown) }),
  );
  // The client now holds the session that changed the password. Replace it if another account has signed in since.
  if (!provider.isAccountScopeCurrent(scope)) await repairSupabaseClientForCurrentAccount();
  return refusal ? { ...refusal, error: refusal.error || 'update_failed' } : { ok: true };
}

/**
 * Checks the password by signing in again. If another account has signed in meanwhile, the data client is switched back
 * to it.
 */
async function provePassword({ user }: AuthSession, password: string): Promise<PasswordProof> {
  const scope = provider.captureAccountScope();
  const email = user.email ?? '';
  const { data, error } = await authRepository
    .signInWithPassword({ email, password })
    .catch((thrown: unknown) => ({ data: null, error: thrown }));
  if (error) {
    if (isInvalidReauthCredentials(error)) return { refusal: 'wrongPassword' };
    console.warn('[Auth] The password could not be checked:', refusalCode(error), statusOf(error));
    return { refusal: 'unavailable', code: codeOf(error) };
  }
  const session = data?.session ?? null;
  const isSameAccount =
    userIdOf(session) === scope.userId && session?.user.email?.toLowerCase() === email.toLowerCase();
  if (!session || !isSameAccount || !provider.isAccountScopeCurrent(scope)) {
    await repairSupabaseClientForCurrentAccount();
    return { refusal: 'accountChanged' };
  }
  if (!isUserBanned(session.user)) return { session };
  await endBannedSession();
  return { refusal: 'banned' };
}

/**
 * Only these errors mean a wrong password. Other errors, such as a network failure, must not count as failed attempts.
 */
function isInvalidReauthCredentials(error: unknown): boolean {
  const isInvalidCode = codeOf(error)?.toLowerCase() === 'invalid_credentials';
  return isInvalidCode || statusOf(error) === 400 || messageOf(error) === 'Invalid login credentials';
}

function statusOf(error: unknown): unknown {
  return (error as { status?: unknown } | null)?.status;
}

function reauthCooldownRemainingMs(userId: string): number {
  const failures = state.reauthFailureState;
  return failures?.userId === userId ? failures.blockedUntil - Date.now() : 0;
}

/** The count isn't reset when the block ends, so every further wrong password blocks the user again. */
function recordReauthFailure(userId: string): void {
  const held = state.reauthFailureState;
  const count = held?.userId === userId ? held.count + 1 : 1;
  const blockedUntil = count >= REAUTH_FAILURE_LIMIT ? Date.now() + REAUTH_FAILURE_COOLDOWN_MS : 0;
  state.reauthFailureState = { userId, count, blockedUntil };
}

function clearReauthFailures(userId: string): void {
  if (state.reauthFailureState?.userId === userId) state.reauthFailureState = null;
}

function isSocialProvider(name: string): name is SocialProvider {
  return name === 'google' || name === 'kakao' || name === 'apple';
}
