/**
 * Checks that an asset is written only for the account for which the save was started. Call the check again after every
 * `await`.
 */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { textOf } from '../../../../../shared/records/looseValues.ts';
import { isSameAccount } from '../../../../supabase/auth/accountGuard.ts';
import { type AccountScope, authSessionProvider as provider } from '../../../../supabase/auth/authSessionProvider.ts';
import type { AssetWriteAccountGuard } from './preparedAsset.ts';

export interface ExpectedAccount {
  expectedUserId?: string | null;
  expectedAccountScope?: AccountScope | null;
}

/** Without an expected user, the write belongs to no account, and every check succeeds. */
export function createAssetWriteAccountGuard({
  expectedUserId: given,
  expectedAccountScope: scope,
}: ExpectedAccount): AssetWriteAccountGuard {
  const expectedUserId = textOf(given) || null;
  const guard: AssetWriteAccountGuard = {
    expectedUserId,
    assertCurrent() {
      if (!expectedUserId) return;
      if (!isSameAccount(expectedUserId, scope ?? provider.captureAccountScope())) throw accountChanged();
    },
  };
  guard.assertCurrent();
  return guard;
}

export function createRequiredAssetWriteAccountGuard(account: ExpectedAccount): AssetWriteAccountGuard {
  const guard = createAssetWriteAccountGuard(account);
  if (!guard.expectedUserId || !account.expectedAccountScope) throw accountChanged();
  return guard;
}

/** Returns the main process's own scope for the user that a window names. A scope from a window is never used. */
export function captureRequiredAssetIpcAccountScope(expectedUserId: string | null | undefined): AccountScope {
  const expectedAccountScope = provider.captureAccountScope();
  createRequiredAssetWriteAccountGuard({ expectedUserId, expectedAccountScope });
  return expectedAccountScope;
}

export function accountChanged(): Error {
  return codedError('asset_write_account_changed');
}
