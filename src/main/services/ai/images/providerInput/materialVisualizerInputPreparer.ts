/**
 * Checks the images of a material visualizer request against the region that the window chose, and places them on the
 * square canvas that the provider accepts. The server removes the padding with the metadata that is sent along.
 */

import type { ImageRect, ImageSize } from '../../../../../shared/ai/standardAspectGeometry.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
import { imageWork, loadImageLibrary } from '../../../file/assets/images/imageLibrary.ts';
import type { ImageEditContext, ReferenceImage } from '../imageEditContext.ts';
import { openPicture, type Picture, placePicture, pngOf, resizePicture } from '../pictures.ts';

/** The preview comes first, because the others are drawn over it. */
export const ROI_LABELS: readonly string[] = [
  'material_visualizer_preview_roi',
  'material_visualizer_mask_roi',
  'original_roi',
];
/**
 * Marks a mask that the window supplied as well as one that is derived here.
 */
const COMPOSITE_MASK_LABEL = 'material_visualizer_composite_mask_source_rect';
/**
 * The order is part of the format: labels are compared by index, and later steps pick the photo
 * and the swatch by position.
 */
const V2_LABELS = ['original_photo_crop', 'material_swatch', 'rough_location_hint', 'pattern_scale_reference'];
const SWATCH_LABEL = 'material_swatch';

/**
 * Limits the canvas and the pictures of the newer format. Its square, 14,745,600 pixels, is also
 * the default limit for decoding.
 */
const MAX_SIDE = 3840;
const DEFAULT_CANVAS_SIDE = 1024;
const MAX_ARRIVING_BYTES = 64 * 1024 * 1024;
const MAX_PREPARED_BYTES = 7_000_000;
/**
 * This is stricter than the limit per image: four images of 7,000,000 bytes would each pass, but
 * their 28,000,000 bytes exceed 16,777,216.
 */
const MAX_PREPARED_BYTES_TOGETHER = 16 * 1024 * 1024;
const MAX_SWATCH_SIDE = 1024;
/**
 * Swatches may have far more pixels than the other images because they are scaled down instead of
 * being refused.
 */
const MAX_SWATCH_PIXELS = 100_000_000;
const MIME_TYPES: Readonly<Record<string, string>> = { jpeg: 'image/jpeg', png: 'image/png', webp: 'image/webp' };

const MESSAGE = 'Rodora & Doriva의 입력 이미지 크기를 맞추지 못했습니다. 다시 생성해 주세요.';
const SWATCH_MESSAGE = '선택한 재질 이미지를 사용할 수 없습니다. 다른 재질 이미지를 선택해 주세요.';

/**
 * The three named fields are the ones that padImage reads. The rest is metadata that travels with
 * the request.
 */
interface RoiPadding extends LooseRecord {
  originalSize: ImageSize;
  canvasSize: ImageSize;
  cropRect: ImageRect;
}

/**
 * Two version numbers matter here. The one in clientRoi must be 1 or 2, while the one in
 * materialVisualizer selects the format. The padding is computed once and shared by all padded
 * images, so that they stay aligned.
 */
export async function prepareMaterialVisualizerInputs(context: ImageEditContext): Promise<ImageEditContext> {
  const clientRoi = clientRoiOf(context);
  if (![1, 2].includes(Number(clientRoi.version))) throw refusal('material_visualizer_client_roi_required');
  const isV2 = isVisualizerV2(context);
  const images = isV2 ? await prepareMaterialVisualizerV2References(context) : context.references;
  if (!isV2) assertRegionsOnce(images);
  const padding = buildPadding(recordOf(clientRoi.providerSize), clientRoi.providerMaxSide);
  // The mask is made before the loop, from the region without padding, because it must match the
  // rectangle in the photo and not the square canvas.
  const compositeMask = isV2 ? null : await compositeMaskOf(images, clientRoi);

  const references: ReferenceImage[] = [];
  for (const image of images) {
    const label = String(image.label);
    const isPadded = isV2 ? label !== SWATCH_LABEL : ROI_LABELS.includes(label);
    // A supplied composite mask is left out here and appended after the loop, so it comes last
    // whether it was supplied or derived.
    if (label !== COMPOSITE_MASK_LABEL) references.push(isPadded ? await padImage(image, padding) : image);
  }
  if (compositeMask) references.push(compositeMask);
  // Padding encodes the images again, so the sizes checked before no longer hold.
  if (isV2) assertV2ReferenceBytes(references);
  return withClientRoi({ ...context, references }, { providerInputPadding: padding });
}

