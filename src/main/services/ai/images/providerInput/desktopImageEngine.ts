/** Carries out the plans for provider inputs on pixels. Its pictures stay bytes from the first step to the last. */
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
import { cutPicture, openPicture, placePicture, resizePicture, uprightPicture } from '../pictures.ts';
import { pictureBytes } from '../serverReadableAssets.ts';

type Bytes = ProviderPicture<Uint8Array>;
type Result = Promise<TransformResult<Uint8Array>>;

const OUTPUT_MIME = 'image/png';
const PLACEMENT_GUIDE_WEBP_QUALITY = 75;

export const desktopImageEngine: ProviderImageEngine<Uint8Array> = {
  preparedIn: 'main',
  readPicture,
  applySafePadding,
  applySafePaddingTransform: (guide, source) =>
    attempt('safe_padding_transform_failed', async () => {
      if (!hasSize(source.cropRect)) return { skippedReason: 'invalid_padding_metadata' };
      const originalSize = await sizeOf(guide);
      const { cropRect, canvasSize, originalSize: sourceOriginalSize = null } = source;
      const data = await placePicture(guide.data, cropRect as ImageRect, canvasSize as ImageSize, 'transparent');
      const kind = 'source-aligned-safe-letterbox-padding-v1';
      const metadata = { ...source, kind, originalSize, sourceOriginalSize, alignedToSource: true };
      return { data, mime: OUTPUT_MIME, metadata };
    }),
  applyStandardAspectCropResize: (picture, target) =>
    attempt('standard_aspect_crop_resize_failed', async () => {
      const plan = buildStandardAspectCropResizePlan(await sizeOf(picture), planOptionsOf(target));
      if (!plan || plan.skipped) return refusalOf(plan, 'standard_aspect_crop_resize_unavailable');
      const data = await cutPicture(picture.data, plan.sourceCropRect, plan.providerSize);
      return { data, mime: OUTPUT_MIME, metadata: describePlan(STANDARD_ASPECT_CROP_RESIZE_KIND, plan) };
    }),
  applyStandardAspectCropResizeTransform: (guide, source) =>
    attempt('standard_aspect_crop_resize_transform_failed', async () => {
      const { sourceCropRect, providerSize, originalSize } = source;
      if (!hasSize(sourceCropRect) || !hasSize(providerSize)) {
        return { skippedReason: 'invalid_standard_aspect_transform_metadata' };
      }
      // The rectangle is one of the source, and a guide may have been drawn on a smaller copy.
      const sameSize = await resizedTo(guide, originalSize as ImageSize);
      const data = await cutPicture(sameSize, sourceCropRect as ImageRect, providerSize as ImageSize);
      return { data, mime: OUTPUT_MIME, metadata: { ...source, alignedToSource: true } };
    }),
  applyStandardAspectPadResize: (picture, target) =>
    attempt('standard_aspect_edge_pad_resize_failed', async () => {
      const plan = buildStandardAspectPadResizePlan(await sizeOf(picture), planOptionsOf(target));
      if (!plan || plan.skipped) return refusalOf(plan, 'standard_aspect_edge_pad_resize_unavailable');
      const data = await placeForProvider(picture, plan, 'edge-repeat');
      const metadata = { ...describePlan(STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND, plan), padMode: 'edge-repeat' };
      return { data, mime: OUTPUT_MIME, metadata };
    }),
  applyStandardAspectPadResizeTransform: (guide, source, padMode) =>
    attempt('standard_aspect_edge_pad_resize_transform_failed', async () => {
      const { kind, canvasSize, cropRect } = source;
      if (kind !== STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND || !hasSize(canvasSize) || !hasSize(cropRect)) {
        return { skippedReason: 'invalid_standard_aspect_edge_pad_metadata' };
      }
      const data = await placeForProvider(guide, source as unknown as StandardAspectPadResizePlan, padMode);
      return { data, mime: OUTPUT_MIME, metadata: { ...source, alignedToSource: true, padMode } };
    }),
  async maybeReencodeGuide({ role, grounded }, { data }) {
    // A whole photograph: as PNG it could be too heavy to go with the request.
    if (role !== 'people-placement-mask' || grounded !== true) return null;
    const picture = (await openPicture(data)).webp({ quality: PLACEMENT_GUIDE_WEBP_QUALITY });
    // WebP can't hold every panorama. The PNG is used then.
    const lighter = await imageWork.run(() => picture.toBuffer()).catch(() => null);
    return lighter && { data: lighter, mime: 'image/webp' };
  },
};

