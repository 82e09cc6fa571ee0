/** Applies the plans for provider inputs to pixels. Images stay bytes throughout and are never converted to text. */
import type { PaddingTarget } from '../../../../../shared/ai/detailEditProviderInputPolicy.ts';
import type {
  ProviderImageEngine,
  ProviderPicture,
  TransformResult,
} from '../../../../../shared/ai/providerImagePreparation.ts';
import { planSafePadding } from '../../../../../shared/ai/safePaddingGeometry.ts';
import {
  buildStandardAspectCropResizePlan,
  buildStandardAspectPadResizePlan,
  DEFAULT_STANDARD_ASPECT_BUCKET_SIZE,
  type ImageRect,
  type ImageSize,
  roundToMillionths,
  STANDARD_ASPECT_CROP_RESIZE_KIND,
  STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND,
  type StandardAspectPadResizePlan,
} from '../../../../../shared/ai/standardAspectGeometry.ts';
import { codedError, messageOf } from '../../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
import { imageWork } from '../../../file/assets/images/imageLibrary.ts';
import { applyExifOrientation, cropAndResize, openPicture, placePicture, resizePicture } from '../pictures.ts';
import { pictureBytes } from '../serverReadableAssets.ts';

type Bytes = ProviderPicture<Uint8Array>;
/**
 * Resolves to the new picture with its metadata, or to a `skippedReason`.
 */
type Result = Promise<TransformResult<Uint8Array>>;

const OUTPUT_MIME = 'image/png';
const PLACEMENT_GUIDE_WEBP_QUALITY = 75;

/**
 * The methods without "Transform" plan from the picture itself. Those with it take the metadata
 * that the source produced and repeat its geometry on a guide, so the source has to be processed
 * first.
 */
export const desktopImageEngine: ProviderImageEngine<Uint8Array> = {
  preparedIn: 'main',
  readPicture,
  applySafePadding,
  // Uses the rectangle and canvas of the source instead of a plan of its own, so that the guide
  // stays aligned with the source.
  applySafePaddingTransform: (guide, source) =>
    attempt('safe_padding_transform_failed', async () => {
      if (!hasSize(source.cropRect)) return { skippedReason: 'invalid_padding_metadata' };
      const originalSize = await sizeOf(guide);
      // Renamed because `originalSize` in the new metadata is the size of the guide; the size of
      // the source moves to `sourceOriginalSize`.
      const { cropRect, canvasSize, originalSize: sourceOriginalSize = null } = source;
      const data = await placePicture(guide.data, cropRect as ImageRect, canvasSize as ImageSize, 'transparent');
      const kind = 'source-aligned-safe-letterbox-padding-v1';
      // The spread comes first, so the fields after it replace those of the source.
      const metadata = { ...source, kind, originalSize, sourceOriginalSize, alignedToSource: true };
      return { data, mime: OUTPUT_MIME, metadata };
    }),
  applyStandardAspectCropResize: (picture, target) =>
    attempt('standard_aspect_crop_resize_failed', async () => {
      const plan = buildStandardAspectCropResizePlan(await sizeOf(picture), planOptionsOf(target));
      // The planner can return nothing or a plan marked as skipped; both become a refusal, not an
      // error.
      if (!plan || plan.skipped) return refusalOf(plan, 'standard_aspect_crop_resize_unavailable');
      const data = await cropAndResize(picture.data, plan.sourceCropRect, plan.providerSize);
      return { data, mime: OUTPUT_MIME, metadata: describePlan(STANDARD_ASPECT_CROP_RESIZE_KIND, plan) };
    }),
  applyStandardAspectCropResizeTransform: (guide, source) =>
    attempt('standard_aspect_crop_resize_transform_failed', async () => {
      const { sourceCropRect, providerSize, originalSize } = source;
      // The metadata is a loose record, so both sizes are checked before they are cast.
      if (!hasSize(sourceCropRect) || !hasSize(providerSize)) {
        return { skippedReason: 'invalid_standard_aspect_transform_metadata' };
      }
      // The rectangle uses the coordinates of the source, but the guide may have been drawn on a smaller copy.
      const sameSize = await resizedTo(guide, originalSize as ImageSize);
      // With a source of 2000 by 1000 and a guide of 1000 by 500, the guide is first scaled up to
      // 2000 by 1000. A rectangle that starts at x = 200 then cuts the same part from both.
      const data = await cropAndResize(sameSize, sourceCropRect as ImageRect, providerSize as ImageSize);
      return { data, mime: OUTPUT_MIME, metadata: { ...source, alignedToSource: true } };
    }),
  applyStandardAspectPadResize: (picture, target) =>
    attempt('standard_aspect_edge_pad_resize_failed', async () => {
      const plan = buildStandardAspectPadResizePlan(await sizeOf(picture), planOptionsOf(target));
      if (!plan || plan.skipped) return refusalOf(plan, 'standard_aspect_edge_pad_resize_unavailable');
      const data = await placeForProvider(picture, plan, 'edge-repeat');
      // The transform for guides accepts only metadata with this `kind`, so the two must stay in
      // step.
      const metadata = { ...describePlan(STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND, plan), padMode: 'edge-repeat' };
      return { data, mime: OUTPUT_MIME, metadata };
    }),
  applyStandardAspectPadResizeTransform: (guide, source, padMode) =>
    attempt('standard_aspect_edge_pad_resize_transform_failed', async () => {
      const { kind, canvasSize, cropRect } = source;
      // Safe padding metadata also has a canvas and a rectangle, so the sizes alone would not tell
      // the two kinds apart.
      if (kind !== STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND || !hasSize(canvasSize) || !hasSize(cropRect)) {
        return { skippedReason: 'invalid_standard_aspect_edge_pad_metadata' };
      }
      // The guide may use another mode than the source, for example transparent padding beside
      // repeated edges.
      const data = await placeForProvider(guide, source as unknown as StandardAspectPadResizePlan, padMode);
      return { data, mime: OUTPUT_MIME, metadata: { ...source, alignedToSource: true, padMode } };
    }),
  // Null means that there is no lighter version and the given picture stays in use.
  async maybeReencodeGuide({ role, grounded }, { data }) {
    // This is a whole photograph, which could be too large for the request as a PNG.
    if (role !== 'people-placement-mask' || grounded !== true) return null;
    const picture = (await openPicture(data)).webp({ quality: PLACEMENT_GUIDE_WEBP_QUALITY });
    // WebP can't store every panorama. The PNG is used in that case.
    const lighter = await imageWork.run(() => picture.toBuffer()).catch(() => null);
    return lighter && { data: lighter, mime: 'image/webp' };
  },
};

