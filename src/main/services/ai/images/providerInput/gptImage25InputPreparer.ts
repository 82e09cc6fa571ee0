/**
 * Resizes the images of a GPT Image 2.5 request. Guides get exactly the size of their source, so that the provider sees
 * them where the user drew them.
 */
import { shouldPadWithSource } from '../../../../../shared/ai/detailEditProviderInputPolicy.ts';
import type { ImageSize } from '../../../../../shared/ai/standardAspectGeometry.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { imageWork } from '../../../file/assets/images/imageLibrary.ts';
import type { ImageEditContext, ReferenceImage } from '../imageEditContext.ts';
import { openPicture, type Picture, pngOf } from '../pictures.ts';
import { isSameAspect, requireGptImageSize } from './gptImageSizes.ts';
import {
  assertV2ReferenceBytes,
  isVisualizerV2,
  prepareMaterialVisualizerV2References,
  ROI_LABELS,
  withClientRoi,
} from './materialVisualizerInputPreparer.ts';

/**
 * Width, height and bytes describe the encoded data held here, not the image that came in. The
 * object can therefore serve directly as the exact size that the guides are fitted to.
 */
interface PreparedImage extends Picture, ImageSize {
  bytes: number;
  /** False if the image is unchanged. */
  changed: boolean;
}

/**
 * resizeFor tells the three cases apart by their key. The first two refuse an image of another
 * aspect ratio, while "inside" accepts any shape. If "mismatch" is given, it replaces the error
 * code that is otherwise used for guides.
 */
type Fit =
  /** For guides, and for photographs whose size is fixed. */
  | { exactly: ImageSize; mismatch?: string }
  /** For sources, which are never enlarged. */
  | { covering: ImageSize }
  | { inside: number };

/**
 * Up to this size, the photo of the material visualizer is sent at the request's size: other results came back up to
 * 1.7 % too short.
 */
const SC_AT_REQUEST_MAX_PIXELS = 1_800_000;
/**
 * Limits the longer side of references that are not guides: 3000 × 2000 becomes 1024 × 683.
 */
const MAX_REFERENCE_SIDE = 1024;
/**
 * The keys are the format names that the image metadata reports. A format without an entry is
 * refused in prepareImage.
 */
const MIME_TYPES: Readonly<Record<string, string>> = { jpeg: 'image/jpeg', png: 'image/png', webp: 'image/webp' };
const MESSAGE = '생성용 원본과 안내 이미지의 크기를 맞추지 못했습니다. 이미지를 다시 선택해 주세요.';

/**
 * The newer visualizer format must be tested before clientRoi, because its requests carry a
 * clientRoi too and would otherwise be treated as regions. Everything else takes the general path
 * below.
 */
export async function prepareGptImage25Inputs(context: ImageEditContext): Promise<ImageEditContext> {
  const size = requireGptImageSize(context.requestPolicy, MESSAGE);
  if (isVisualizerV2(context)) return preparePhotos(context, size);
  const { clientRoi } = recordOf(context.requestPolicy.materialVisualizer);
  if (clientRoi) return prepareRegions(context, size);

  // The source has to be finished before the loop, because its final size, not the requested one,
  // is what the guides must match. A source smaller than the request keeps its own size.
  const source = await prepareImage(context.source, { covering: size });
  const references: ReferenceImage[] = [];
  for (const image of context.references) {
    // The server has a copy that was resized when it was stored.
    const isStored = !image.data?.length && (image.canonicalReferenceAssetId || image.normalizedReferenceAssetId);
    const isGuide = shouldPadWithSource(image);
    const fit = isGuide ? { exactly: source } : { inside: MAX_REFERENCE_SIDE };
    // A stored reference without bytes is passed on by its id. A guide never takes this shortcut:
    // it needs its bytes to be fitted to the source, and prepareImage refuses it if they are
    // missing.
    references.push(isStored && !isGuide ? image : await prepareReference(image, fit));
  }
  return { ...context, source: source.data, preparedSourceMime: source.mime, references };
}

