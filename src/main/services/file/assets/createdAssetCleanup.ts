/** Asks for the deletion of server objects that this account created and nobody will use. */
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as provider } from '../../../supabase/auth/authSessionProvider.ts';
import { assetStorePorts, type CleanupAnswer } from './assetStorePorts.ts';
import type { AssetUploadRemoteResult } from './assetUploadContract.ts';
import { accountChanged } from './assetWriteAccountGuard.ts';
import type { ExactCreatedAsset } from './preparedAsset.ts';

/** Null unless the upload itself created exactly this object. */
export function resolveCreatedRemoteAssetExact({
  remote,
  assetId,
}: {
  remote: AssetUploadRemoteResult | null;
  assetId: string;
}): ExactCreatedAsset | null {
  // An object that already existed may be in use elsewhere, so it must never be offered for
  // deletion.
  if (!remote?.assetObjectId || remote.existingAsset) return null;
  // The id is reported twice and must agree, and the object must belong to the requested asset. On
  // any mismatch, the object is left alone.
  const isExact = remote.assetObject.id === remote.assetObjectId && remote.assetObject.asset_id === assetId;
  return isExact ? { assetObjectId: remote.assetObjectId, assetId } : null;
}

/** Never fails: what stays behind the server removes in time. */
export async function scheduleUnreturnedCreatedAsset({
  userId,
  exactAsset,
}: {
  userId: string | null;
  exactAsset: ExactCreatedAsset | null;
}): Promise<void> {
  // Without a user or an object there is nothing to clean up, which is no error here.
  if (!userId || !exactAsset) return;
  try {
    // The empty callback leaves out the account check, so this cleanup is still requested after
    // the user has switched accounts.
    const answer = await schedule(userId, [exactAsset], () => {});
    if (isConfirmed(answer)) return;
    // Only one asset was sent, so the first item is the one concerned. Its status is used only if
    // the answer has no reason of its own.
    const reason = answer.reason ?? answer.items?.[0]?.status ?? 'unknown';
    console.warn('[asset:save] failed to schedule unreturned asset cleanup:', reason);
  } catch (error) {
    console.warn('[asset:save] unreturned asset cleanup threw:', messageOf(error));
  }
}

export async function scheduleCreatedAssetCleanupOrThrow({
  userId,
  exactAsset,
  expectedAccountScope: scope,
}: {
  userId: string | null;
  exactAsset: ExactCreatedAsset | null;
  expectedAccountScope: AccountScope;
}): Promise<CleanupAnswer> {
  // Here the caller depends on the cleanup, so a missing identity is an error instead of being
  // skipped.
  if (!userId || !exactAsset) throw codedError('asset_local_first_cleanup_identity_required');
  assertCurrent(scope);
  // The account is compared before the request, through the callback, and once more afterwards, so
  // that a confirmation isn't returned to a different account.
  const answer = await schedule(userId, [exactAsset], () => assertCurrent(scope));
  assertCurrent(scope);
  if (!isConfirmed(answer)) throw codedError('asset_local_first_cleanup_unconfirmed');
  return answer;
}

export async function scheduleAbortedBoardImportAssetsForCurrentAccount({
  assets,
}: {
  assets: readonly ExactCreatedAsset[];
}): Promise<CleanupAnswer> {
  const scope = provider.captureAccountScope();
  if (!scope.userId || !provider.isAccountScopeCurrent(scope)) {
    // Reported as an answer, not thrown, so callers must look at `ok`.
    return { ok: false, scheduled: 0, reason: 'missing_or_changed_account' };
  }
  // The answer is passed on unchecked, because `isConfirmed` fits only a single asset.
  return schedule(scope.userId, assets, () => assertCurrent(scope));
}

function schedule(userId: string, assets: readonly ExactCreatedAsset[], assertAccountCurrent: () => void) {
  return assetStorePorts.references.scheduleAbortedBoardImportAssets({ userId, assets }, { assertAccountCurrent });
}

function isConfirmed({ ok, scheduled }: CleanupAnswer): boolean {
  // Both callers send exactly one asset, so `ok` with a count of 0 is not a confirmation.
  return ok && scheduled === 1;
}

function assertCurrent(scope: AccountScope): void {
  if (!provider.isAccountScopeCurrent(scope)) throw accountChanged();
}
