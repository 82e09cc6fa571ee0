/**
 * Fits an image to the nearest standard aspect ratio before it is sent to an image model, by cropping a thin strip or
 * adding a border. This module only calculates; the image engines of the page and of the main process apply the result
 * in the same way.
 */

export interface ImageSize {
  width: number;
  height: number;
}

export interface ImageRect extends ImageSize {
  x: number;
  y: number;
}

/**
 * The label names the ratio, as in `16:9`, and the two sides are its smallest whole units. The
 * unit sides, not the rounded `ratio`, are multiplied to get sizes that match exactly.
 */
export interface AspectRatio {
  readonly label: string;
  readonly width: number;
  readonly height: number;
  readonly ratio: number;
}

export interface NearestAspectRatio extends AspectRatio {
  /** The difference from the wanted ratio, relative to this ratio. */
  readonly relativeDelta: number;
}

/** If two ratios are equally close, the first one is used. */
export const STANDARD_ASPECT_RATIOS: readonly AspectRatio[] = Object.freeze(
  (
    [
      [1, 1],
      [2, 3],
      [3, 2],
      [3, 4],
      [4, 3],
      [9, 16],
      [16, 9],
      [21, 9],
    ] as const
  ).map(([width, height]) => Object.freeze({ label: `${width}:${height}`, width, height, ratio: width / height })),
);

/**
 * Used when no bucket size is given or it is 0. Both sides of the provider size then become
 * multiples of 64.
 */
export const DEFAULT_STANDARD_ASPECT_BUCKET_SIZE = 64;
export const STANDARD_ASPECT_CROP_RESIZE_KIND = 'standard-aspect-crop-resize-v1';
export const STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND = 'standard-aspect-edge-pad-resize-v1';
export const STANDARD_ASPECT_CROP_RESIZE_SOFT_SKIP = 'standard_aspect_crop_resize_not_safe';
export const STANDARD_ASPECT_EDGE_PAD_RESIZE_SOFT_SKIP = 'standard_aspect_edge_pad_resize_not_safe';

/**
 * At most 1% of the source's pixels may be cut off. A loss of exactly the limit is still accepted.
 */
const DEFAULT_MAX_CROP_LOSS_RATIO = 0.01;
/**
 * The share is measured against the enlarged canvas, not against the source.
 */
const DEFAULT_MAX_PAD_AREA_RATIO = 0.08;

export interface ProviderSizeOptions {
  /**
   * Only a positive finite number counts. Anything else, including a numeric string, means that no
   * long edge was requested.
   */
  targetLongEdge?: unknown;
  allowUpscale?: boolean;
  /**
   * Has an effect only while no valid `targetLongEdge` is given, because a requested long edge
   * takes precedence.
   */
  preserveSourceResolution?: boolean;
  bucketSize?: number;
}

export interface StandardAspectOptions extends ProviderSizeOptions {
  standardAspectRatios?: readonly AspectRatio[];
}

/**
 * The part that both kinds of plan share. `skipped` can never be set here but is always true in a
 * refusal, so checking it is enough for TypeScript to tell the two apart.
 */
interface PlanBase {
  skipped?: never;
  originalSize: ImageSize;
  sourceAspectRatio: number;
  targetAspectRatio: NearestAspectRatio;
  providerSize: ImageSize;
  bucketSize: number;
  targetLongEdge: number | null;
  allowUpscale: boolean;
  preserveSourceResolution: boolean;
}

export interface StandardAspectCropResizePlan extends PlanBase {
  sourceCropRect: ImageRect;
  cropLossRatio: number;
  maxCropLossRatio: number;
}

export interface StandardAspectPadResizePlan extends PlanBase {
  canvasSize: ImageSize;
  /** The position of the source on the canvas. */
  cropRect: ImageRect;
  pad: { left: number; top: number; right: number; bottom: number };
  padAreaRatio: number;
  maxPadAreaRatio: number;
}

export interface StandardAspectCropRefusal {
  skipped: true;
  skippedReason: typeof STANDARD_ASPECT_CROP_RESIZE_SOFT_SKIP;
  sourceAspectRatio: number;
  nearest: NearestAspectRatio;
  sourceCropRect: ImageRect;
  cropLossRatio: number;
  maxCropLossRatio: number;
}

export interface StandardAspectPadRefusal {
  skipped: true;
  skippedReason: typeof STANDARD_ASPECT_EDGE_PAD_RESIZE_SOFT_SKIP;
  sourceAspectRatio: number;
  nearest: NearestAspectRatio;
  canvasSize: ImageSize;
  cropRect: ImageRect;
  padAreaRatio: number;
  maxPadAreaRatio: number;
}

/**
 * Picks the nearest ratio, cuts the largest centered rectangle of that ratio and refuses if too
 * much is lost. For example, 1000×667 is nearest to 3:2, and the crop is 999×666 at a loss of
 * 0.002498. The default provider size is then 960×640, because 5 is the largest whole number of
 * 192-pixel steps in 999.
 */