/** Validates and returns the four images of the newer format. */
export async function prepareMaterialVisualizerV2References(context: ImageEditContext): Promise<ReferenceImage[]> {
  const { references, source } = context;
  const isWhole = references.length === V2_LABELS.length;
  // Length and position are both compared, so a missing, repeated or swapped image is refused.
  if (!isWhole || references.some(({ label }, index) => label !== V2_LABELS[index])) {
    throw refusal('material_visualizer_v2_images_invalid');
  }
  const { outputSize, providerSize } = clientRoiOf(context);
  // The source is measured against the output size, the photo and its guides against the provider
  // size. The swatch has no prescribed size.
  await checkPicture(source, outputSize);
  const checked: ReferenceImage[] = [];
  for (const image of references) {
    const isSwatch = image.label === SWATCH_LABEL;
    const picture = isSwatch ? await normalizeSwatch(image.data) : await checkPicture(image.data, providerSize);
    // The role is overwritten whatever the caller sent, so all four images leave as plain
    // references.
    checked.push({ ...(await withPicture(image, picture)), role: 'reference' });
  }
  assertV2ReferenceBytes(checked);
  return checked;
}

/**
 * Missing data counts as zero bytes and is refused like an empty file. The error code matters: the
 * GPT preparation catches exactly this one to try a smaller size.
 */
export function assertV2ReferenceBytes(images: readonly ReferenceImage[]): void {
  const lengths = images.map(({ data }) => data?.length ?? 0);
  const isEachSound = lengths.every((length) => length > 0 && length <= MAX_PREPARED_BYTES);
  const together = lengths.reduce((sum, length) => sum + length, 0);
  if (!isEachSound || together > MAX_PREPARED_BYTES_TOGETHER) throw refusal('material_visualizer_v2_bytes_invalid');
}

/**
 * Only the number 2 counts; the string "2" selects the older format.
 */
export function isVisualizerV2({ requestPolicy }: ImageEditContext): boolean {
  return recordOf(requestPolicy.materialVisualizer).version === 2;
}

/**
 * Copies each level that it changes, so the caller's context stays as it was. New facts replace
 * fields of the same name, and all others are kept.
 */
export function withClientRoi(context: ImageEditContext, facts: LooseRecord): ImageEditContext {
  const visualizer = recordOf(context.requestPolicy.materialVisualizer);
  const materialVisualizer = { ...visualizer, clientRoi: { ...recordOf(visualizer.clientRoi), ...facts } };
  return { ...context, requestPolicy: { ...context.requestPolicy, materialVisualizer } };
}

/** Images are only ever scaled down. */
export function buildPadding({ width, height }: LooseRecord, maxSide: unknown): RoiPadding {
  // A missing side or zero selects the default. A negative or fractional number is kept and then
  // refused below.
  const side = typeof maxSide === 'number' && maxSide ? maxSide : DEFAULT_CANVAS_SIDE;
  if (!isWhole(width) || !isWhole(height) || !isWhole(side) || side > MAX_SIDE) {
    throw refusal('material_visualizer_client_roi_metadata_invalid');
  }
  // 2000 × 1000 on a side of 1024 gives 0.512 and so 1024 × 512. The lower bound of one pixel
  // matters for thin strips: 3000 × 1 would otherwise round to a height of zero.
  const scale = Math.min(1, side / Math.max(width, height));
  const resizedSize = {
    height: Math.max(1, Math.round(height * scale)),
    width: Math.max(1, Math.round(width * scale)),
  };
  // If the free space is odd, the extra pixel goes to the right or the bottom: a width of 101 on
  // 128 leaves 27, with 13 on the left and 14 on the right.
  return {
    kind: 'material-visualizer-client-roi-padding-v1',
    bucketSize: 64,
    originalSize: { width, height },
    resizedSize,
    canvasSize: { height: side, width: side },
    cropRect: {
      ...resizedSize,
      x: Math.floor((side - resizedSize.width) / 2),
      y: Math.floor((side - resizedSize.height) / 2),
    },
  };
}

