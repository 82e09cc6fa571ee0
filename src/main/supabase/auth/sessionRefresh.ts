/**
 * Refreshes the tokens of the signed-in session. Concurrent calls for the same account share one refresh. If the back
 * end has ended the session, the user has to sign in again.
 */
import type { User } from '@supabase/supabase-js';
import { createRetries, type Retries } from '../../../shared/async/retries.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { serverNow } from '../../utils/serverClock.ts';
import { forgetClientSession, onRejectedToken } from '../client.ts';
import { decodeAccessTokenPayload } from './accessTokenPayload.ts';
import { broadcastAccountCleanup } from './accountCleanup.ts';
import { authCoordinatorState } from './authCoordinatorState.ts';
import { sendToAllWindows, sendToMainWindow } from './authPlatform.ts';
import { authRepository } from './authRepository.ts';
import {
  type AccountScope,
  type AuthSession,
  authSessionProvider as provider,
  type ReauthState,
  type SessionChangeReceipt,
  type SessionOwner,
  userIdOf,
} from './authSessionProvider.ts';
import { clearPersistedSession, savePersistedReauthState, savePersistedSession } from './sessionFiles.ts';

export interface InstalledSession {
  session: AuthSession | null;
  error: unknown;
}

type Tokens = Pick<AuthSession, 'access_token' | 'refresh_token'>;

const REFRESH_LEAD_SECONDS = 60;
const REPAIR_ATTEMPTS = 2;
const RETRY_DELAYS_MS = [2_000, 5_000, 15_000, 30_000, 60_000];
const TERMINAL_CODES = [
  'refresh_token_not_found',
  'refresh_token_already_used',
  'session_not_found',
  'session_expired',
  // The account was deleted on another computer.
  'user_not_found',
];
const TERMINAL_TEXTS = ['refresh token not found', 'invalid refresh token', 'refresh token has already been used'];

/** An expired token, which makes the client refresh the session. */
const EXPIRED_ACCESS_TOKEN = ['{}', '{"exp":1}', '{}'].map((part) => Buffer.from(part).toString('base64url')).join('.');

let refreshInFlight: { scope: AccountScope; result: Promise<AuthSession | null> } | null = null;
let followsTokenRefreshes = false;
const retries: Retries = createRetries(() => {
  ensureFreshSession().catch((error: unknown) => {
    console.warn('[Auth] An unavailable session could not be refreshed:', messageOf(error));
    // Other failures mark the session as unavailable again, which schedules the next retry.
    if (provider.getCurrentSession() && !provider.isCurrentSessionUsable()) retries.later();
  });
}, RETRY_DELAYS_MS);

/** Returns a session that can be used for requests, or null. Rejects only if the back end's client throws. */
export async function ensureFreshSession({ force = false } = {}): Promise<AuthSession | null> {
  const session = provider.getCurrentSession();
  if (!session || !hasTokens(session)) return null;
  if (!force && provider.isCurrentSessionUsable() && !isExpiring(session)) return session;

  const scope = provider.captureAccountScope();
  if (refreshInFlight && isSameScope(refreshInFlight.scope, scope)) return refreshInFlight.result;
  const mustRenew = force || isExpiring(session);
  const refresh = { scope, result: refreshSession(session, { scope, mustRenew }) };
  refreshInFlight = refresh;
  try {
    return await refresh.result;
  } finally {
    if (refreshInFlight === refresh) refreshInFlight = null;
  }
}

/**
 * Refreshes tokens that are about to expire. Connections that stay open call this regularly: the server closes them when
 * their token expires, and a user who only watches sends no requests that would refresh it.
 */
export async function renewExpiringSession(): Promise<void> {
  if (!provider.isCurrentSessionUsable()) return;
  await ensureFreshSession().catch((error: unknown) => {
    console.warn('[Auth] An expiring session could not be renewed:', messageOf(error));
  });
}

async function refreshSession(
  session: AuthSession,
  { scope, mustRenew }: { scope: AccountScope; mustRenew: boolean },
): Promise<AuthSession | null> {
  const { session: renewed, error } = await (mustRenew ? renewSession(session) : restoreSessionToClientResult(session));
  const isCurrent = provider.isAccountScopeCurrent(scope);
  if (!isCurrent || (renewed && userIdOf(renewed) !== scope.userId)) {
    await repairSupabaseClientForCurrentAccount();
    return null;
  }
  const isReplaced = provider.getCurrentSession() !== session;
  if (!renewed) {
    if (!isTerminalSessionRestoreError(error)) {
      provider.markSessionUnavailable(session);
      return null;
    }
    if (isReplaced) return provider.getCurrentSession();
    markSessionReauthRequired(session, 'session_expired', { persistTerminalState: true });
    broadcastReauthRequired('session_expired');
    return null;
  }
  if (isUserBanned(renewed.user)) {
    logBannedUser('refresh', renewed.user);
    await endBannedSession();
    sendToMainWindow(IPC_CHANNELS.AUTH.OAUTH_ERROR, { error: 'account_banned', reauth: false });
    return null;
  }
  if (isReplaced) {
    await repairSupabaseClientForCurrentAccount();
    return provider.getCurrentSession();
  }
  saveSession(renewed);
  return renewed;
}