/** The server composes the result on the source; the provider gets only the regions. */
async function prepareRegions(context: ImageEditContext, size: ImageSize): Promise<ImageEditContext> {
  // The preview may stand anywhere in the list, but its fitted size decides the size of the other
  // regions. It is therefore looked up and resized before the loop.
  const preview = context.references.find(({ label }) => label === ROI_LABELS[0]);
  if (!preview?.data?.length) throw refusal('gpt_material_visualizer_roi_invalid');
  const fitted = await prepareImage(preview.data, { covering: size });
  const references: ReferenceImage[] = [];
  // The order of the references is kept. Images that are not regions, such as the swatch, pass
  // through untouched.
  for (const image of context.references) {
    const isRegion = ROI_LABELS.includes(String(image.label));
    if (image === preview) references.push(withPicture(image, fitted));
    else references.push(isRegion ? await prepareReference(image, { exactly: fitted }) : image);
  }
  // This records the size that is really sent. It differs from the requested size if the preview
  // was smaller, because sources are not enlarged.
  return withClientRoi({ ...context, references }, { providerSize: sizeOf(fitted) });
}

/**
 * Tries the exact request size first, which may also enlarge the photo, and otherwise falls back
 * to a size that only shrinks it. Both attempts start from the same checked images, so nothing is
 * resized twice.
 */
async function preparePhotos(context: ImageEditContext, size: ImageSize): Promise<ImageEditContext> {
  const images = await prepareMaterialVisualizerV2References(context);
  const { outputRect } = recordOf(recordOf(context.requestPolicy.materialVisualizer).clientRoi);
  const mismatch = 'gpt_image_25_source_aspect_mismatch';
  // 1344 × 768 has 1,032,192 pixels and is tried at the exact size; 1920 × 1080 has 2,073,600 and
  // goes straight to the fallback. Only the byte limit turns the attempt into null. A wrong aspect
  // ratio still ends the request.
  const atRequestSize =
    size.width * size.height <= SC_AT_REQUEST_MAX_PIXELS
      ? await withinByteLimits(fitPhotos(images, { exactly: size, mismatch }))
      : null;
  const references = atRequestSize ?? (await fitPhotos(images, { covering: size }));
  const photo = sizeOf(references[0] as ReferenceImage & ImageSize);
  const { width, height } = recordOf(outputRect);
  // If the rectangle has no width or height, the ratio is NaN, every comparison fails and the
  // request is refused.
  if (!isSameAspect(photo, { width: Number(width), height: Number(height) })) {
    throw refusal('gpt_image_25_guide_aspect_mismatch');
  }
  // The fallback has not been measured yet, and here there is no smaller size left to try, so
  // exceeding the limit is final.
  assertV2ReferenceBytes(references);
  return withClientRoi({ ...context, references }, { providerSize: photo });
}

/** Resizes the photo, the swatch and the two guides over the photo, which come in this order. */
async function fitPhotos([photo, swatch, ...guides]: readonly ReferenceImage[], fit: Fit): Promise<ReferenceImage[]> {
  if (!photo || !swatch) throw refusal('gpt_image_25_source_invalid');
  // The guides take their size from this result, so the photo must come first. A custom mismatch
  // code applies to the photo only.
  const fitted = await prepareImage(photo.data, fit);
  const references = [withPicture(photo, fitted), swatch];
  for (const guide of guides) references.push(await prepareReference(guide, { exactly: fitted }));
  return references;
}

/** Returns null if the larger images together exceed the limit. */
async function withinByteLimits(fitting: Promise<ReferenceImage[]>): Promise<ReferenceImage[] | null> {
  // Awaited outside the try block, so that null can only come from the byte check and not from a
  // refusal while fitting.
  const references = await fitting;
  try {
    assertV2ReferenceBytes(references);
    return references;
  } catch (error) {
    if (codeOf(error) === 'material_visualizer_v2_bytes_invalid') return null;
    throw error;
  }
}

async function prepareReference(image: ReferenceImage, fit: Fit): Promise<ReferenceImage> {
  return withPicture(image, await prepareImage(image.data, fit));
}

/** A resized copy must not keep the asset id of the stored image. */
function withPicture(image: ReferenceImage, { changed, ...picture }: PreparedImage): ReferenceImage {
  // Unchanged images keep their ids, because the stored copy still has the same content.
  const ids = changed ? { canonicalReferenceAssetId: null, normalizedReferenceAssetId: null } : {};
  return { ...image, ...picture, ...ids };
}

