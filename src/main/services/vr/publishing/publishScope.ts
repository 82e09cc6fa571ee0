import { codedError } from '../../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as auth } from '../../../supabase/auth/authSessionProvider.ts';

/** Ask after every wait: a publication must never go on for another account. */
export function createPublishScope(changed: string) {
  return {
    assertCurrent(scope: AccountScope): void {
      if (!auth.isCurrentSessionUsable() || !auth.isAccountScopeCurrent(scope)) throw codedError(changed);
    },
  };
}