/** Sets the session of the data client. The client refreshes the tokens only if the access token has expired. */
export async function restoreSessionToClientResult(session: Tokens): Promise<InstalledSession> {
  if (!hasTokens(session)) return { session: null, error: null };
  const { data, error } = await authRepository.setSession(session);
  if (!error) return { session: data.session, error: null };
  // If the clock of this computer is slow, the client sends an expired token instead of refreshing it.
  if (isExpiryMissed(session)) return restoreSessionToClientResult({ ...session, access_token: EXPIRED_ACCESS_TOKEN });
  console.warn('[Auth] Session restore failed:', error.message);
  // The client replaces the server's code "session_not_found" with an error name of its own, so restore the code.
  if (error.name === 'AuthSessionMissingError') return { session: null, error: { code: 'session_not_found' } };
  return { session: null, error };
}

export async function restoreSessionToClient(session: Tokens): Promise<AuthSession | null> {
  return (await restoreSessionToClientResult(session)).session;
}

/**
 * Refreshes the tokens even if the access token hasn't expired, because the server may have rejected it. Don't use the
 * client's own refresh method: it would first refresh the session that it still holds and use the refresh token twice.
 */
async function renewSession(session: AuthSession): Promise<InstalledSession> {
  // Reset the client, because it would repeat a recent error instead of asking the server again.
  if (secondsLeft(session) <= 0) await forgetClientSession();
  return restoreSessionToClientResult({ ...session, access_token: EXPIRED_ACCESS_TOKEN });
}

/** Writes the files first, so that the next start never finds an older session than the one in use. */
export function saveSession(session: AuthSession | null): void {
  const recovery = authCoordinatorState.activePasswordRecovery;
  authCoordinatorState.activePasswordRecovery = null;
  void recovery?.handle.dispose();
  savePersistedSession(session);
  if (session) provider.setCurrentSession(session);
  else provider.clearCurrentSession();
}

export function markSessionReauthRequired(
  session: SessionOwner | null,
  reason = 'session_expired',
  { persistTerminalState = false } = {},
): ReauthState | null {
  const state = provider.markReauthRequired(session, reason);
  if (!state) return null;
  if (persistTerminalState) {
    // Save the reauth state first. After a crash in between, the next start would otherwise use the rejected tokens
    // again.
    savePersistedReauthState(state);
    clearPersistedSession();
  }
  console.warn('[Auth] Session requires sign-in again:', state.reason, state.userId.slice(0, 8));
  return state;
}

export function broadcastReauthRequired(reason = 'session_expired'): void {
  sendToAllWindows(IPC_CHANNELS.AUTH.REAUTH_REQUIRED, {
    reason,
    userId: provider.getReauthState()?.userId ?? null,
    sessionIncarnation: provider.getSessionIncarnation(),
  });
}

export function isUserBanned(user: Pick<User, 'banned_until'> | null | undefined): boolean {
  const until = user?.banned_until;
  if (!until || until === 'none') return false;
  const time = Date.parse(until);
  if (Number.isNaN(time)) console.warn('[authService] isUserBanned: unparseable banned_until:', until);
  return time > serverNow();
}

export function logBannedUser(occasion: 'refresh' | 'cold-start', user: User): void {
  console.warn(`[authService] Banned user blocked (${occasion}):`, user.id.slice(0, 8), user.banned_until);
}

export async function rejectBannedSession(reason = 'account_banned'): Promise<{ ok: false; error: string }> {
  provider.clearCurrentSession();
  saveSession(null);
  const scope = provider.captureAccountScope();
  try {
    await authRepository.signOut();
  } catch (error) {
    console.warn('[authService] rejectBannedSession signOut failed:', messageOf(error));
  }
  if (!provider.isAccountScopeCurrent(scope)) await repairSupabaseClientForCurrentAccount();
  return { ok: false, error: reason };
}

/**
 * Ends the session of a banned account and tells the windows. Otherwise users could continue working without anything
 * being saved.
 */
export async function endBannedSession(): Promise<{ ok: false; error: string }> {
  const refusal = await rejectBannedSession();
  broadcastAccountCleanup({ reason: 'forced-signout' });
  return refusal;
}

/**
 * Sets the data client back to the signed-in account when it may hold old tokens or those of another account. Returns
 * false if that fails; the client then has no session.
 */
export async function repairSupabaseClientForCurrentAccount(): Promise<boolean> {
  for (let attempt = 1; attempt <= REPAIR_ATTEMPTS; attempt += 1) {
    try {
      if (await putClientOnCurrentAccount()) return true;
    } catch (error) {
      console.warn('[authService] stale refresh account repair failed:', messageOf(error));
    }
  }
  // Remove the session, so that no request is sent as another account. The next request sets the current session again.
  await forgetClientSession();
  provider.markSessionUnavailable();
  return false;
}

