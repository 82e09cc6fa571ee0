/**
 * Converts the points of the geometry model to meters in front of the camera. The model only returns them up to an
 * unknown shift in depth. The shift is calculated from the rule that every point must lie on the ray of its pixel.
 */
import type { Size } from '../../../../shared/board/model.ts';
import { MASK_THRESHOLD } from './moge2Outputs.ts';

/** In pixels. */
export interface Intrinsics {
  fx: number;
  fy: number;
  cx: number;
  cy: number;
}

export interface MetricPointMap {
  /** Three values for each pixel. */
  metricPoints: Float64Array;
  validMask: Uint8Array<ArrayBuffer>;
  validCount: number;
}

interface Sample {
  x: number;
  y: number;
  z: number;
  /** The distance from the center of the picture, in pixels. */
  u: number;
  v: number;
}

const SEARCH = { sampleSide: 64, coarseSteps: 128, goldenSteps: 60 };
const GOLDEN_RATIO = (Math.sqrt(5) - 1) / 2;

/** Returns the focal length in pixels, and the shift that must be added to every depth. */
export function recoverFocalShift(
  points: ArrayLike<number>,
  mask: ArrayLike<number>,
  size: Size,
): { focal: number; shift: number } {
  const samples = takeSamples(points, mask, size);
  if (samples.length < 3) {
    throw new Error(`recoverFocalShift needs at least 3 masked samples; got ${samples.length}`);
  }
  const depths = samples.map(({ z }) => z).toSorted((one, other) => one - other);
  const median = depths[Math.floor(depths.length / 2)] ?? 0;
  const low = -(depths[0] ?? 0) + 0.001;
  const high = Math.max(4 * median, low + 2);
  // Small steps are needed where the nearest point almost touches the camera, because the error changes fastest there.
  const shifts = Array.from(
    { length: SEARCH.coarseSteps },
    (_, step) => low + (high - low) * (step / (SEARCH.coarseSteps - 1)) ** 2,
  );
  const errors = shifts.map((shift) => fitFocal(samples, shift).error);
  const best = errors.indexOf(Math.min(...errors));
  let left = shifts[Math.max(0, best - 1)] ?? low;
  let right = shifts[Math.min(shifts.length - 1, best + 1)] ?? high;
  for (let step = 0; step < SEARCH.goldenSteps; step += 1) {
    const width = (right - left) * GOLDEN_RATIO;
    if (fitFocal(samples, right - width).error < fitFocal(samples, left + width).error) right = left + width;
    else left = right - width;
  }
  const shift = (left + right) / 2;
  return { focal: fitFocal(samples, shift).focal, shift };
}

function takeSamples(points: ArrayLike<number>, mask: ArrayLike<number>, { width, height }: Size): Sample[] {
  const step = Math.max(1, Math.floor(Math.max(width, height) / SEARCH.sampleSide));
  const samples: Sample[] = [];
  for (let row = 0; row < height; row += step) {
    for (let column = 0; column < width; column += step) {
      const pixel = row * width + column;
      const [x, y, z] = [points[pixel * 3], points[pixel * 3 + 1], points[pixel * 3 + 2]].map(Number);
      if (!((mask[pixel] ?? 0) >= MASK_THRESHOLD) || x === undefined || y === undefined || z === undefined) continue;
      if (![x, y, z].every(Number.isFinite)) continue;
      samples.push({ x, y, z, u: column + 0.5 - width / 2, v: row + 0.5 - height / 2 });
    }
  }
  return samples;
}

/**
 * For a given shift, the best focal length can be calculated directly. The error is the remaining distance between the
 * points and their rays.
 */
function fitFocal(samples: readonly Sample[], shift: number): { focal: number; error: number } {
  let [product, square] = [0, 0];
  for (const { x, y, z, u, v } of samples) {
    const [a, b] = [x / (z + shift), y / (z + shift)];
    product += a * u + b * v;
    square += a * a + b * b;
  }
  const focal = square ? product / square : 0;
  let error = 0;
  for (const { x, y, z, u, v } of samples) {
    error += (focal * (x / (z + shift)) - u) ** 2 + (focal * (y / (z + shift)) - v) ** 2;
  }
  return { focal, error };
}

/** Only uses the depth of the model. x and y are calculated from the position of the pixel. */
export function buildMetricPoints(
  points: ArrayLike<number>,
  mask: ArrayLike<number>,
  { width, height }: Size,
  { intrinsics, shift, scale }: { intrinsics: Intrinsics; shift: number; scale: number },
): MetricPointMap {
  const { fx, fy, cx, cy } = intrinsics;
  const metricPoints = new Float64Array(width * height * 3);
  const validMask = new Uint8Array(width * height);
  let validCount = 0;
  for (let pixel = 0; pixel < validMask.length; pixel += 1) {
    if (!((mask[pixel] ?? 0) >= MASK_THRESHOLD)) continue;
    const depth = ((points[pixel * 3 + 2] ?? Number.NaN) + shift) * scale;
    if (!Number.isFinite(depth) || depth <= 0) continue;
    metricPoints[pixel * 3] = (((pixel % width) + 0.5 - cx) / fx) * depth;
    metricPoints[pixel * 3 + 1] = ((Math.floor(pixel / width) + 0.5 - cy) / fy) * depth;
    metricPoints[pixel * 3 + 2] = depth;
    validMask[pixel] = 1;
    validCount += 1;
  }
  return { metricPoints, validMask, validCount };
}
