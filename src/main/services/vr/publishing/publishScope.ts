import { codedError } from '../../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as auth } from '../../../supabase/auth/authSessionProvider.ts';

/** Call the returned check after every `await`, so that a publication stops when another account signs in. */
export function createPublishScope(changed: string) {
  return {
    assertCurrent(scope: AccountScope): void {
      if (!auth.isCurrentSessionUsable() || !auth.isAccountScopeCurrent(scope)) throw codedError(changed);
    },
  };
}
