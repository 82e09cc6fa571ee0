/** Uploads the prepared images of an image edit, each marked as in use until the submit. */

import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { ImageEditContext, ReferenceImage } from './imageEditContext.ts';
import { normalizePreparedSourceImage } from './preparedSource.ts';
import type { PreparedReferenceMarkers } from './preSubmitPreparedAssetCleanup.ts';
import { isCanonicalReference, isProviderInput } from './referenceLimits.ts';
import type { AssetAccess } from './serverReadableAssets.ts';

/**
 * `normalization` is null when the source went up with its bytes and its declared type unchanged.
 * `assetObjectId` is null when the storage reported none.
 */
export interface PreparedSourceAsset {
  assetId: string;
  assetObjectId: string | null;
  mime: string;
  normalization: LooseRecord | null;
}

export interface PreparedReferenceImage extends LooseRecord {
  preparedReferenceAssetId: string;
  assetObjectId: string | null;
  role: string;
}

/**
 * Common shape of the ways to store a reference: a team asset used by its id, a confirmed remote
 * copy and a new upload. Only the mime and the id are certain; the builder of the record turns the
 * other gaps into null.
 */
interface StoredReference {
  assetId: string;
  assetObjectId?: string | null;
  r2Key?: string | null;
  mime: string;
}

const MARKER_REFUSED = '참조 이미지의 임시 저장 상태를 서버에 등록하지 못했습니다. 잠시 후 다시 시도해 주세요.';

/**
 * The account is checked again after each wait, because encoding and uploading take time and the
 * result must still belong to the account that started the job.
 */
export async function savePreparedSourceAsset(
  assets: AssetAccess,
  context: ImageEditContext,
  { preserveBytes }: { preserveBytes: boolean },
): Promise<PreparedSourceAsset> {
  const { account, source, preparedSourceMime, sourceMime } = context;
  // The declared type is compared with the detected one to set `mimeCorrected`, and is itself kept
  // only for formats other than JPEG, PNG and WebP.
  const picture = { data: source, mime: preparedSourceMime ?? sourceMime };
  // The limits stay at their defaults: up to 7,000,000 bytes pass unchanged, and a larger source
  // is compressed to at most 6,500,000. With `preserveBytes` nothing is compressed, and anything
  // but a single-page JPEG, PNG or WebP throws. The pixels are split off so that `facts` holds
  // only small values.
  const { data, ...facts } = await normalizePreparedSourceImage(picture, { preserveBytes });
  account.assertCurrent();
  const { inputBytes, normalized, mimeCorrected, quality, width, height } = facts;
  const outputBytes = data.length;
  const log = { inputBytes, outputBytes, mime: facts.mime, normalized, mimeCorrected };
  console.info('[gemini-image:submit] prepared source bytes:', log);
  const saved = await assets.saveAsset({ ...storageOf(context), sourceBytes: data, mimeType: facts.mime });
  account.assertCurrent();
  // The type reported by the storage wins over the detected one; `||` also skips an empty string.
  const mime = saved.mimeType || facts.mime;
  const kind = 'gemini-prepared-source-byte-normalization-v1';
  // An 8,000,000 byte JPEG that fits at quality 95 is recorded with `normalized` true and quality
  // 95. A small PNG declared as JPEG keeps its bytes, so only `mimeCorrected` is true and the
  // quality is null.
  return {
    assetId: saved.assetId,
    assetObjectId: saved.assetObjectId ?? null,
    mime,
    normalization:
      normalized || mimeCorrected
        ? { kind, normalized, mimeCorrected, inputBytes, outputBytes, outputMime: mime, quality, width, height }
        : null,
  };
}

/** Fills the given list while it runs, so that the caller knows which images to release after an error. */
export async function savePreparedReferenceAssets(
  { assets, markers }: { assets: AssetAccess; markers: PreparedReferenceMarkers },
  context: ImageEditContext,
  prepared: PreparedReferenceImage[],
): Promise<void> {
  const { account, feature, jobId, tempTaskId, boardId, teamScope } = context;
  // References are handled one after another, so each one is stored, recorded and marked before
  // the next upload begins.
  for (const image of context.references.filter(isProviderInput)) {
    const stored = await storeReference(assets, context, image);
    account.assertCurrent();
    // A reference without anything to store gets no record, so the list can be shorter than the
    // references of the context.
    if (!stored) continue;
    const record = buildPreparedReferenceMetadata(image, stored);
    // This must come before the marking: if the marker call fails, the caller already finds this
    // image in its list and can release it.
    prepared.push(record);
    // The marker is skipped without an object id, but the record stays in the list.
    if (!record.assetObjectId) continue;
    const marked = await markers.markPreSubmitPreparedReferenceAssets({
      jobId,
      tempTaskId,
      feature,
      boardId,
      userId: account.userId,
      expectedAccountScope: account.scope,
      ownerScope: teamScope?.ownerScope,
      preparedReferenceImages: [record],
    });
    account.assertCurrent();
    if (!marked.ok) {
      const { reason = 'pre_submit_reference_marker_failed', message = MARKER_REFUSED } = marked;
      throw codedError(reason, { message });
    }
  }
}

