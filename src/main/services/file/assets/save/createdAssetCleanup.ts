/** Requests the deletion of server objects that this account has created and that nothing will use. */
import { codedError, messageOf } from '../../../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as provider } from '../../../../supabase/auth/authSessionProvider.ts';
import {
  type AbortedImportCleanupAnswer,
  scheduleAbortedBoardImportAssets,
} from '../../../assetLifecycle/boardImportAssetCleanupService.ts';
import type { AssetUploadRemoteResult } from '../upload/assetUploadContract.ts';
import { accountChanged } from './assetWriteAccountGuard.ts';
import type { ExactCreatedAsset } from './preparedAsset.ts';

/** Returns null unless this upload itself has created exactly this object. */
export function resolveCreatedRemoteAssetExact({
  remote,
  assetId,
}: {
  remote: AssetUploadRemoteResult | null;
  assetId: string;
}): ExactCreatedAsset | null {
  // An object that existed before the upload may be in use elsewhere, so it must never be offered
  // for deletion.
  if (!remote?.assetObjectId || remote.existingAsset) return null;
  // Both the object's own id and its content hash must match. If either differs, null is returned,
  // and callers then delete nothing.
  const isExact = remote.assetObject.id === remote.assetObjectId && remote.assetObject.asset_id === assetId;
  return isExact ? { assetObjectId: remote.assetObjectId, assetId } : null;
}

/** Never throws, because the server deletes unused objects later anyway. */
export async function scheduleUnreturnedCreatedAsset({
  userId,
  exactAsset,
}: {
  userId: string | null;
  exactAsset: ExactCreatedAsset | null;
}): Promise<void> {
  if (!userId || !exactAsset) return;
  try {
    const answer = await scheduleAbortedBoardImportAssets({ userId, assets: [exactAsset] });
    if (isConfirmed(answer)) return;
    // A refusal has either a reason for the whole request or a status for the single asset that
    // was sent.
    const reason = 'reason' in answer ? answer.reason : answer.items?.[0]?.status;
    console.warn('[asset:save] failed to schedule unreturned asset cleanup:', reason ?? 'unknown');
  } catch (error) {
    console.warn('[asset:save] unreturned asset cleanup threw:', messageOf(error));
  }
}

/**
 * The strict counterpart for callers that must know the outcome: missing ids, a changed account
 * and an unconfirmed request all throw.
 */
export async function scheduleCreatedAssetCleanupOrThrow({
  userId,
  exactAsset,
  expectedAccountScope: scope,
}: {
  userId: string | null;
  exactAsset: ExactCreatedAsset | null;
  expectedAccountScope: AccountScope;
}): Promise<AbortedImportCleanupAnswer> {
  if (!userId || !exactAsset) throw codedError('asset_local_first_cleanup_identity_required');
  assertCurrent(scope);
  const assertAccountCurrent = () => assertCurrent(scope);
  // The check is also handed to the service, so that it can notice a change of account during its
  // own steps.
  const answer = await scheduleAbortedBoardImportAssets({ userId, assets: [exactAsset] }, { assertAccountCurrent });
  assertCurrent(scope);
  if (!isConfirmed(answer)) throw codedError('asset_local_first_cleanup_unconfirmed');
  return answer;
}

/**
 * Takes the user from the current session, not from the caller. If nobody is signed in, it returns
 * an answer with `ok: false` instead of throwing.
 */
export async function scheduleAbortedBoardImportAssetsForCurrentAccount({ assets }: { assets: unknown }) {
  const scope = provider.captureAccountScope();
  if (!scope.userId || !provider.isAccountScopeCurrent(scope)) {
    return { ok: false, scheduled: 0, reason: 'missing_or_changed_account' } as const;
  }
  const assertAccountCurrent = () => assertCurrent(scope);
  return scheduleAbortedBoardImportAssets({ userId: scope.userId, assets }, { assertAccountCurrent });
}

/**
 * Callers send exactly one asset, so exactly one must be scheduled. An answer of `ok: true` with
 * `scheduled: 0` does not count as confirmed.
 */
function isConfirmed({ ok, scheduled }: AbortedImportCleanupAnswer): boolean {
  return ok && scheduled === 1;
}

function assertCurrent(scope: AccountScope): void {
  if (!provider.isAccountScopeCurrent(scope)) throw accountChanged();
}
