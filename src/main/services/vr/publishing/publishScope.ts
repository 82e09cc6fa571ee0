import { codedError } from '../../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as auth } from '../../../supabase/auth/authSessionProvider.ts';

/** Call the returned check after every `await`, so that a publication stops when another account signs in. */
export function createPublishScope(changed: string) {
  return {
    assertCurrent(scope: AccountScope): void {
      if (!auth.isAccountScopeCurrent(scope)) {
        const isExpired = auth.getReauthState()?.userId === scope.userId;
        throw codedError(isExpired ? 'auth_session_expired' : changed);
      }
      // Without a connection, the session can't be refreshed, but the account is still the same.
      if (!auth.isCurrentSessionUsable()) throw codedError('auth_session_unavailable');
    },
  };
}