/** Returns null for a reference with neither a stored copy nor pixels. */
async function storeReference(
  assets: AssetAccess,
  context: ImageEditContext,
  image: ReferenceImage,
): Promise<StoredReference | null> {
  const canonicalId = canonicalIdOf(image);
  // A team asset is used by its id alone, without an upload or a check for a remote copy.
  if (canonicalId && context.teamScope) {
    const assetObjectId = textOf(image.assetObjectId) || textOf(image.preparedReferenceAssetObjectId) || null;
    return { assetId: canonicalId, assetObjectId, mime: image.mime };
  }
  if (canonicalId) {
    // Only the owner fields are taken here; the draft marker is for new uploads.
    const { expectedUserId, expectedAccountScope } = storageOf(context);
    const owner = { expectedUserId, expectedAccountScope, includeRemoteMetadata: true };
    const copy = await assets.ensureAssetRemote({ assetId: canonicalId, mimeType: image.mime, ...owner });
    if (copy.ok) return { ...copy, assetId: canonicalId, mime: copy.mimeType || image.mime };
    // A missing remote copy ends the whole step. The pixels of the image are not uploaded in its
    // place.
    throw codedError(copy.reason, { message: 'A normalized reference image is not ready for server processing.' });
  }
  if (!image.data?.length) return null;
  const saved = await assets.saveAsset({ ...storageOf(context), sourceBytes: image.data, mimeType: image.mime });
  return { ...saved, mime: saved.mimeType || image.mime };
}

/**
 * A canonical reference that had only pixels and was stored as 'a1' gets 'a1' as both
 * `canonicalReferenceAssetId` and `refAssetId`. A guide stored as 'a1' gets null for the first and
 * keeps only a `refAssetId` it already had. `originalRefAssetId` never falls back to the new id.
 */
function buildPreparedReferenceMetadata(image: ReferenceImage, stored: StoredReference): PreparedReferenceImage {
  const isReference = isCanonicalReference(image);
  const { assetId, assetObjectId, r2Key, mime } = stored;
  // Turns every falsy value, such as an empty label, into null.
  const given = (key: string) => image[key] || null;
  const number = (key: string) => nullableNumber(image[key]);
  return {
    preparedReferenceAssetId: assetId,
    canonicalReferenceAssetId: isReference ? canonicalIdOf(image) || assetId : null,
    assetObjectId: assetObjectId ?? null,
    r2Key: r2Key ?? null,
    mime,
    role: image.role,
    label: given('label'),
    originalRefAssetId: image.originalRefAssetId || image.refAssetId || null,
    refAssetId: image.refAssetId || (isReference ? assetId : null),
    requestId: given('requestId'),
    requestIndex: number('requestIndex'),
    requestLabel: given('requestLabel'),
    regionIds: Array.isArray(image.regionIds) ? image.regionIds : [],
    surfaceId: given('surfaceId'),
    surfaceOrder: number('surfaceOrder'),
    providerRole: image.providerRole || image.role,
    presetKey: given('presetKey'),
    bytes: number('bytes'),
    width: number('width'),
    height: number('height'),
    resizeMetadata: isReference ? image.resizeMetadata || recordOf(image.normalized).resizeMetadata || null : null,
    normalized: isReference ? given('normalized') : null,
  };
}

/** Guides are drawn for one request and are always uploaded unchanged. */
function canonicalIdOf(image: ReferenceImage): string {
  // The empty string is falsy, so callers treat a guide like a reference that has no stored copy
  // yet.
  if (!isCanonicalReference(image)) return '';
  return textOf(image.canonicalReferenceAssetId) || textOf(image.normalizedReferenceAssetId);
}

/**
 * Shared by the source and the references, so that both are stored under the same account. For a
 * team, the marker ties the upload to the job, whose id serves as the draft id.
 */
function storageOf({ account, teamScope, boardId, jobId, feature }: ImageEditContext) {
  return {
    expectedUserId: account.userId,
    expectedAccountScope: account.scope,
    skipSingleFileLimit: true,
    includeRemoteMetadata: true,
    draftReferenceMarker: teamScope && { ownerScope: teamScope.ownerScope, boardId, draftId: jobId, feature },
  };
}

function nullableNumber(value: unknown): number | null {
  // A missing value becomes NaN and then null, while a numeric string such as '12' becomes 12.
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/** Returns the size of the image that the user sees, before cropping or padding for the provider. */
export function sourceDimensionsOf({ requestPolicy, img2imgEdit, sourceSize }: ImageEditContext): PixelSize | null {
  const padding = recordOf(requestPolicy.providerInputPadding);
  // Padding metadata comes in two shapes: with a `source` record inside, or flat. The flat shape
  // counts only when it has both a canvas and a crop rectangle.
  const padded = recordOf(padding.source ?? (padding.canvasSize && padding.cropRect ? padding : null));
  // The order decides: sizes from before the padding come first. With an `originalSize` of 1000 by
  // 500 and a `sourceSize` of 1008 by 512, the result is 1000 by 500.
  const candidates = [
    padded.originalSize,
    padded.resizedSize,
    padded.cropRect,
    requestPolicy.output,
    img2imgEdit?.output,
    sourceSize,
  ];
  return candidates.map(dimensionsOf).find((size) => size !== null) ?? null;
}

function dimensionsOf(candidate: unknown): PixelSize | null {
  const { sourceWidth, sourceHeight, width, height } = recordOf(candidate);
  const [w, h] = [Number(sourceWidth ?? width), Number(sourceHeight ?? height)];
  // A missing side is NaN and fails the comparison, and the product rules out infinite sides. A
  // width of 1023.6 is returned as 1024.
  return w > 0 && h > 0 && Number.isFinite(w * h) ? { width: Math.round(w), height: Math.round(h) } : null;
}
