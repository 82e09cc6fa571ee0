/** What every accepted sign-in brings about, whichever way it came. */
import type { PageSession, SigninAnswer } from '../../../shared/channels/auth.ts';
import { broadcastAccountCleanup } from './accountCleanup.ts';
import { clearAccountSQLite } from './accountLocalRows.ts';
import { type AuthSession, authSessionProvider as provider, userIdOf } from './authSessionProvider.ts';
import { recoverLeftoverWriteLeases } from './leftoverWriteLeases.ts';
import { saveSession } from './sessionRefresh.ts';
import { syncOwnSocialProfileBestEffort } from './socialProfileSync.ts';
import { forgetSocialSignIn } from './socialSignInMark.ts';

export function completeAcceptedSignIn(session: AuthSession): SigninAnswer {
  const userId = userIdOf(session);
  const userChanged = userId !== null && userId !== accountUserId();
  provider.beginSessionIncarnation(session);
  // Before the new session is on disk: a crash in between must not open the next start with the rows of another account.
  if (userChanged) clearAccountSQLite();
  saveSession(session);
  forgetSocialSignIn();
  if (userChanged) broadcastAccountCleanup({ reason: 'user-changed', userId });
  followAcceptedSignIn(session);
  return {
    ok: true,
    user: session.user,
    session: sessionForPages(session),
    sessionIncarnation: provider.getSessionIncarnation(),
    userChanged,
  };
}

/** Goes on behind the sign-in; a session that a start brought back is followed by the same. */
export function followAcceptedSignIn(session: AuthSession): void {
  void syncOwnSocialProfileBestEffort(userIdOf(session), session);
  recoverLeftoverWriteLeases();
}

/** Whose account this computer works on: the signed-in one, or the one that has to sign in again. */
export function accountUserId(): string | null {
  return userIdOf(provider.getCurrentSession()) ?? provider.getReauthState()?.userId ?? null;
}

/** Pages may act as the account. Renewing its session is the main process's alone, and so is what that takes. */
export function sessionForPages(session: AuthSession): PageSession {
  const { refresh_token: _renewal, provider_token: _own, provider_refresh_token: _ownRenewal, ...forPages } = session;
  return forPages;
}
