/** Calculates a canvas with a transparent border around an image, so that the image model doesn't crop it. */
import type { ExactAspectRequest, NearestAspectRequest, PaddingTarget } from './detailEditProviderInputPolicy.ts';
import {
  type AspectRatio,
  DEFAULT_STANDARD_ASPECT_BUCKET_SIZE,
  type ImageRect,
  type ImageSize,
  roundToMillionths,
} from './standardAspectGeometry.ts';

export interface SafePaddingPlan {
  originalSize: ImageSize;
  resizedSize: ImageSize;
  canvasSize: ImageSize;
  /** The position of the image on the canvas. */
  cropRect: ImageRect;
  /** Null if the canvas was only rounded up to multiples of the bucket size. */
  exactAspectRatioPadding: ExactAspectPadding | null;
}

export interface ExactAspectPadding extends AspectRatio {
  sourceAspectRatio: number;
  delta: number;
  /**
   * Null if the ratio was chosen from candidates, because that choice is limited by the added area
   * and not by a tolerance.
   */
  tolerance: number | null;
  bucketSize: number;
  mode: string;
  padAreaRatio?: number;
  maxPadAreaRatio?: number;
}

interface ExactCanvas {
  canvasSize: ImageSize;
  exactAspectRatioPadding: ExactAspectPadding;
}

/**
 * Scales the image, chooses a canvas that contains it and centers it there. With a bucket size of
 * 64 and no other request, 1000 × 700 keeps its size and gets a 1024 × 704 canvas with the image
 * at x 12, y 2.
 */
export function planSafePadding(
  originalSize: ImageSize,
  { targetLongEdge, allowUpscale, exactAspectRatioPadding: request }: Partial<PaddingTarget>,
): SafePaddingPlan {
  const longEdge = Math.max(originalSize.width, originalSize.height);
  // A missing or zero target means the image's own long edge, which makes the factor 1.
  const wanted = (targetLongEdge || longEdge) / longEdge;
  // Without `allowUpscale`, a target can only shrink the image.
  const scale = allowUpscale ? wanted : Math.min(1, wanted);
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  const resizedSize = { width: scaled(originalSize.width), height: scaled(originalSize.height) };
  const exact = request ? canvasFor(resizedSize, request) : null;
  // Also the fallback if a ratio was requested but is outside the tolerance or would add too much
  // border.
  const canvasSize = exact?.canvasSize ?? bucketCanvas(resizedSize);
  // Rounded down to whole pixels, so the extra pixel of an odd remainder goes to the right or
  // bottom.
  const cropRect = {
    x: Math.floor((canvasSize.width - resizedSize.width) / 2),
    y: Math.floor((canvasSize.height - resizedSize.height) / 2),
    ...resizedSize,
  };
  const exactAspectRatioPadding = exact?.exactAspectRatioPadding ?? null;
  return { originalSize, resizedSize, canvasSize, cropRect, exactAspectRatioPadding };
}

function canvasFor(size: ImageSize, request: ExactAspectRequest | NearestAspectRequest): ExactCanvas | null {
  // Only a request for the nearest ratio has `candidates`, which is how the two types are told
  // apart.
  return 'candidates' in request ? nearestCanvas(size, request) : exactCanvas(size, request);
}

function bucketCanvas({ width, height }: ImageSize): ImageSize {
  const bucket = DEFAULT_STANDARD_ASPECT_BUCKET_SIZE;
  return { width: Math.ceil(width / bucket) * bucket, height: Math.ceil(height / bucket) * bucket };
}

function exactCanvas(
  size: ImageSize,
  { label, width, height, ratio, tolerance, mode }: ExactAspectRequest,
  bucketSize = DEFAULT_STANDARD_ASPECT_BUCKET_SIZE,
): ExactCanvas | null {
  const sourceRatio = size.width / size.height;
  const delta = Math.abs(sourceRatio - ratio);
  // The difference is absolute, not relative to the ratio.
  if (delta > tolerance) return null;
  // The smallest canvas with this ratio and both sides in whole buckets. For 4:3 and 64 it is 256
  // × 192. An image of 1000 × 760 needs four of them in each direction, so its canvas is 1024 ×
  // 768.
  const unit = { width: width * bucketSize, height: height * bucketSize };
  // The larger factor is used for both sides, so the image fits completely and the ratio stays
  // exact.
  const scale = Math.max(1, Math.ceil(size.width / unit.width), Math.ceil(size.height / unit.height));
  return {
    canvasSize: { width: unit.width * scale, height: unit.height * scale },
    exactAspectRatioPadding: {
      label,
      width,
      height,
      ratio,
      tolerance,
      bucketSize,
      mode,
      sourceAspectRatio: roundToMillionths(sourceRatio),
      delta: roundToMillionths(delta),
    },
  };
}

function nearestCanvas(
  size: ImageSize,
  { candidates, maxPadAreaRatio, bucketSize, mode }: NearestAspectRequest,
): ExactCanvas | null {
  const areaOf = ({ width, height }: ImageSize) => width * height;
  // The infinite tolerance keeps every candidate in the comparison, and the smallest canvas wins.
  // The sort is stable, so the earlier candidate wins a tie.
  const [smallest] = candidates
    .flatMap((ratio) => exactCanvas(size, { ...ratio, mode, tolerance: Number.POSITIVE_INFINITY }, bucketSize) ?? [])
    .sort((one, other) => areaOf(one.canvasSize) - areaOf(other.canvasSize));
  if (!smallest) return null;
  // The added area relative to the image, not to the canvas: from 1000 × 760 to 1024 × 768 it is
  // about 0.0348. The limit is checked before rounding.
  const growth = areaOf(smallest.canvasSize) / areaOf(size) - 1;
  if (growth > maxPadAreaRatio) return null;
  const padAreaRatio = roundToMillionths(growth);
  // The tolerance is replaced because infinity was only a means of comparing the candidates.
  const padding = { ...smallest.exactAspectRatioPadding, tolerance: null, padAreaRatio, maxPadAreaRatio };
  return { canvasSize: smallest.canvasSize, exactAspectRatioPadding: padding };
}
