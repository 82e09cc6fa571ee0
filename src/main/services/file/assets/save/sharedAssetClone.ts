/*
 * Resolves the source through its board, prepares the bytes as a local asset of the account and
 * publishes that asset, which yields the id of the server object. The account is checked after the
 * read and after the publication, so a switch during either ends in an error instead of a result.
 */
import { extToMime } from '../../../../../shared/assets/assetMimeUtils.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { resolveAssetForRead } from '../read/assetHealthRepairService.ts';
import { prepareAssetLocally } from './assetPreparation.ts';
import { publishPreparedAsset } from './assetSave.ts';
import { createRequiredAssetWriteAccountGuard, type ExpectedAccount } from './assetWriteAccountGuard.ts';

export interface SharedAssetCloneInput extends ExpectedAccount {
  sourceAssetId?: string | null;
  sourceBoardId?: ProjectId | null;
}

export interface SharedAssetCloneResult {
  assetId: string;
  assetObjectId: string;
  createdRemoteAsset: boolean;
  mimeType: string;
}

/** Copies an asset on another user's board to the account. Its bytes are transferred through this computer. */
export async function cloneSharedAssetToAccount({
  sourceAssetId,
  sourceBoardId,
  ...account
}: SharedAssetCloneInput): Promise<SharedAssetCloneResult> {
  // An id of spaces only is trimmed to an empty string and refused here, before anything is read.
  const [assetId, sharedBoardId] = [sourceAssetId?.trim(), sourceBoardId?.trim()];
  if (!assetId || !sharedBoardId) throw codedError('shared_asset_clone_source_invalid');
  const guard = createRequiredAssetWriteAccountGuard(account);
  const context = 'shared_asset_clone';
  const source = await resolveAssetForRead({ assetId, sharedBoardId, repairSource: context, r2Context: context });
  // Comes before the check of `source.ok`, so that a changed account is reported as such, even if
  // the read failed too.
  guard.assertCurrent();
  if (!source.ok) throw codedError('shared_asset_clone_read_failed');

  const { buffer: sourceBytes, ext: sourceFileExt } = source;
  const prepared = await prepareAssetLocally({
    ...account,
    sourceBytes,
    sourceFileExt,
    mimeType: extToMime(sourceFileExt),
  });
  const copy = await publishPreparedAsset(prepared, { includeRemoteMetadata: true });
  guard.assertCurrent();
  const assetObjectId = copy.assetObjectId?.trim();
  // The published asset must be the prepared one, and a blank object id counts as missing.
  if (copy.assetId !== prepared.assetId || !assetObjectId) {
    throw codedError('shared_asset_clone_remote_identity_invalid');
  }
  const { mimeType, createdRemoteAsset = false } = copy;
  return { assetId: copy.assetId, assetObjectId, createdRemoteAsset, mimeType };
}