async function padImage(image: ReferenceImage, padding: RoiPadding): Promise<ReferenceImage> {
  // The rectangle was computed for exactly this size. An image of another size would no longer
  // line up with the others.
  const data = await requireExactSize(image.data, padding.originalSize);
  const placed = await placePicture(data, padding.cropRect, padding.canvasSize, 'transparent');
  return withPicture(image, { data: placed, mime: 'image/png' });
}

/**
 * Zero and two are both refused, and other labels are ignored. compositeMaskOf relies on this when
 * it looks up the mask region without checking that it exists.
 */
function assertRegionsOnce(images: readonly ReferenceImage[]): void {
  const isOnce = ROI_LABELS.every((label) => images.filter((image) => image.label === label).length === 1);
  if (!isOnce) throw refusal('material_visualizer_client_roi_assets_missing');
}

/** Returns the mask without padding. The server uses it to place the result back into the photograph. */
async function compositeMaskOf(images: readonly ReferenceImage[], clientRoi: LooseRecord): Promise<ReferenceImage> {
  // Chooses the space in which the result is put together: the output for version 2 or an explicit
  // setting, otherwise the source photo.
  const isInOutput = Number(clientRoi.version) >= 2 || clientRoi.compositionSpace === 'output';
  const { width, height } = recordOf(isInOutput ? clientRoi.outputRect : clientRoi.sourceRect);
  if (!isWhole(width) || !isWhole(height)) throw refusal('material_visualizer_client_roi_metadata_invalid');
  const rect = { width, height };
  const [given, ...others] = images.filter(({ label }) => label === COMPOSITE_MASK_LABEL);
  if (others.length > 0) throw refusal('material_visualizer_client_roi_assets_invalid');
  // A supplied mask is only measured and then returned unchanged, with its own role.
  if (given) {
    await requireExactSize(given.data, rect);
    return given;
  }
  const region = images.find(({ label }) => label === ROI_LABELS[1]) as ReferenceImage;
  const size = await (await openPicture(region.data ?? new Uint8Array())).metadata();
  // The window omits the mask if the two sizes differ only by rounding.
  if (Math.abs(size.width - width) > 1 || Math.abs(size.height - height) > 1) {
    throw refusal('material_visualizer_client_roi_composite_mask_required');
  }
  // A region of 100 × 80 for a rectangle of 101 × 80 is resized by that one pixel. The result is
  // measured again before it is used.
  const isExact = size.width === width && size.height === height;
  const data = isExact ? (region.data as Uint8Array) : await resizePicture(region.data as Uint8Array, rect);
  const mask = await withPicture(region, { data: await requireExactSize(data, rect), mime: 'image/png' });
  return { ...mask, label: COMPOSITE_MASK_LABEL, role: 'material-composite-mask' };
}

async function requireExactSize(data: Uint8Array | null, { width, height }: ImageSize): Promise<Uint8Array> {
  const picture = data && (await (await openPicture(data)).metadata());
  const isExact = picture?.width === width && picture.height === height;
  // Width and height are those stored in the file, so a rotated image could have the right numbers
  // and still be displayed differently. It is refused for that reason.
  if (!data || !isExact || (picture.orientation ?? 1) !== 1 || (picture.pages ?? 1) !== 1) {
    throw refusal('material_visualizer_client_roi_input_size_mismatch');
  }
  return data;
}

