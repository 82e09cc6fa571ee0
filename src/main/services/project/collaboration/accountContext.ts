/** Checks whether the sign-in that opened a connection is still current. */
import { isSameSignIn } from '../../../supabase/auth/accountGuard.ts';
import { type AuthSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import type { ConnectionRecord, ContextStrictness } from './connectionRecord.ts';

const SESSION_UNAVAILABLE_REASON = 'board_collaboration_session_unavailable';

export type AccountContext = ReturnType<typeof createAccountContext>;

export function createAccountContext(session: AuthSessionProvider, isOpen: (record: ConnectionRecord) => boolean) {
  /** The session has ended, for example because the password was changed on another computer. */
  const mustSignInAgain = (userId: string) => session.getReauthState()?.userId === userId;

  function isAccountContextCurrent(record: ConnectionRecord, strictness: ContextStrictness = {}): boolean {
    const { token = true, allowUnusable = false } = strictness;
    const owner = record.parent ?? record;
    if (record.closed || owner.closed || !isOpen(owner) || owner.sender.destroyed) return false;
    if (allowUnusable && mustSignInAgain(record.userId)) return true;
    if (!isSameSignIn(record, session, { allowUnusable })) return false;
    return !token || session.getCurrentSession()?.access_token === record.accessToken;
  }

  /** True if the same account is signed in, but its session cannot be used at the moment. */
  function isPausedOnly(record: ConnectionRecord): boolean {
    return !session.isCurrentSessionUsable() && isAccountContextCurrent(record, { token: false, allowUnusable: true });
  }

  return {
    isAccountContextCurrent,
    isPausedOnly,
    contextFailure: (record: ConnectionRecord) =>
      isPausedOnly(record) ? SESSION_UNAVAILABLE_REASON : 'project_write_account_changed',
    /** Returns the error code if this account cannot open a board now, otherwise null. */
    refusalFor(expectedUserId: string): string | null {
      const isSignedIn = userIdOf(session.getCurrentSession()) === expectedUserId;
      if (!isSignedIn && !mustSignInAgain(expectedUserId)) return 'project_write_account_changed';
      return session.isCurrentSessionUsable() ? null : SESSION_UNAVAILABLE_REASON;
    },
  };
}