export function buildStandardAspectCropResizePlan(
  size: Partial<ImageSize> | null | undefined,
  options: StandardAspectOptions & { maxCropLossRatio?: number } = {},
): StandardAspectCropResizePlan | StandardAspectCropRefusal | null {
  // A missing or unusable side becomes 1, so a null size is treated as 1×1. The result is
  // therefore null only if the caller passes an empty list of ratios.
  const source = normalizeImageSize(size);
  const nearest = nearestStandardAspectRatio(source.width / source.height, options.standardAspectRatios);
  if (!nearest) return null;
  const sourceCropRect = centeredAspectCropRect(source, nearest);
  const loss = shareOutside(sourceCropRect, source);
  const maxCropLossRatio = limitOr(DEFAULT_MAX_CROP_LOSS_RATIO, options.maxCropLossRatio);
  // Compares the unrounded loss. A loss of 0.0100004 is refused at the default limit, although the
  // refusal reports it as 0.01.
  if (loss > maxCropLossRatio) {
    return {
      skipped: true,
      skippedReason: STANDARD_ASPECT_CROP_RESIZE_SOFT_SKIP,
      sourceAspectRatio: source.width / source.height,
      nearest,
      sourceCropRect,
      cropLossRatio: roundToMillionths(loss),
      maxCropLossRatio,
    };
  }
  return {
    ...describePlan(source, nearest, sourceCropRect, options),
    sourceCropRect,
    cropLossRatio: roundToMillionths(loss),
    maxCropLossRatio,
  };
}

/**
 * The counterpart of the crop plan, which keeps all source pixels and grows the canvas instead.
 * For example, 1000×700 is nearest to 3:2 and gets a canvas of 1050×700 with 25 pixels on the left
 * and right. The border share is 50 / 1050, about 0.047619, which is below the default limit of
 * 0.08.
 */
export function buildStandardAspectPadResizePlan(
  size: Partial<ImageSize> | null | undefined,
  options: StandardAspectOptions & { maxPadAreaRatio?: number } = {},
): StandardAspectPadResizePlan | StandardAspectPadRefusal | null {
  const source = normalizeImageSize(size);
  const nearest = nearestStandardAspectRatio(source.width / source.height, options.standardAspectRatios);
  if (!nearest) return null;
  const canvasSize = exactPadSizeForRatio(source, nearest);
  const cropRect = { ...centeredOffset(canvasSize, source), ...source };
  // The source is the inner size here and the canvas the outer one, the reverse of the crop plan.
  const border = shareOutside(source, canvasSize);
  const maxPadAreaRatio = limitOr(DEFAULT_MAX_PAD_AREA_RATIO, options.maxPadAreaRatio);
  if (border > maxPadAreaRatio) {
    return {
      skipped: true,
      skippedReason: STANDARD_ASPECT_EDGE_PAD_RESIZE_SOFT_SKIP,
      sourceAspectRatio: source.width / source.height,
      nearest,
      canvasSize,
      cropRect,
      padAreaRatio: roundToMillionths(border),
      maxPadAreaRatio,
    };
  }
  // The right and bottom borders take what remains after the offset, so the borders and the source
  // add up exactly to the canvas even if the difference is odd.
  return {
    ...describePlan(source, nearest, canvasSize, options),
    canvasSize,
    cropRect,
    pad: {
      left: cropRect.x,
      top: cropRect.y,
      right: canvasSize.width - cropRect.x - source.width,
      bottom: canvasSize.height - cropRect.y - source.height,
    },
    padAreaRatio: roundToMillionths(border),
    maxPadAreaRatio,
  };
}

/**
 * Returns the ratio with the smallest relative difference. The difference is divided by the candidate, so larger ratios
 * tolerate more.
 */
export function nearestStandardAspectRatio(
  aspectRatio: unknown,
  ratios: readonly AspectRatio[] = STANDARD_ASPECT_RATIOS,
): NearestAspectRatio | null {
  const wanted = Number(aspectRatio);
  if (!Number.isFinite(wanted) || wanted <= 0) return null;
  let nearest: NearestAspectRatio | null = null;
  for (const candidate of ratios) {
    // For a wanted ratio of 1.2, the difference is 0.2 for 1:1 but only 0.1 for 4:3, so 4:3 wins.
    const relativeDelta = Math.abs(wanted - candidate.ratio) / candidate.ratio;
    if (!nearest || relativeDelta < nearest.relativeDelta) nearest = { ...candidate, relativeDelta };
  }
  return nearest;
}

/**
 * Returns a size with exactly this ratio whose sides are multiples of the bucket size. It is as large as the long edge
 * allows, but at least one unit.
 */
