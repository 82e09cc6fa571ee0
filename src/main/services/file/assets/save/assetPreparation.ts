/**
 * The local part of a save: converts the bytes to their stored format, and writes them to the asset folder with a name
 * derived from their content.
 */
import { isAssetExtMimeAllowed, mimeToExt, plainExtension } from '../../../../../shared/assets/assetMimeUtils.ts';
import { assertImageMagicForMime } from '../../../../../shared/assets/imageSignatures.ts';
import { IMAGE_STORAGE_ROLES } from '../../../../../shared/assets/imageStorageFormatPolicy.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { authSessionProvider as provider, userIdOf } from '../../../../supabase/auth/authSessionProvider.ts';
import { copyOf, decodeBase64 } from '../../../../utils/byteSlices.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { dataUrlOf, ensureAssetDir } from '../assetFolder.ts';
import { saveAssetOwner } from '../assetOwners.ts';
import { loadImageLibrary } from '../images/imageLibrary.ts';
import { encodeForStorage, normalizeImportedImageForStorage, type StoredImage } from '../images/imageStorageEncoder.ts';
import { assertAssetSaveSizeAllowed } from './assetUploadAbuseGuard.ts';
import { createAssetWriteAccountGuard } from './assetWriteAccountGuard.ts';
import { publishLocalAssetAtomically } from './localAssetPublication.ts';
import type { PreparedLocalAsset, PrepareLocalAssetOptions } from './preparedAsset.ts';

/** The local file exists when this returns, even if the upload later fails. */
export async function prepareAssetLocally(options: PrepareLocalAssetOptions): Promise<PreparedLocalAsset> {
  const { mimeType: declaredType, skipSingleFileLimit, expectedAccountScope = null } = options;
  const startedAt = performance.now();
  const signedInUserId = userIdOf(provider.getCurrentSession());
  const accountGuard = createAssetWriteAccountGuard(options);
  const source = await readSource(options);

  const stored = await storedFormOf(source, declaredType, options.storageFormatRole);
  accountGuard.assertCurrent();
  const { buffer, mime: mimeType } = stored;
  const sourceExt = checkedSourceExtension(options.sourceFileExt, mimeType);
  const ext = stored.ext ?? sourceExt ?? mimeToExt(mimeType);
  if (options.sourceBytes && mimeType.startsWith('image/')) assertImageMagicForMime(buffer, mimeType);
  assertAssetSaveSizeAllowed({ sizeBytes: buffer.length, mimeType, skipSingleFileLimit });

  const assetId = await sha256Of(buffer);
  const dimensions =
    options.includeImageDimensions && mimeType.startsWith('image/') ? await measure(buffer, mimeType) : {};
  accountGuard.assertCurrent();
  const folder = await ensureAssetDir();
  accountGuard.assertCurrent();
  const filePath = files.join(folder, `${assetId}.${ext}`);
  await options.beforeLocalPublish?.({ assetId, filePath, mimeType, fileExt: ext, sizeBytes: buffer.length });
  accountGuard.assertCurrent();
  await publishLocalAssetAtomically({ filePath, buffer, expectedAssetId: assetId, expectedParentPath: folder });
  const userId = accountGuard.expectedUserId ?? signedInUserId;
  await saveAssetOwner(userId, assetId);
  accountGuard.assertCurrent();

  const prepared = {
    accountGuard,
    assetId,
    buffer,
    sizeBytes: buffer.length,
    ext,
    mimeType,
    expectedAccountScope,
    userId,
    localPrepareMs: Math.max(performance.now() - startedAt, 0),
    ...dimensions,
  };
  const isChanged = buffer !== source || mimeType !== declaredType;
  if (!isChanged || options.includeImageDimensions) return prepared;
  return {
    ...prepared,
    // Created only when it is used, because it takes time for a large image and most callers use the bytes.
    get dataUrl() {
      return dataUrlOf(buffer, mimeType);
    },
  };
}

/**
 * Raw bytes come from this process and must match their declared type. Text from a window is stored without this check.
 */
async function readSource({
  sourceBytes,
  base64Data,
  mimeType,
  skipSingleFileLimit,
}: PrepareLocalAssetOptions): Promise<Uint8Array> {
  if (sourceBytes === null || sourceBytes === undefined) return decodeBase64(base64Data ?? '');
  if (!(sourceBytes instanceof Uint8Array)) throw codedError('asset_local_prepare_source_bytes_invalid');
  assertAssetSaveSizeAllowed({ sizeBytes: sourceBytes.length, mimeType, skipSingleFileLimit });
  if (mimeType.startsWith('image/')) assertImageMagicForMime(sourceBytes, mimeType);
  return copyOf(sourceBytes);
}

async function storedFormOf(
  source: Uint8Array,
  declaredType: string,
  role: string | null | undefined,
): Promise<Omit<StoredImage, 'ext'> & { ext?: string }> {
  const treated =
    role === IMAGE_STORAGE_ROLES.IMPORT
      ? await normalizeImportedImageForStorage(source, declaredType)
      : role && (await encodeForStorage(source, { role, mimeType: declaredType }));
  return treated || { buffer: source, mime: declaredType };
}

/** Returns null if there is no extension. Throws if it is invalid, because it becomes part of a file name. */
function checkedSourceExtension(given: string | null | undefined, mimeType: string): string | null {
  const ext = plainExtension(given);
  if (!ext) return null;
  if (ext !== given || !isAssetExtMimeAllowed(ext, mimeType)) throw codedError('asset_local_prepare_file_ext_invalid');
  return ext;
}

/** Returns the size after applying the EXIF orientation. The window measures images that this process can't read. */
async function measure(
  buffer: Uint8Array,
  mimeType: string,
): Promise<Pick<PreparedLocalAsset, 'width' | 'height' | 'imageDimensionsDataUrl'>> {
  try {
    const sharp = await loadImageLibrary();
    const { autoOrient } = await sharp(buffer, { limitInputPixels: false }).metadata();
    if (autoOrient.width >= 1 && autoOrient.height >= 1) return autoOrient;
  } catch {
    // The window can display formats that the library does not support.
  }
  return { imageDimensionsDataUrl: dataUrlOf(buffer, mimeType) };
}
