/**
 * Pads images for GPT Image 2.5 to the exact aspect ratio of the request by repeating their edges, because it is
 * unknown how the provider treats transparency. The server crops the padding from the result.
 */
import {
  BALANCED_PADDING_TARGET,
  isBalancedDetailEditRequestPolicy,
  isDetailEditRequestPolicy,
  isGeminiRequestPolicy,
  isImgEditRequestPolicy,
  shouldPadWithSource,
} from '../../../../../shared/ai/detailEditProviderInputPolicy.ts';
import type { ProviderInputBundle } from '../../../../../shared/ai/providerImagePreparation.ts';
import {
  type ImageRect,
  type ImageSize,
  roundToMillionths,
  STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND,
} from '../../../../../shared/ai/standardAspectGeometry.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
import type { ImageEditContext } from '../imageEditContext.ts';
import { applyExifOrientation, orientedSizeOf, placePicture } from '../pictures.ts';
import { pictureBytes } from '../serverReadableAssets.ts';
import { applySafePadding } from './desktopImageEngine.ts';
import { isSameAspect, requireGptImageSize } from './gptImageSizes.ts';

/**
 * `cropRect` is where the upright original lies on the canvas. The guides are placed with it, and
 * it marks what remains once the padding is cut off.
 */
interface EdgePadding extends LooseRecord {
  originalSize: ImageSize;
  canvasSize: ImageSize;
  cropRect: ImageRect;
}

const STRATEGY = 'gpt-image-2.5-grid-edge-pad-v1';
/**
 * At most 3 % of the finished canvas may be padding.
 */
const MAX_PAD_AREA_RATIO = 0.03;
const MESSAGE = '생성용 원본에 여백을 붙이지 못했습니다. 이미지를 다시 선택해 주세요.';
const BUNDLE_HEAD = { kind: 'standard-aspect-edge-pad-resize', preparedIn: 'main', strategy: STRATEGY };

/** Pads the images and returns the metadata with which windows adjust the coordinates in the prompt. */
export async function padGptImage25DetailEditBundle(
  bundle: ProviderInputBundle<Uint8Array>,
  requestPolicy: LooseRecord,
): Promise<ProviderInputBundle<Uint8Array>> {
  const provider = String(requestPolicy.requestedProvider ?? '').toLowerCase();
  // The provider is compared first, so the images for other providers are not measured. Without
  // padding, the same bundle object is returned.
  if (provider !== 'fal-gpt-image-2.5' || !(await needsPadding(bundle.sourceData, requestPolicy))) return bundle;
  // The source goes first because its metadata decides where each guide is placed.
  const { data: sourceData, metadata: source } = await padGptImage25Source(bundle.sourceData, requestPolicy);
  const extraImages: LooseRecord[] = [];
  const steps: LooseRecord[] = [];
  for (const image of bundle.extraImages) {
    // An image that isn't aligned with the source keeps its bytes and its place in the list, but
    // gets no step. An index in `steps` is therefore not an index in `extraImages`.
    if (!shouldPadWithSource(image)) {
      extraImages.push(image);
      continue;
    }
    extraImages.push({ ...image, data: await padGuide(image, source), mime: 'image/png' });
    steps.push({
      role: image.role,
      label: image.label ?? null,
      cropMetadata: { ...source, alignedToSource: true },
      transformMetadata: null,
      sourceAligned: true,
      sourceTransformAligned: false,
    });
  }
  const told = { source, extraImages: steps, transformSkipped: false, transformSkipReason: null };
  // Later spreads win, so the new values replace earlier padding metadata of the same name.
  const paddingMetadata = { ...bundle.paddingMetadata, ...BUNDLE_HEAD, ...told };
  return { sourceData, sourceMime: 'image/png', extraImages, paddingMetadata };
}

/** Pads the source of a preset here, because windows prepare the source only for the other edits. */
export async function padImg2StyleSource(context: ImageEditContext, isGpt: boolean): Promise<ImageEditContext> {
  const { source, requestPolicy, preparedSourceMime = 'image/png' } = context;
  if (!source) return context;
  // Here the caller decides whether this is a GPT request. The source is then padded without
  // asking `needsPadding`, and a shape too far from the request throws.
  if (isGpt) {
    const { data, metadata } = await padGptImage25Source(source, requestPolicy);
    return withPadding(context, data, { ...BUNDLE_HEAD, source: metadata });
  }
  if (!isGeminiRequestPolicy(requestPolicy)) return context;
  // The request contains the upright size, and not every model applies the EXIF orientation.
  const upright = await applyExifOrientation({ data: source, mime: preparedSourceMime });
  // From here on a Gemini source is upright even if it gets no padding.
  const turned = { ...context, source: upright.data, preparedSourceMime: upright.mime };
  if (!isBalancedDetailEditRequestPolicy(requestPolicy)) return turned;
  const padded = await applySafePadding(upright, BALANCED_PADDING_TARGET);
  // If the ratio is not a standard one, keep the source: the server would crop a wide result to the source.
  if (padded.skippedReason !== undefined || !padded.metadata.exactAspectRatioPadding) return turned;
  const { mode: kind, providerInputStrategy: strategy } = BALANCED_PADDING_TARGET;
  // The metadata sits under `source`, the same place as in a bundle, so `sourceDimensionsOf` can
  // find the size from before the padding.
  return withPadding(context, padded.data, { kind, preparedIn: 'main', strategy, source: padded.metadata });
}