export function applySafePadding(picture: Bytes, target: PaddingTarget): Result {
  return attempt('safe_padding_failed', async () => {
    const plan = planSafePadding(await sizeOf(picture), target);
    const data = await placePicture(picture.data, plan.cropRect, plan.canvasSize, 'transparent');
    const bucketSize = DEFAULT_STANDARD_ASPECT_BUCKET_SIZE;
    const kind = 'safe-letterbox-padding-v1';
    const metadata = { kind, bucketSize, align: 'center', ...plan, outputMime: OUTPUT_MIME };
    return { data, mime: OUTPUT_MIME, metadata };
  });
}

/** Models and plans know nothing of the orientation that a camera noted. */
async function readPicture(value: unknown, mime: unknown): Promise<Bytes | null> {
  const data = await pictureBytes(value);
  if (!data?.length) return null;
  const type = String(mime || OUTPUT_MIME)
    .split(';')[0]
    ?.trim()
    .toLowerCase();
  const picture = { data, mime: type === 'image/jpg' ? 'image/jpeg' : type || OUTPUT_MIME };
  // The transforms say what is wrong with a damaged file.
  return uprightPicture(picture).catch(() => picture);
}

/** The image library has a sentence of its own for every damaged file. Whoever reads the reason needs one word. */
async function sizeOf({ data }: Bytes): Promise<ImageSize> {
  if (data.length === 0) throw codedError('invalid_image_input');
  const size = await openPicture(data)
    .then((picture) => picture.metadata())
    .catch(() => null);
  if (!hasSize(size)) throw codedError('invalid_image_buffer');
  return { width: size.width, height: size.height };
}

function hasSize(value: unknown): value is ImageSize {
  const { width, height } = recordOf(value);
  return Number(width) > 0 && Number(height) > 0;
}

/** The provider may get the canvas smaller than it is. */
async function placeForProvider(
  { data }: Bytes,
  { cropRect, canvasSize, providerSize }: { cropRect: ImageRect; canvasSize: ImageSize; providerSize: ImageSize },
  padMode: 'edge-repeat' | 'transparent',
): Promise<Uint8Array> {
  const placed = await placePicture(data, cropRect, canvasSize, padMode);
  return resizedTo({ data: placed, mime: OUTPUT_MIME }, providerSize);
}

async function resizedTo(picture: Bytes, size: ImageSize): Promise<Uint8Array> {
  const { width, height } = await sizeOf(picture);
  return width === size.width && height === size.height ? picture.data : resizePicture(picture.data, size);
}

/** A picture that can't be worked on goes on as it is, or ends the request: the flow decides. */
async function attempt(reason: string, work: () => Result): Result {
  try {
    return await work();
  } catch (error) {
    return { skippedReason: messageOf(error) || reason };
  }
}

function refusalOf(plan: { skippedReason: string } | null, unavailable: string) {
  return { skippedReason: plan?.skippedReason ?? unavailable, plan };
}

function planOptionsOf(target: PaddingTarget) {
  const { allowUpscale, targetLongEdge, preserveSourceResolution, maxCropLossRatio, maxPadAreaRatio } = target;
  return { allowUpscale, targetLongEdge, preserveSourceResolution, maxCropLossRatio, maxPadAreaRatio };
}

function describePlan(kind: string, plan: { sourceAspectRatio: number; providerSize: ImageSize }): LooseRecord {
  const sourceAspectRatio = roundToMillionths(plan.sourceAspectRatio);
  return { kind, ...plan, sourceAspectRatio, resizedSize: plan.providerSize, outputMime: OUTPUT_MIME };
}
