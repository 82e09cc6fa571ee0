/** Synchronizes the two copies of an asset: the local file and the object in the account's storage. */
import { mimeToExt } from '../../../../../shared/assets/assetMimeUtils.ts';
import { messageOf } from '../../../../../shared/errors/codedError.ts';
import { authSessionProvider as provider, userIdOf } from '../../../../supabase/auth/authSessionProvider.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { ensureAssetDir, extensionOf, findAssetFile, mimeTypeOfFile } from '../assetFolder.ts';
import { findOwnAssetFile } from '../assetOwners.ts';
import { assetStorePorts } from '../assetStorePorts.ts';
import * as backgroundUploads from '../upload/assetBackgroundUploads.ts';
import type { AssetUploadRemoteResult } from '../upload/assetUploadContract.ts';
import { isUploadJournaled } from '../upload/assetUploadRecoveryJournal.ts';
import { uploadNeededImage } from '../upload/interruptedUploads.ts';
import { fetchExternalImageBuffer } from '../web/externalImageFetchCopyService.ts';
import { existsUserAsset } from './assetExistsServerClient.ts';
import { saveAsset } from './assetSave.ts';
import {
  createAssetWriteAccountGuard,
  createRequiredAssetWriteAccountGuard,
  type ExpectedAccount,
} from './assetWriteAccountGuard.ts';

export interface EnsureAssetRemoteInput extends ExpectedAccount {
  assetId?: string | null;
  /** Used only if the local file has no extension. */
  mimeType?: string | null;
  includeRemoteMetadata?: boolean;
}

export type AssetRemoteEnsureResult =
  | {
      ok: true;
      assetId: string;
      mimeType: string;
      remote?: AssetUploadRemoteResult;
      assetObjectId?: string | null;
      r2Key?: string | null;
    }
  | { ok: false; skipped: true; reason: 'missing_asset_id' }
  | { ok: false; skipped: true; reason: 'local_asset_missing' | 'missing_user'; assetId: string };

export interface ExternalImageCopyResult {
  success: true;
  assetId: string;
  mimeType: string;
  assetObjectId: string;
  r2Key: string;
  /** The size of the downloaded file. */
  sizeBytes: number;
}

export interface LocalAssetDeletion {
  ok: true;
  assetId: string | null | undefined;
  localDeleted: boolean;
  /** The server deletes the object when nothing refers to it any more. */
  remoteDeletion: 'deferred_to_asset_lifecycle_gc';
}

/** Call this before a server job reads the asset. */
export async function ensureAssetRemote(input: EnsureAssetRemoteInput): Promise<AssetRemoteEnsureResult> {
  const guard = createAssetWriteAccountGuard(input);
  const assetId = input.assetId?.trim();
  if (!assetId) return { ok: false, skipped: true, reason: 'missing_asset_id' };
  const file = await findOwnAssetFile(assetId);
  guard.assertCurrent();
  if (!file) return { ok: false, skipped: true, reason: 'local_asset_missing', assetId };
  const buffer = await files.readFile(file);
  guard.assertCurrent();
  const ext = extensionOf(file) ?? mimeToExt(input.mimeType ?? 'image/png');
  const mimeType = mimeTypeOfFile(`.${ext}`);
  const userId = guard.expectedUserId ?? userIdOf(provider.getCurrentSession());
  if (!userId) return { ok: false, skipped: true, reason: 'missing_user', assetId };

  await backgroundUploads.idle(userId, assetId);
  guard.assertCurrent();
  const { expectedAccountScope } = input;
  const remote = await uploadNeededImage({ userId, hash: assetId, ext, buffer, mimeType, expectedAccountScope });
  backgroundUploads.done(userId, assetId);
  guard.assertCurrent();
  const { assetObjectId, r2Key } = remote;
  return { ok: true, assetId, mimeType, ...(input.includeRemoteMetadata && { remote, assetObjectId, r2Key }) };
}

/** Saves an image from the web as the account's asset. */
export async function copyExternalImage({
  url,
  ...account
}: ExpectedAccount & { url: string }): Promise<ExternalImageCopyResult> {
  const guard = createRequiredAssetWriteAccountGuard(account);
  const { buffer, mimeType: fetchedType, sizeBytes } = await fetchExternalImageBuffer({ url });
  guard.assertCurrent();
  const saved = await saveAsset({
    ...account,
    sourceBytes: buffer,
    mimeType: fetchedType,
    storageFormatRole: 'import',
    includeRemoteMetadata: true,
  });
  guard.assertCurrent();
  const { assetId, mimeType, assetObjectId, r2Key } = saved;
  if (!assetObjectId || !r2Key) throw new Error('external_image_remote_metadata_missing');
  return { success: true, assetId, mimeType, assetObjectId, r2Key, sizeBytes };
}

/**
 * Returns whether the asset exists locally or in the account's storage. Returns false also if the storage can't be
 * asked.
 */
export async function assetExists({ assetId }: { assetId?: string | null }): Promise<boolean> {
  if (await findOwnAssetFile(assetId)) return true;
  const userId = userIdOf(provider.getCurrentSession());
  if (!userId) return false;
  try {
    return (await existsUserAsset({ userId, assetId: assetId ?? '' })).exists;
  } catch (error) {
    console.warn('[asset:exists] ledger lookup failed:', messageOf(error) || 'asset_exists_lookup_failed');
    return false;
  }
}

/** Deletes the local file, which the next read downloads again. A file that is the only copy is kept. */
export async function deleteLocalAssetCache({ assetId }: { assetId?: string | null }): Promise<LocalAssetDeletion> {
  const file = await findAssetFile(await ensureAssetDir(), assetId);
  const localDeleted = assetId && file ? !(await isAwaitingUpload(assetId)) && (await files.removeFile(file)) : false;
  return { ok: true, assetId, localDeleted, remoteDeletion: 'deferred_to_asset_lifecycle_gc' };
}

/** Checks all accounts, because they share the file. */
export async function isAwaitingUpload(assetId: string): Promise<boolean> {
  if (backgroundUploads.isPending(assetId)) return true;
  const { localFirst, teamAssets } = assetStorePorts;
  if ((await localFirst.isAwaitingUpload(assetId)) || (await teamAssets.isPending(assetId))) return true;
  return isUploadJournaled(assetId);
}