/**
 * Returns the same bytes without encoding them. The cheap checks on length and header come first,
 * and the full decoding comes last.
 */
async function checkPicture(data: Uint8Array | null, expectedSize: unknown): Promise<Picture> {
  if (!data?.length || data.length > MAX_ARRIVING_BYTES) throw refusal('material_visualizer_v2_bytes_invalid');
  const picture = await openStrictly(data);
  const { format, orientation = 1, pages = 1, width, height } = await picture.metadata();
  if (format !== 'png' || orientation !== 1 || pages !== 1) throw refusal('material_visualizer_v2_mime_invalid');
  const expected = recordOf(expectedSize);
  // If the expected size is missing, its sides are undefined and equal no number, so the picture
  // is refused.
  if (width !== expected.width || height !== expected.height || Math.max(width, height) > MAX_SIDE) {
    throw refusal('material_visualizer_v2_size_invalid');
  }
  await decodeWhole(picture);
  return { data, mime: 'image/png' };
}

/** Changes only the copy for the provider, not the user's own image. */
async function normalizeSwatch(data: Uint8Array | null): Promise<Picture> {
  // Whatever fails inside, the user is asked to choose another material. The actual reason is kept
  // as the cause.
  try {
    if (!data?.length || data.length > MAX_ARRIVING_BYTES) throw new Error('swatch_bytes_invalid');
    const picture = await openStrictly(data, MAX_SWATCH_PIXELS);
    const { format, orientation = 1, pages = 1, width, height } = await picture.metadata();
    const mime = MIME_TYPES[format];
    const isLight = data.length <= MAX_PREPARED_BYTES && Math.max(width, height) <= MAX_SWATCH_SIDE;
    if (mime && orientation === 1 && pages === 1 && isLight) {
      // These bytes are passed on as they are, so nothing else would decode them and notice
      // damage. The path below decodes the image anyway while encoding it.
      await decodeWhole(picture);
      return { data, mime };
    }
    // 4000 × 2000 becomes 1024 × 512. A small swatch that is only rotated or too heavy keeps its
    // size and is just encoded again.
    const box = { width: MAX_SWATCH_SIDE, height: MAX_SWATCH_SIDE, fit: 'inside', withoutEnlargement: true } as const;
    return { data: await pngOf(picture.autoOrient().resize(box)), mime: 'image/png' };
  } catch (cause) {
    throw codedError('material_visualizer_swatch_invalid', { message: SWATCH_MESSAGE, cause });
  }
}

/**
 * Warnings of the decoder count as errors here. The limit applies to the product of the sides, so
 * a long narrow picture can pass it, and checkPicture tests the longer side separately.
 */
async function openStrictly(data: Uint8Array, limitInputPixels = MAX_SIDE * MAX_SIDE) {
  const sharp = await loadImageLibrary();
  return sharp(data, { limitInputPixels, failOn: 'warning' });
}

/** A damaged file is detected only when all of it is decoded. */
async function decodeWhole(picture: Awaited<ReturnType<typeof openStrictly>>): Promise<void> {
  await imageWork.run(() => picture.stats());
}

async function withPicture(image: ReferenceImage, { data, mime }: Picture): Promise<ReferenceImage> {
  const { width, height } = await (await openPicture(data)).metadata();
  // The ids are cleared even if the bytes are unchanged, so that the checked data is not mixed up
  // with a stored asset.
  const ids = { canonicalReferenceAssetId: null, normalizedReferenceAssetId: null };
  return { ...image, data, mime, width, height, bytes: data.length, ...ids };
}

function clientRoiOf({ requestPolicy }: ImageEditContext): LooseRecord {
  return recordOf(recordOf(requestPolicy.materialVisualizer).clientRoi);
}

/**
 * The values come from loosely typed records. This turns away strings, fractions, zero and NaN
 * before they reach the arithmetic.
 */
function isWhole(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

function refusal(code: string): Error {
  return codedError(code, { message: MESSAGE });
}