export function standardAspectProviderSize(
  fitting: ProviderSizeOptions & { cropRect: ImageSize; ratio: ImageSize },
): ImageSize {
  const { allowUpscale = false, preserveSourceResolution = false } = fitting;
  const rect = normalizeImageSize(fitting.cropRect);
  const requestedLong = normalizeRequestedLongEdge(fitting.targetLongEdge);
  // Skips the rounding to buckets: a crop of 999×666 stays 999×666 instead of becoming 960×640.
  if (preserveSourceResolution && requestedLong === null) return rect;

  const unit = normalizeImageSize(fitting.ratio);
  const bucket = positiveWhole(fitting.bucketSize || DEFAULT_STANDARD_ASPECT_BUCKET_SIZE);
  const rectLong = Math.max(rect.width, rect.height);
  const wantedLong = requestedLong ?? rectLong;
  // Without `allowUpscale`, a larger request is cut back to the long edge of the fitted rectangle.
  const allowedLong = allowUpscale ? wantedLong : Math.min(rectLong, wantedLong);
  // Counts how many whole buckets of the ratio fit into the long edge. At 16:9, one step is 64 ×
  // 16 = 1024 pixels, so a long edge of 2100 gives 2 and a size of 2048×1152. A long edge of 1000
  // gives 0, which is raised to 1, so the result of 1024×576 can exceed the long edge.
  const scale = Math.max(1, Math.floor(allowedLong / (bucket * Math.max(unit.width, unit.height))));
  return { width: bucket * unit.width * scale, height: bucket * unit.height * scale };
}

export function normalizeImageSize(size: { width?: unknown; height?: unknown } | null | undefined): ImageSize {
  return { width: positiveWhole(size?.width), height: positiveWhole(size?.height) };
}

/**
 * Unlike the sides of an image, the value is neither converted nor rounded, so `'2048'` gives
 * null.
 */
export function normalizeRequestedLongEdge(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null;
}

/**
 * `fittedSize` is the crop rectangle for a crop plan and the canvas for a padding plan, so the
 * provider size is based on the image after fitting.
 */
function describePlan(
  source: ImageSize,
  nearest: NearestAspectRatio,
  fittedSize: ImageSize,
  options: ProviderSizeOptions,
): PlanBase {
  return {
    originalSize: source,
    sourceAspectRatio: source.width / source.height,
    targetAspectRatio: { ...nearest, relativeDelta: roundToMillionths(nearest.relativeDelta) },
    providerSize: standardAspectProviderSize({ ...options, cropRect: fittedSize, ratio: nearest }),
    bucketSize: options.bucketSize || DEFAULT_STANDARD_ASPECT_BUCKET_SIZE,
    targetLongEdge: normalizeRequestedLongEdge(options.targetLongEdge),
    allowUpscale: options.allowUpscale === true,
    preserveSourceResolution: options.preserveSourceResolution === true,
  };
}

/**
 * Returns the largest centered rectangle with exactly this ratio inside the source. For a tiny source, the rectangle
 * can be larger than the source.
 */
function centeredAspectCropRect(source: ImageSize, ratio: ImageSize): ImageRect {
  const unit = normalizeImageSize(ratio);
  // The tighter side decides. For 1920×1090 at 16:9, the sides allow 120 and 121 units, so 120 is
  // used and the crop is 1920×1080.
  const scale = Math.max(1, Math.min(Math.floor(source.width / unit.width), Math.floor(source.height / unit.height)));
  const crop = { width: unit.width * scale, height: unit.height * scale };
  return { ...centeredOffset(source, crop), ...crop };
}

/** Returns the smallest size with exactly this ratio that contains the source. */
function exactPadSizeForRatio(source: ImageSize, ratio: ImageSize): ImageSize {
  const unit = normalizeImageSize(ratio);
  // Rounds up and takes the larger count, so that neither side of the canvas is shorter than the
  // source.
  const scale = Math.max(1, Math.ceil(source.width / unit.width), Math.ceil(source.height / unit.height));
  return { width: unit.width * scale, height: unit.height * scale };
}

/** If the difference is odd, the extra pixel is at the right or bottom. */
function centeredOffset(outer: ImageSize, inner: ImageSize): { x: number; y: number } {
  return {
    x: Math.max(0, Math.floor((outer.width - inner.width) / 2)),
    y: Math.max(0, Math.floor((outer.height - inner.height) / 2)),
  };
}

function shareOutside(inner: ImageSize, outer: ImageSize): number {
  return Math.max(0, 1 - (inner.width * inner.height) / (outer.width * outer.height));
}

/**
 * A limit of 0 is valid and allows no loss or border at all. Negative limits count as 0, and
 * anything but a finite number gives the fallback.
 */
function limitOr(fallback: number, limit: unknown): number {
  return typeof limit === 'number' && Number.isFinite(limit) ? Math.max(0, limit) : fallback;
}

/**
 * Never returns less than 1, which keeps the divisions by a side free of zero. For example,
 * `'12.5'` gives 13, while null, 0 and NaN give 1.
 */
function positiveWhole(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.max(1, Math.round(number)) : 1;
}

export function roundToMillionths(value: number): number {
  return Number(value.toFixed(6));
}
