/**
 * The output sizes of the material visualizer. The model draws the whole photo again in the chosen size, so a size
 * larger than the photo contains real detail and isn't just upscaled.
 */
import { firstPresent, isRecord, recordOf, textOf } from '../records/looseValues.ts';
import type { ImageSize } from './standardAspectGeometry.ts';

/**
 * The keys define the size type, but requests are matched against the options list below. A size
 * added only here would type-check and still be normalized to the fallback.
 */
export const MATERIAL_VISUALIZER_OUTPUT_LONG_EDGE = Object.freeze({ '1K': 1024, '2K': 2048, '4K': 3840 });

export type MaterialVisualizerOutputSize = keyof typeof MATERIAL_VISUALIZER_OUTPUT_LONG_EDGE;

export const MATERIAL_VISUALIZER_OUTPUT_SIZE_OPTIONS: readonly MaterialVisualizerOutputSize[] = Object.freeze([
  '1K',
  '2K',
  '4K',
]);

export interface MaterialVisualizerOutputPlan {
  availableSizes: MaterialVisualizerOutputSize[];
  effectiveSize: MaterialVisualizerOutputSize;
  outputSize: ImageSize | null;
  requestedSize: MaterialVisualizerOutputSize;
  requestedAllowed: boolean;
  sourceLongEdge: number | null;
  sourceSize: ImageSize | null;
  targetLongEdge: number;
}

/**
 * Normalizes the request first and then checks it against the sizes that the photo allows. A '4K'
 * request without usable dimensions gives `effectiveSize` '1K', `requestedAllowed` false,
 * `targetLongEdge` 1024 and a null `outputSize`. An unrecognized request is already '1K' before
 * the check, so it counts as allowed.
 */
export function resolveMaterialVisualizerOutputPlan(
  request: { requestedSize?: unknown; sourceSize?: unknown } = {},
): MaterialVisualizerOutputPlan {
  const sourceSize = normalizeMaterialVisualizerDimensions(request.sourceSize);
  const availableSizes = availableMaterialVisualizerOutputSizes(sourceSize);
  const requestedSize = normalizeMaterialVisualizerOutputSize(request.requestedSize);
  const effectiveSize = availableSizes.includes(requestedSize) ? requestedSize : '1K';
  const targetLongEdge = MATERIAL_VISUALIZER_OUTPUT_LONG_EDGE[effectiveSize];
  return {
    availableSizes,
    effectiveSize,
    outputSize: sourceSize && scaledTo(targetLongEdge, sourceSize),
    requestedSize,
    requestedAllowed: requestedSize === effectiveSize,
    sourceLongEdge: materialVisualizerSourceLongEdge(sourceSize),
    sourceSize,
    targetLongEdge,
  };
}

/** Without a photo, the aspect ratio is unknown, so only the smallest size is available. */
export function availableMaterialVisualizerOutputSizes(source?: unknown): MaterialVisualizerOutputSize[] {
  // The list is copied because the shared one is frozen and the return type promises an array that
  // callers may change.
  return normalizeMaterialVisualizerDimensions(source) ? [...MATERIAL_VISUALIZER_OUTPUT_SIZE_OPTIONS] : ['1K'];
}

export function normalizeMaterialVisualizerOutputSize(
  value: unknown,
  fallback: MaterialVisualizerOutputSize = '1K',
): MaterialVisualizerOutputSize {
  // Upper-casing lets '2k' match '2K'.
  const wanted = textOf(value).toUpperCase();
  return MATERIAL_VISUALIZER_OUTPUT_SIZE_OPTIONS.find((size) => size === wanted) ?? fallback;
}

export function longEdgeForMaterialVisualizerSize(value: unknown): number {
  return MATERIAL_VISUALIZER_OUTPUT_LONG_EDGE[normalizeMaterialVisualizerOutputSize(value)];
}

export function materialVisualizerSourceLongEdge(source: unknown): number | null {
  const size = normalizeMaterialVisualizerDimensions(source);
  return size && Math.max(size.width, size.height);
}

export function sourceDimensionsFromMaskResult(maskResult: unknown): ImageSize | null {
  const { naturalWidth, naturalHeight } = recordOf(recordOf(maskResult).preprocessMeta);
  return normalizeMaterialVisualizerDimensions({ naturalWidth, naturalHeight });
}

/**
 * Width and height are looked up separately, each under three names. Numeric strings are
 * converted, and one missing or non-numeric side makes the whole result null.
 */
export function normalizeMaterialVisualizerDimensions(source: unknown): ImageSize | null {
  if (!isRecord(source)) return null;
  const width = Number(firstPresent(source.width, source.sourceWidth, source.naturalWidth));
  const height = Number(firstPresent(source.height, source.sourceHeight, source.naturalHeight));
  // The check comes before the rounding: a side of 0.4 is accepted and becomes 1, whereas 0 is
  // rejected instead of being raised to 1.
  if (!Number.isFinite(width) || !Number.isFinite(height) || width <= 0 || height <= 0) return null;
  return { width: atLeastOne(width), height: atLeastOne(height) };
}

/**
 * Scales in both directions. 4000 × 3000 at a long edge of 2048 has the scale 0.512 and gives 2048
 * × 1536, while 800 × 600 at 1024 grows to 1024 × 768.
 */
function scaledTo(longEdge: number, { width, height }: ImageSize): ImageSize {
  const scale = longEdge / Math.max(width, height);
  return { width: atLeastOne(width * scale), height: atLeastOne(height * scale) };
}

/**
 * Keeps the short side of an extreme strip from vanishing: 10000 × 3 at 1024 would otherwise round
 * 0.31 down to 0.
 */
function atLeastOne(value: number): number {
  return Math.max(1, Math.round(value));
}
