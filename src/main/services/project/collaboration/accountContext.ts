/** Whether a connection still belongs to the sign-in that it was opened with. */
import { isSameSignIn } from '../../../supabase/auth/accountGuard.ts';
import { type AuthSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import type { ConnectionRecord, ContextStrictness } from './connectionRecord.ts';

const SESSION_UNAVAILABLE_REASON = 'board_collaboration_session_unavailable';

export type AccountContext = ReturnType<typeof createAccountContext>;

export function createAccountContext(session: AuthSessionProvider, isFiled: (record: ConnectionRecord) => boolean) {
  function isAccountContextCurrent(record: ConnectionRecord, strictness: ContextStrictness = {}): boolean {
    const { token = true, allowUnusable = false } = strictness;
    const owner = record.parent ?? record;
    if (record.closed || owner.closed || !isFiled(owner) || owner.sender.destroyed) return false;
    if (!isSameSignIn(record, session, { allowUnusable })) return false;
    return !token || session.getCurrentSession()?.access_token === record.accessToken;
  }

  /** A short outage of the sign-in service, and no change of the account. */
  function isPausedOnly(record: ConnectionRecord): boolean {
    return !session.isCurrentSessionUsable() && isAccountContextCurrent(record, { token: false, allowUnusable: true });
  }

  return {
    isAccountContextCurrent,
    isPausedOnly,
    contextFailure: (record: ConnectionRecord) =>
      isPausedOnly(record) ? SESSION_UNAVAILABLE_REASON : 'project_write_account_changed',
    /** Why nothing can be opened for the account now; null when it can. */
    refusalFor(expectedUserId: string): string | null {
      const isTheirs = userIdOf(session.getCurrentSession()) === expectedUserId;
      if (!isTheirs) return 'project_write_account_changed';
      return session.isCurrentSessionUsable() ? null : SESSION_UNAVAILABLE_REASON;
    },
  };
}
