/*
 * Asks the server whether the current account may read an asset through a board, and turns each
 * outcome into a status. The ids and the session are checked before the request, so unusable input
 * costs no call.
 */
import { type AuthSessionProvider, authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { type AssetReadFailure, type AssetReadPresignClient, authorizeAsset } from './assetReadPresignClient.ts';

export type MissingAssetStatus = 'broken_reference' | 'remote_missing' | 'remote_unavailable';

export interface SharedReadRequest {
  assetId?: string | null;
  asset_id?: string | null;
  sharedBoardId?: string | null;
}

export interface SharedAssetReadAuthorization {
  ok: boolean;
  assetId: string | null;
  status: 'shared_remote_authorized' | 'missing_asset_id' | 'no_remote_session' | MissingAssetStatus;
  reason?: string;
}

export interface SharedReadServices {
  client?: Pick<AssetReadPresignClient, 'authorizeAsset'>;
  accounts?: Pick<AuthSessionProvider, 'captureAccountScope' | 'getCurrentSession' | 'isAccountScopeCurrent'>;
}

/** Checks whether the account may currently read the asset through the board. It reads nothing and never throws. */
export async function authorizeSharedAssetForRead(
  { assetId: id, asset_id: otherId, sharedBoardId }: SharedReadRequest,
  { client = { authorizeAsset }, accounts = authSessionProvider }: SharedReadServices = {},
): Promise<SharedAssetReadAuthorization> {
  // An empty first id gives way to the second: '' and ' abc ' result in 'abc'. An id of only
  // spaces does not, and ends as null.
  const assetId = (id || otherId)?.trim() || null;
  const answer = (status: SharedAssetReadAuthorization['status'], reason?: string): SharedAssetReadAuthorization => ({
    ok: status === 'shared_remote_authorized',
    assetId,
    status,
    ...(reason && { reason }),
  });

  if (!assetId) return answer('missing_asset_id', 'missing_asset_id');
  // Without a board id, the client would ask about the account's own assets instead. An id with
  // outer spaces is refused, not trimmed.
  if (typeof sharedBoardId !== 'string' || !sharedBoardId || sharedBoardId !== sharedBoardId.trim()) {
    return answer('remote_unavailable', 'asset_read_authorization_unavailable');
  }
  const scope = accounts.captureAccountScope();
  if (!scope.userId || !accounts.getCurrentSession()) return answer('no_remote_session');
  // A rejected request becomes a failure without a missing kind, and therefore ends as
  // 'remote_unavailable'.
  const authorization = await client
    .authorizeAsset({ assetId, expectedAccountScope: scope, sharedBoardId })
    .catch((): AssetReadFailure => ({ ok: false, error: 'asset_read_authorization_failed' }));
  if (!authorization.ok) return answer(statusOfMissing(authorization));
  // The account can change while the request runs, and the permission applies only to the account
  // that asked.
  if (!accounts.isAccountScopeCurrent(scope)) return answer('remote_unavailable', 'auth_account_changed');
  return answer('shared_remote_authorized');
}

export function statusOfMissing({ missingKind, notFound }: AssetReadFailure): MissingAssetStatus {
  // This comes first because a failure for missing bytes also has notFound set, and would
  // otherwise count as a broken reference.
  if (missingKind === 'object') return 'remote_missing';
  return missingKind === 'registry' || notFound ? 'broken_reference' : 'remote_unavailable';
}