async function putClientOnCurrentAccount(): Promise<boolean> {
  const scope = provider.captureAccountScope();
  const session = provider.getCurrentSession();
  if (!scope.userId || !session || !hasTokens(session)) {
    await authRepository.signOut();
    return provider.isAccountScopeCurrent(scope);
  }
  const installed = await restoreSessionToClient(session);
  const isUnchanged = provider.isAccountScopeCurrent(scope) && provider.getCurrentSession() === session;
  if (!isUnchanged || userIdOf(installed) !== scope.userId) return false;
  saveSession(installed);
  return true;
}

/** Returns whether the back end has ended the session, so that its tokens will never work again. */
export function isTerminalSessionRestoreError(error: unknown): boolean {
  const { message } = (error ?? {}) as { message?: unknown };
  const text = typeof message === 'string' ? message.toLowerCase() : '';
  return TERMINAL_CODES.includes(normalizeAuthErrorCode(error)) || TERMINAL_TEXTS.some((part) => text.includes(part));
}

function normalizeAuthErrorCode(error: unknown): string {
  const { code, error_code, name } = (error ?? {}) as Record<string, unknown>;
  const present = code ?? error_code ?? name;
  return typeof present === 'string' ? present.trim().toLowerCase() : '';
}

/**
 * After standby, the first refresh is often sent before the network is back. Shared boards and uploads only wait until
 * the session can be used again. Without a retry, they would stay offline until another request refreshes it.
 */
function retryUnavailableSession({ reason }: SessionChangeReceipt): void {
  if (reason === 'session_unavailable') retries.later();
  else {
    retries.cancel();
    retries.forget();
  }
}

/**
 * Saves tokens that the data client refreshes by itself. Also refreshes the session as soon as the server rejects its
 * access token, so that the user is asked to sign in if the session has ended.
 */
export function initializeAuthStateSyncListener(): void {
  if (followsTokenRefreshes) return;
  provider.subscribeSessionChanges(retryUnavailableSession);
  onRejectedToken((token) => {
    if (token === provider.getCurrentSession()?.access_token) void renewRefusedSession();
  });
  try {
    authRepository.onAuthStateChange(async (event, session) => {
      if (event === 'TOKEN_REFRESHED' && session) adoptRefreshedTokens(session);
    });
    followsTokenRefreshes = true;
  } catch (error) {
    console.warn('[Auth] Failed to initialize auth state sync listener:', messageOf(error));
  }
}

async function renewRefusedSession(): Promise<void> {
  await ensureFreshSession({ force: true }).catch((error: unknown) => {
    console.warn('[Auth] A refused session could not be renewed:', messageOf(error));
  });
}

function adoptRefreshedTokens(refreshed: AuthSession): void {
  try {
    const held = provider.getCurrentSession();
    if (held && !isSameSignIn(held, refreshed)) return;
    const differs =
      held !== null &&
      (held.access_token !== refreshed.access_token ||
        held.refresh_token !== refreshed.refresh_token ||
        held.expires_at !== refreshed.expires_at);
    const accepted = provider.applyRefreshedSessionTokens(refreshed);
    if (accepted && differs && !authCoordinatorState.activePasswordRecovery) savePersistedSession(refreshed);
  } catch (error) {
    console.warn('[Auth] Failed to synchronize refreshed session:', messageOf(error));
  }
}

/**
 * Compares the session ids in the tokens. A refresh that was started before the user signed in again must not overwrite
 * the newer tokens.
 */
function isSameSignIn(one: AuthSession, other: AuthSession): boolean {
  const [id, otherId] = [one, other].map((session) => decodeAccessTokenPayload(session.access_token)?.session_id);
  return id === otherId;
}

/** Returns whether the access token has expired although it is valid by the clock of this computer. */
function isExpiryMissed({ access_token: token }: Tokens): boolean {
  const expiresAtMs = Number(decodeAccessTokenPayload(token)?.exp) * 1000;
  return expiresAtMs > Date.now() && expiresAtMs <= serverNow();
}

function hasTokens(session: Tokens): boolean {
  return Boolean(session.access_token && session.refresh_token);
}

function isExpiring(session: AuthSession): boolean {
  return secondsLeft(session) <= REFRESH_LEAD_SECONDS;
}

/** Returns 0 if the session has no expiry time. */
function secondsLeft({ expires_at: expiresAt }: AuthSession): number {
  if (typeof expiresAt !== 'number' || expiresAt <= 0) return 0;
  return expiresAt - Math.floor(serverNow() / 1000);
}

function isSameScope(one: AccountScope, other: AccountScope): boolean {
  return one.userId === other.userId && one.generation === other.generation;
}
