/** The local half of a save: the bytes in their stored form, named by their content, in the asset folder. */
import { isAssetExtMimeAllowed, mimeToExt, plainExtension } from '../../../../../shared/assets/assetMimeUtils.ts';
import { assertImageMagicForMime } from '../../../../../shared/assets/imageSignatures.ts';
import { IMAGE_STORAGE_ROLES } from '../../../../../shared/assets/imageStorageFormatPolicy.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { authSessionProvider as provider, userIdOf } from '../../../../supabase/auth/authSessionProvider.ts';
import { copyOf, decodeBase64 } from '../../../../utils/byteSlices.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { dataUrlOf, ensureAssetDir } from '../assetFolder.ts';
import { noteAssetOwner } from '../assetOwners.ts';
import { loadImageLibrary } from '../images/imageLibrary.ts';
import { encodeForStorage, normalizeImportedImageForStorage, type StoredImage } from '../images/imageStorageEncoder.ts';
import { assertAssetSaveSizeAllowed } from './assetUploadAbuseGuard.ts';
import { createAssetWriteAccountGuard } from './assetWriteAccountGuard.ts';
import { publishLocalAssetAtomically } from './localAssetPublication.ts';
import type { PreparedLocalAsset, PrepareLocalAssetOptions } from './preparedAsset.ts';

/** Whatever the caller gets from here on, an answer or a failure of the upload, the local file stands. */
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
  await noteAssetOwner(userId, assetId);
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
    // Made when somebody asks: for a large picture it takes a while, and most callers go on with the bytes.
    get dataUrl() {
      return dataUrlOf(buffer, mimeType);
    },
  };
}

/** Raw bytes come from this process and are held to their declared type; what a window sends as text is kept as it is. */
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

/** Null without one. It becomes part of a file name, so it has to be what it should be already. */
function checkedSourceExtension(given: string | null | undefined, mimeType: string): string | null {
  const ext = plainExtension(given);
  if (!ext) return null;
  if (ext !== given || !isAssetExtMimeAllowed(ext, mimeType)) throw codedError('asset_local_prepare_file_ext_invalid');
  return ext;
}

/** Upright. What this side can't read is left to the window to measure. */
async function measure(
  buffer: Uint8Array,
  mimeType: string,
): Promise<Pick<PreparedLocalAsset, 'width' | 'height' | 'imageDimensionsDataUrl'>> {
  try {
    const sharp = await loadImageLibrary();
    const { autoOrient } = await sharp(buffer, { limitInputPixels: false }).metadata();
    if (autoOrient.width >= 1 && autoOrient.height >= 1) return autoOrient;
  } catch {
    // The window shows formats that the library does not know.
  }
  return { imageDimensionsDataUrl: dataUrlOf(buffer, mimeType) };
}
