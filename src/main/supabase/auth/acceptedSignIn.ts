/** The steps that follow every successful sign-in, however the user signed in. */
import type { PageSession, SigninAnswer } from '../../../shared/channels/auth.ts';
import { toLocalTime } from '../../utils/serverClock.ts';
import { broadcastAccountCleanup } from './accountCleanup.ts';
import { clearAccountSQLite } from './accountLocalRows.ts';
import { type AuthSession, authSessionProvider as provider, userIdOf } from './authSessionProvider.ts';
import { recoverLeftoverWriteLeases } from './leftoverWriteLeases.ts';
import { saveSession } from './sessionRefresh.ts';
import { syncOwnSocialProfileBestEffort } from './socialProfileSync.ts';
import { clearPendingSocialSignIn } from './socialSignInMark.ts';

export function completeAcceptedSignIn(session: AuthSession): SigninAnswer {
  const userId = userIdOf(session);
  const userChanged = userId !== null && userId !== accountUserId();
  provider.beginSessionIncarnation(session);
  // Delete the previous account's rows before the new session is saved. Otherwise, after a crash in between, the next
  // start would show them to the new account.
  if (userChanged) clearAccountSQLite();
  saveSession(session);
  clearPendingSocialSignIn();
  if (userChanged) broadcastAccountCleanup({ reason: 'user-changed', userId });
  runPostSignInTasks(session);
  return {
    ok: true,
    user: session.user,
    session: sessionForPages(session),
    sessionIncarnation: provider.getSessionIncarnation(),
    userChanged,
  };
}

/** Runs the background work that follows a sign-in. Also called when a saved session is restored at start. */
export function runPostSignInTasks(session: AuthSession): void {
  void syncOwnSocialProfileBestEffort(userIdOf(session), session);
  recoverLeftoverWriteLeases();
}

/** Returns the id of the signed-in user, or of the user who has to sign in again. */
export function accountUserId(): string | null {
  return userIdOf(provider.getCurrentSession()) ?? provider.getReauthState()?.userId ?? null;
}

/**
 * Removes the tokens that pages must not have: only the main process refreshes the session. The expiry is converted,
 * because pages only know the clock of this computer.
 */
export function sessionForPages(session: AuthSession): PageSession {
  const { refresh_token: _renewal, provider_token: _own, provider_refresh_token: _ownRenewal, ...forPages } = session;
  const expiry = forPages.expires_at && { expires_at: Math.floor(toLocalTime(forPages.expires_at * 1000) / 1000) };
  return { ...forPages, ...expiry };
}
