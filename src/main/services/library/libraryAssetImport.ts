/** Imports a library asset into the account's stored assets. If the account changes meanwhile, nothing is imported. */
import { plainExtension } from '../../../shared/assets/assetMimeUtils.ts';
import { imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import type { ImportedLibraryAsset, LibraryFile, ReadLibraryAsset } from '../../../shared/channels/library.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { LIBRARY_KINDS } from '../../../shared/library/libraryTypePolicy.ts';
import { prepareAssetLocally } from '../file/assets/save/assetPreparation.ts';
import { publishPreparedAsset } from '../file/assets/save/assetSave.ts';
import {
  accountChanged,
  captureRequiredAssetIpcAccountScope,
  createRequiredAssetWriteAccountGuard,
} from '../file/assets/save/assetWriteAccountGuard.ts';
import { logLibraryPerf, now } from './libraryPerf.ts';

type Unread = { success: false };

/**
 * The import runs in a fixed order: compare accounts, read the file, check the account again,
 * prepare the bytes, then publish them. A failed read goes back to the caller in its own shape,
 * which is why the failure type is generic.
 */
export async function importLibraryAsset<Failure extends Unread>(
  { expectedUserId: given, expectedAccountScope: pageScope }: ReadLibraryAsset,
  userId: string,
  read: () => Promise<LibraryFile | Failure>,
): Promise<ImportedLibraryAsset | LibraryFile | Failure> {
  const startedAt = now();
  // A value that is not a string becomes empty and so cannot match the id of a signed-in user.
  const expectedUserId = typeof given === 'string' ? given.trim() : '';
  if (expectedUserId !== userId || pageScope?.userId !== userId) throw accountChanged();
  // Scope and guard are created before the read, so they hold the account that was current when
  // the request began.
  const expectedAccountScope = captureRequiredAssetIpcAccountScope(userId);
  const guard = createRequiredAssetWriteAccountGuard({ expectedUserId, expectedAccountScope });

  const file = await read();
  // This comes before the look at the result, so a change of account throws even when the read
  // itself failed.
  guard.assertCurrent();
  if (!file.success || !file.buffer) return file;
  const sourceReadMs = now() - startedAt;
  // The extension can be wrong: many images from the web are WebP files with a name that ends in ".jpg".
  const mimeType = imageTypeOf(file.buffer, file.mimeType);
  // The extension keeps its dot and may be in capitals, so ".FBX" is compared as ".fbx". For a
  // model, the upload then gets "fbx" without the dot.
  const isModel = LIBRARY_KINDS.model_3d.extensions.includes(file.ext.toLowerCase());
  const prepared = await prepareAssetLocally({
    sourceBytes: file.buffer,
    // FBX and OBJ have no MIME type of their own. Other computers recognize these models by their extension.
    sourceFileExt: isModel ? plainExtension(file.ext) : null,
    mimeType,
    storageFormatRole: 'import',
    includeImageDimensions: mimeType.startsWith('image/'),
    expectedUserId,
    expectedAccountScope,
  });
  const saved = await publishPreparedAsset(prepared, { includeRemoteMetadata: true });
  const { assetId, assetObjectId, width, height, dataUrl, timingsMs } = saved;
  // The board needs both ids, so a result with just one of them counts as a failure.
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
  // Width and height are added together or not at all: if one is missing or 0, the spread adds
  // neither.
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
