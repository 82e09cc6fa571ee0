/**
 * Holds the one signed-in session of the main process, and tells whether the account has changed.
 *
 * Capture an `AccountScope` before the first `await` and check `isAccountScopeCurrent` after every one. This module is
 * synchronous, saves nothing and imports no sign-in code, so any service may import it.
 */
import type { Session } from '@supabase/supabase-js';

/** The session object from the back end's client. Don't copy it: a different object means a newer session. */
export type AuthSession = Session;

/** The part of a session that identifies its user. */
export interface SessionOwner {
  user: { id: string };
}

export interface AccountScope {
  userId: string | null;
  /** Increases whenever the user changes or has to sign in again. */
  generation: number;
}

/** The user who has to sign in again before they can continue. */
export interface ReauthState {
  userId: string;
  reason: string;
}

export type SessionChangeReason =
  'session_assigned' | 'session_cleared' | 'tokens_refreshed' | 'reauth_required' | 'session_unavailable';

export interface SessionChangeReceipt {
  readonly accessToken: string | null;
  readonly reason: SessionChangeReason;
  readonly usable: boolean;
  readonly userId: string | null;
}

export type SessionChangeListener = (receipt: SessionChangeReceipt) => void;

const REFRESH_SESSION_FIELDS = ['access_token', 'refresh_token', 'expires_at', 'expires_in', 'token_type'] as const;

const state = {
  session: null as AuthSession | null,
  generation: 0,
  incarnation: 0,
  reauth: null as ReauthState | null,
  usable: false,
  listeners: new Set<SessionChangeListener>(),
};

export const authSessionProvider = Object.freeze({
  getCurrentSession,
  setCurrentSession,
  beginSessionIncarnation,
  getSessionIncarnation,
  applyRefreshedSessionTokens,
  clearCurrentSession,
  markReauthRequired,
  getReauthState,
  markSessionUnavailable,
  isCurrentSessionUsable,
  subscribeSessionChanges,
  captureAccountScope,
  isAccountScopeCurrent,
});

export type AuthSessionProvider = typeof authSessionProvider;

/** Returns the session object itself. Callers must not modify it. */
function getCurrentSession(): AuthSession | null {
  return state.session;
}

/** Replaces the session. If the user stays the same, this doesn't count as a new sign-in. */
function setCurrentSession(session: AuthSession | null): AuthSession | null {
  return assignCurrentSession(session, { forceNewIncarnation: false });
}

/** Sets the session after a sign-in. Also counts as a new sign-in if the user is the same. */
function beginSessionIncarnation(session: AuthSession): AuthSession | null {
  return assignCurrentSession(session, { forceNewIncarnation: true });
}

function getSessionIncarnation(): number {
  return state.incarnation;
}

/**
 * Updates the tokens in the existing session object, so that code that compares session objects still recognizes it.
 */
function applyRefreshedSessionTokens(refreshed: AuthSession): boolean {
  const held = state.session;
  const userId = userIdOf(held);
  if (!held || !userId || userIdOf(refreshed) !== userId) return false;
  if (!isFilledText(refreshed.access_token) || !isFilledText(refreshed.refresh_token)) return false;

  const unchanged =
    refreshed.access_token === held.access_token &&
    refreshed.refresh_token === held.refresh_token &&
    refreshed.expires_at === held.expires_at;
  state.usable = true;
  if (unchanged) return true;

  Object.assign(held, Object.fromEntries(REFRESH_SESSION_FIELDS.map((field) => [field, refreshed[field]])));
  notify('tokens_refreshed');
  return true;
}

function clearCurrentSession(): void {
  assignCurrentSession(null, { forceNewIncarnation: false });
}

/** Removes the session and remembers which user has to sign in again. */
function markReauthRequired(
  session: SessionOwner | null = state.session,
  reason = 'session_expired',
): ReauthState | null {
  const userId = userIdOf(session ?? state.session);
  const alreadyMarked = !state.session && state.reauth !== null && state.reauth.userId === userId;
  if (!alreadyMarked) state.generation += 1;
  state.session = null;
  state.usable = false;
  state.reauth = userId ? { userId, reason: isFilledText(reason) ? reason.trim() : 'session_expired' } : null;
  notify('reauth_required');
  return getReauthState();
}

function getReauthState(): ReauthState | null {
  return state.reauth && { ...state.reauth };
}

/** Keeps the session, but marks it as unusable until its tokens have been refreshed. */
function markSessionUnavailable(session: SessionOwner | null = state.session): boolean {
  if (!state.session || userIdOf(session) !== userIdOf(state.session)) return false;
  state.usable = false;
  notify('session_unavailable');
  return true;
}

function isCurrentSessionUsable(): boolean {
  return state.session !== null && state.usable;
}

function subscribeSessionChanges(listener: SessionChangeListener): () => void {
  if (typeof listener !== 'function') return () => {};
  state.listeners.add(listener);
  return () => {
    state.listeners.delete(listener);
  };
}

function captureAccountScope(): AccountScope {
  return { userId: userIdOf(state.session), generation: state.generation };
}

function isAccountScopeCurrent(scope: AccountScope | null | undefined): boolean {
  if (!scope || scope.userId === '') return false;
  return scope.userId === userIdOf(state.session) && scope.generation === state.generation;
}

function assignCurrentSession(
  session: AuthSession | null,
  { forceNewIncarnation }: { forceNewIncarnation: boolean },
): AuthSession | null {
  const next = session ?? null;
  const nextUserId = userIdOf(next);
  const userChanges = nextUserId !== userIdOf(state.session);
  if (userChanges) state.generation += 1;
  if (nextUserId && (forceNewIncarnation || userChanges)) state.incarnation += 1;
  state.session = next;
  state.reauth = null;
  state.usable = nextUserId !== null;
  notify(nextUserId ? 'session_assigned' : 'session_cleared');
  return state.session;
}

/** Iterates over a copy, because listeners may be added or removed during the loop. */
function notify(reason: SessionChangeReason): void {
  const token = state.session?.access_token;
  const receipt: SessionChangeReceipt = Object.freeze({
    accessToken: typeof token === 'string' ? token : null,
    reason,
    usable: isCurrentSessionUsable(),
    userId: userIdOf(state.session),
  });
  for (const listener of [...state.listeners]) {
    try {
      listener(receipt);
    } catch (error) {
      const { code, name } = (error ?? {}) as { code?: string; name?: string };
      console.warn('[Auth] Session-change listener failed:', { code: code || name || 'session_listener_failed' });
    }
  }
}

/** Returns the user's id, or null if it is missing. Sessions come from a server or a file and may be incomplete. */
export function userIdOf(session: SessionOwner | null | undefined): string | null {
  const id: unknown = session?.user?.id;
  return isFilledText(id) ? id.trim() : null;
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
