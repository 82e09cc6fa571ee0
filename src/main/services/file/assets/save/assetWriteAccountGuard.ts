/** Keeps writes of assets with the account that they were begun for: asked again after every wait. */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import {
  type AccountScope,
  authSessionProvider as provider,
  userIdOf,
} from '../../../../supabase/auth/authSessionProvider.ts';
import type { AssetWriteAccountGuard } from './preparedAsset.ts';

export interface ExpectedAccount {
  expectedUserId?: string | null;
  expectedAccountScope?: AccountScope | null;
}

/** Without an expected user the write belongs to no account, and nothing is asked. */
export function createAssetWriteAccountGuard({
  expectedUserId: given,
  expectedAccountScope: scope,
}: ExpectedAccount): AssetWriteAccountGuard {
  const expectedUserId = cleanUserId(given);
  const guard: AssetWriteAccountGuard = {
    expectedUserId,
    assertCurrent() {
      if (!expectedUserId) return;
      const isSignedIn = userIdOf(provider.getCurrentSession()) === expectedUserId;
      const isScopeCurrent = !scope || (scope.userId === expectedUserId && provider.isAccountScopeCurrent(scope));
      if (!isSignedIn || !isScopeCurrent) throw accountChanged();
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

/** The main process's own scope of the user that a window names; a scope that a window sends is never looked at. */
export function captureRequiredAssetIpcAccountScope(expectedUserId: string | null | undefined): AccountScope {
  const expectedAccountScope = provider.captureAccountScope();
  const userId = cleanUserId(expectedUserId);
  if (!userId || userId !== expectedAccountScope.userId) throw accountChanged();
  createRequiredAssetWriteAccountGuard({ expectedUserId: userId, expectedAccountScope });
  return expectedAccountScope;
}

export function accountChanged(): Error {
  return codedError('asset_write_account_changed');
}

function cleanUserId(value: unknown): string | null {
  return typeof value === 'string' ? value.trim() || null : null;
}
