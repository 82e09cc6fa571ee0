/** Imports a library asset into the account's stored assets. If the account changes meanwhile, nothing is imported. */
import type { ImportedLibraryAsset, LibraryFile, ReadLibraryAsset } from '../../../shared/channels/library.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { saveAsset } from '../file/assets/save/assetSave.ts';
import {
  accountChanged,
  captureRequiredAssetIpcAccountScope,
  createRequiredAssetWriteAccountGuard,
} from '../file/assets/save/assetWriteAccountGuard.ts';
import { logLibraryPerf, now } from './libraryPerf.ts';

type Unread = { success: false };

export async function importLibraryAsset<Failure extends Unread>(
  { expectedUserId: given, expectedAccountScope: pageScope }: ReadLibraryAsset,
  userId: string,
  read: () => Promise<LibraryFile | Failure>,
): Promise<ImportedLibraryAsset | LibraryFile | Failure> {
  const startedAt = now();
  const expectedUserId = typeof given === 'string' ? given.trim() : '';
  if (expectedUserId !== userId || pageScope?.userId !== userId) throw accountChanged();
  const expectedAccountScope = captureRequiredAssetIpcAccountScope(userId);
  const guard = createRequiredAssetWriteAccountGuard({ expectedUserId, expectedAccountScope });

  const file = await read();
  guard.assertCurrent();
  if (!file.success || !file.buffer) return file;
  const sourceReadMs = now() - startedAt;
  const saved = await saveAsset({
    sourceBytes: file.buffer,
    mimeType: file.mimeType || 'image/png',
    storageFormatRole: 'import',
    includeRemoteMetadata: true,
    includeImageDimensions: file.mimeType.startsWith('image/'),
    expectedUserId,
    expectedAccountScope,
  });
  const { assetId, assetObjectId, width, height, dataUrl, timingsMs } = saved;
  if (!assetId || !assetObjectId) throw codedError('library_asset_import_registration_failed');
  logLibraryPerf('local-import-asset-to-board', startedAt, {
    success: true,
    size: file.size,
    sourceReadMs,
    localPrepareMs: timingsMs?.localPrepare,
    serverSessionMs: timingsMs?.leaseSession,
    uploadMs: timingsMs?.r2Put,
    finalizeMs: timingsMs?.finalize,
  });
  return {
    success: true,
    assetId,
    assetObjectId,
    createdRemoteAsset: saved.createdRemoteAsset === true,
    mimeType: saved.mimeType || file.mimeType,
    ...(width && height && { width, height }),
    ...(dataUrl && { dataUrl }),
  };
}