async function prepareImage(data: Uint8Array | null, fit: Fit): Promise<PreparedImage> {
  if (!data?.length) throw refusal('gpt_image_25_source_invalid');
  const picture = await openPicture(data);
  const { format, pages = 1, autoOrient, orientation = 1, hasAlpha } = await picture.metadata();
  const mime = MIME_TYPES[format];
  // Files with several pages or frames are refused, since one still image is needed.
  if (!mime || pages !== 1) throw refusal('gpt_image_25_source_invalid');
  // These are the sides after the EXIF rotation. A file stored as 800 × 600 with a quarter turn
  // counts as 600 × 800, so its aspect ratio is compared the way the user sees it.
  const size = { width: autoOrient.width, height: autoOrient.height };
  const resize = resizeFor(size, fit);
  // The original bytes are reused only if the size fits, no rotation is pending and the file is
  // light enough. If one of these fails, the image is encoded again, even at the same size.
  if (!resize && orientation === 1 && data.length <= MAX_ASSET_BYTES) {
    return { data, mime, ...size, bytes: data.length, changed: false };
  }
  const upright = picture.autoOrient();
  const png = await pngOf(resize ? upright.resize(resize) : upright);
  // PNG is tried first because it loses nothing. Only a result above the limit is compressed
  // further.
  const light = png.length <= MAX_ASSET_BYTES ? { data: png, mime: 'image/png' } : await compact(png, hasAlpha);
  // The size is read back from the result, because "outside" keeps the ratio and can leave one
  // side slightly longer than the target. Guides must match that real size.
  const { width, height } = await (await openPicture(light.data)).metadata();
  return { ...light, width, height, bytes: light.data.length, changed: true };
}

function resizeFor(size: ImageSize, fit: Fit) {
  if ('exactly' in fit) {
    if (!isSameAspect(size, fit.exactly)) throw refusal(fit.mismatch ?? 'gpt_image_25_guide_aspect_mismatch');
    const isExact = size.width === fit.exactly.width && size.height === fit.exactly.height;
    // "fill" stretches the sides independently, which is acceptable only because the ratios were
    // compared above. A guide of 1001 × 750 becomes exactly 1000 × 750.
    return isExact ? null : ({ ...sizeOf(fit.exactly), fit: 'fill' } as const);
  }
  if ('covering' in fit) {
    if (!isSameAspect(size, fit.covering)) throw refusal('gpt_image_25_source_aspect_mismatch');
    // Both sides must be larger, or the image stays as it is. For a target of 1000 × 500, 2004 ×
    // 1000 becomes 1002 × 500: neither side falls below the target.
    const isLarger = size.width > fit.covering.width && size.height > fit.covering.height;
    return isLarger ? ({ ...sizeOf(fit.covering), fit: 'outside' } as const) : null;
  }
  const side = fit.inside;
  return Math.max(size.width, size.height) > side ? ({ width: side, height: side, fit: 'inside' } as const) : null;
}

/** Encodes the same pixels more compactly. Scans in 4K usually need it. */
async function compact(png: Uint8Array, hasAlpha: boolean): Promise<Picture> {
  const picture = await openPicture(png);
  // An alpha channel alone does not prove transparency, so the pixels are examined. The statistics
  // run on a clone, which leaves the pipeline free for encoding. Opaque images go to JPEG, where
  // dropping the channel changes nothing visible.
  const isTransparent = hasAlpha && !(await imageWork.run(() => picture.clone().stats())).isOpaque;
  const encoded = isTransparent
    ? picture.webp({ quality: 95, alphaQuality: 100, smartSubsample: true })
    : picture.flatten().jpeg({ quality: 95, mozjpeg: true, chromaSubsampling: '4:4:4' });
  const data = await imageWork.run(() => encoded.toBuffer());
  // Quality is not lowered any further: an image that is still too heavy ends the request.
  if (data.length > MAX_ASSET_BYTES) throw refusal('gpt_image_25_input_too_large');
  return { data, mime: isTransparent ? 'image/webp' : 'image/jpeg' };
}

/**
 * Drops all other fields, so that image bytes do not end up in resize options or in the request
 * policy.
 */
function sizeOf({ width, height }: ImageSize): ImageSize {
  return { width, height };
}

function refusal(code: string): Error {
  return codedError(code, { message: MESSAGE });
}