/**
 * A picture of 1000 by 660 for a request of 1536 by 1024 (ratio 1.5) is too wide and gets a canvas
 * of 1000 by 667. The 7 new rows are split into 3 above and 4 below, about 1 % of the canvas.
 */
export function planGptImage25Padding(size: ImageSize, request: ImageSize): EdgePadding {
  const { width, height } = size;
  const ratio = request.width / request.height;
  // A picture that is too wide gets rows, any other gets columns. One side always keeps its
  // length, so the picture is never scaled or cropped.
  const isWide = width / height >= ratio;
  const canvasSize = isWide
    ? { width, height: Math.round(width / ratio) }
    : { width: Math.round(height * ratio), height };
  const padAreaRatio = 1 - (width * height) / (canvasSize.width * canvasSize.height);
  // For tiny images, a single row or column can exceed the limit.
  const isRounding = canvasSize.width - width + canvasSize.height - height <= 1;
  // A picture of 1000 by 900 for a square request would need 10 % padding and is refused. One of
  // 10 by 10 for a ratio of 1.1 needs a single column, about 9 %, and passes.
  if (padAreaRatio > MAX_PAD_AREA_RATIO && !isRounding) throw refusal('gpt_image_25_padding_too_large');
  // Rounding down puts the odd pixel on the right, and below for the height.
  const left = Math.floor((canvasSize.width - width) / 2);
  const top = Math.floor((canvasSize.height - height) / 2);
  // `resizedSize` and `providerSize` equal the canvas, because nothing is scaled after the
  // padding.
  return {
    kind: STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND,
    originalSize: size,
    sourceAspectRatio: roundToMillionths(width / height),
    canvasSize,
    cropRect: { x: left, y: top, width, height },
    resizedSize: canvasSize,
    providerSize: canvasSize,
    targetAspectRatio: { label: 'gpt-image-2.5-grid', ...request, ratio: roundToMillionths(ratio) },
    pad: { left, top, right: canvasSize.width - width - left, bottom: canvasSize.height - height - top },
    padAreaRatio: roundToMillionths(padAreaRatio),
    padMode: 'edge-repeat',
    allowUpscale: false,
    preserveSourceResolution: true,
    outputMime: 'image/png',
  };
}

/** Image edits are usually requested in the shape of their source, but a few shapes have no such size. */
async function needsPadding(source: Uint8Array, requestPolicy: LooseRecord): Promise<boolean> {
  // Detail edits are padded whatever their shape, so the source needn't be measured here. Image
  // edits are padded only when their shape differs from the request, and all others not at all.
  if (isDetailEditRequestPolicy(requestPolicy)) return true;
  if (!isImgEditRequestPolicy(requestPolicy)) return false;
  return !isSameAspect(await requireSizeOf(source), requireGptImageSize(requestPolicy, MESSAGE));
}

async function padGptImage25Source(source: Uint8Array, requestPolicy: LooseRecord) {
  const request = requireGptImageSize(requestPolicy, MESSAGE);
  // The plan uses the upright size, so the pixels must be turned before they are placed. Otherwise
  // a rotated photograph would not match its rectangle.
  const metadata = planGptImage25Padding(await requireSizeOf(source), request);
  const { data } = await applyExifOrientation({ data: source, mime: 'image/png' });
  return { data: await placePicture(data, metadata.cropRect, metadata.canvasSize, 'edge-repeat'), metadata };
}

async function padGuide(image: LooseRecord, source: EdgePadding): Promise<Uint8Array> {
  // Bytes are used directly; any other form of the image has to be read first.
  const given = image.data instanceof Uint8Array ? image.data : await pictureBytes(image.data);
  if (!given) throw refusal('gpt_image_25_padding_source_invalid');
  // Compared with the source before its padding, because the guide goes into the rectangle of that
  // picture. A smaller guide is accepted, but one of another shape would no longer line up.
  if (!isSameAspect(await requireSizeOf(given), source.originalSize)) {
    throw refusal('gpt_image_25_guide_aspect_mismatch');
  }
  const { data } = await applyExifOrientation({ data: given, mime: 'image/png' });
  return placePicture(data, source.cropRect, source.canvasSize, 'edge-repeat');
}

function withPadding(context: ImageEditContext, source: Uint8Array, padding: LooseRecord): ImageEditContext {
  // Only the source is padded on this path, so the list of guides is empty.
  const providerInputPadding = { ...padding, extraImages: [] };
  // Works on copies, so the context and the policy of the caller stay unchanged. Earlier padding
  // metadata is replaced as a whole.
  const requestPolicy = { ...recordOf(context.requestPolicy), providerInputPadding };
  return { ...context, source, preparedSourceMime: 'image/png', requestPolicy };
}

async function requireSizeOf(data: Uint8Array): Promise<ImageSize> {
  const size = await orientedSizeOf(data);
  // A source and a guide whose size can't be read fail with the same code.
  if (!size) throw refusal('gpt_image_25_padding_source_invalid');
  return { width: size.width, height: size.height };
}

/**
 * The user sees one message for every refusal here; only the code tells the causes apart.
 */
function refusal(code: string): Error {
  return codedError(code, { message: MESSAGE });
}