/**
 * Also called directly when the source of a preset is padded, outside the engine object.
 */
export function applySafePadding(picture: Bytes, target: PaddingTarget): Result {
  return attempt('safe_padding_failed', async () => {
    const plan = planSafePadding(await sizeOf(picture), target);
    const data = await placePicture(picture.data, plan.cropRect, plan.canvasSize, 'transparent');
    const bucketSize = DEFAULT_STANDARD_ASPECT_BUCKET_SIZE;
    const kind = 'safe-letterbox-padding-v1';
    // The plan is spread after the first three fields, so a value of the same name in the plan
    // wins.
    const metadata = { kind, bucketSize, align: 'center', ...plan, outputMime: OUTPUT_MIME };
    return { data, mime: OUTPUT_MIME, metadata };
  });
}

/** Applies the EXIF orientation, because models and plans ignore it. */
async function readPicture(value: unknown, mime: unknown): Promise<Bytes | null> {
  // Missing or empty data gives null, unlike a damaged file, which is returned as it is.
  const data = await pictureBytes(value);
  if (!data?.length) return null;
  // Drops parameters and case: 'image/JPG; q=1' becomes 'image/jpg' here and 'image/jpeg' below.
  const type = String(mime || OUTPUT_MIME)
    .split(';')[0]
    ?.trim()
    .toLowerCase();
  const picture = { data, mime: type === 'image/jpg' ? 'image/jpeg' : type || OUTPUT_MIME };
  // Keep a damaged file here: the later steps report what is wrong with it.
  return applyExifOrientation(picture).catch(() => picture);
}

/**
 * Returns the size. The image library reports damaged files with many different messages; this function throws one
 * code.
 */
async function sizeOf({ data }: Bytes): Promise<ImageSize> {
  // Empty data gets its own code, separate from bytes that can't be decoded.
  if (data.length === 0) throw codedError('invalid_image_input');
  const size = await openPicture(data)
    .then((picture) => picture.metadata())
    .catch(() => null);
  if (!hasSize(size)) throw codedError('invalid_image_buffer');
  return { width: size.width, height: size.height };
}

/**
 * A missing side fails as well, because NaN is not greater than 0.
 */
function hasSize(value: unknown): value is ImageSize {
  const { width, height } = recordOf(value);
  return Number(width) > 0 && Number(height) > 0;
}

/** Places the image on the canvas and scales the result to the size for the provider, which may be smaller. */
async function placeForProvider(
  { data }: Bytes,
  { cropRect, canvasSize, providerSize }: { cropRect: ImageRect; canvasSize: ImageSize; providerSize: ImageSize },
  padMode: 'edge-repeat' | 'transparent',
): Promise<Uint8Array> {
  // The rectangle is measured in canvas pixels, so the placement has to come before the scaling.
  const placed = await placePicture(data, cropRect, canvasSize, padMode);
  return resizedTo({ data: placed, mime: OUTPUT_MIME }, providerSize);
}

async function resizedTo(picture: Bytes, size: ImageSize): Promise<Uint8Array> {
  const { width, height } = await sizeOf(picture);
  // At the right size the same bytes are returned, which saves a decoding and encoding pass.
  return width === size.width && height === size.height ? picture.data : resizePicture(picture.data, size);
}

/** Returns the reason instead of throwing, so that the caller decides whether to continue with the unchanged image. */
async function attempt(reason: string, work: () => Result): Result {
  try {
    // The `await` is needed: without it, a rejected promise would leave this function without
    // reaching the catch.
    return await work();
  } catch (error) {
    // The general reason is used only when the error yields no message.
    return { skippedReason: messageOf(error) || reason };
  }
}

function refusalOf(plan: { skippedReason: string } | null, unavailable: string) {
  // The plan goes along with the refusal, so the caller can still see the numbers behind it.
  return { skippedReason: plan?.skippedReason ?? unavailable, plan };
}

function planOptionsOf(target: PaddingTarget) {
  // Passes on only the options listed here; other fields of the target don't reach the planner.
  const { allowUpscale, targetLongEdge, preserveSourceResolution, maxCropLossRatio, maxPadAreaRatio } = target;
  return { allowUpscale, targetLongEdge, preserveSourceResolution, maxCropLossRatio, maxPadAreaRatio };
}

function describePlan(kind: string, plan: { sourceAspectRatio: number; providerSize: ImageSize }): LooseRecord {
  // Replaces the exact ratio from the plan, because it comes after the spread. 1000 by 300 is
  // recorded as 3.333333.
  const sourceAspectRatio = roundToMillionths(plan.sourceAspectRatio);
  return { kind, ...plan, sourceAspectRatio, resizedSize: plan.providerSize, outputMime: OUTPUT_MIME };
}
