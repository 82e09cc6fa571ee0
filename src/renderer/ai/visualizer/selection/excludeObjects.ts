/** Removes furniture from a rough selection, including thin parts such as the legs of a chair. */
import type { Size } from '../../../../shared/board/model.ts';
import type { AlphaMask, SurfaceType } from '../../../../shared/vision/masks.ts';
import type { Pixels } from '../../retouch/pixels/filters.ts';
import { connectedAreas } from '../../vision/masks/connectedAreas.ts';
import { closeGaps } from '../../vision/masks/morphologyFilter.ts';
import { colorCell, colorModel } from './colorModel.ts';

/** The likelihood that a color belongs to the surface. Below this value, the pixel belongs to an object. */
const OBJECT_SHARE = 0.5;
/**
 * Between the two values, the surroundings decide. This detects a white leg on a dark floor, even if the floor has
 * white parts elsewhere.
 */
const UNSURE_SHARE = 0.85;
/** The minimum difference to the average color around a pixel, from 0 to 255. */
const CONTRAST = 36;
/** The size of a pixel's surroundings, as a share of the picture's longer side. */
const AROUND = 0.015;
const PASSES = 2;
/**
 * Reflections on a leg have the color of the floor. Gaps up to this size are closed, as a share of the picture's longer
 * side.
 */
const GAP = 0.001;

/** The mask must have the size of the picture. */
export function excludeObjects({ width, height, alpha }: AlphaMask, picture: Pixels, type: SurfaceType): AlphaMask {
  const weights = Int8Array.from(alpha, (value) => (value > 127 ? 1 : -1));
  const contrast = localContrast(picture, Math.ceil(AROUND * Math.max(width, height)));
  const isObject = new Uint8Array(alpha.length);
  for (let pass = 0; pass < PASSES; pass += 1) {
    // Objects from the previous round no longer count as colors of the surface.
    const shares = colorModel(
      picture,
      weights.map((weight, pixel) => (isObject[pixel] ? -1 : weight)),
    );
    for (let pixel = 0; pixel < alpha.length; pixel += 1) {
      const share = shares[colorCell(picture.data, pixel)] as number;
      const isOther = share < OBJECT_SHARE || (share < UNSURE_SHARE && (contrast[pixel] as number) > CONTRAST);
      isObject[pixel] = Number((weights[pixel] as number) > 0 && isOther);
    }
    keepObjects(isObject, weights, { width, height, isFloor: type === 'floor' || type === 'rug' });
  }
  const objects = closeGaps({ width, height, alpha: isObject }, Math.ceil(GAP * Math.max(width, height)));
  return { width, height, alpha: softened(alpha, objects, width) };
}

/** Returns how much each pixel differs from its surroundings, in the color channel with the largest difference. */
function localContrast({ data, width, height }: Pixels, radius: number): Uint8Array {
  const contrast = new Uint8Array(width * height);
  for (let channel = 0; channel < 3; channel += 1) {
    const sums = new Float64Array((width + 1) * (height + 1));
    for (let y = 0; y < height; y += 1) {
      let row = 0;
      for (let x = 0; x < width; x += 1) {
        row += data[(y * width + x) * 4 + channel] as number;
        sums[(y + 1) * (width + 1) + x + 1] = (sums[y * (width + 1) + x + 1] as number) + row;
      }
    }
    for (let y = 0; y < height; y += 1) {
      const top = Math.max(0, y - radius) * (width + 1);
      const bottom = Math.min(height, y + radius + 1) * (width + 1);
      const rows = (bottom - top) / (width + 1);
      for (let x = 0; x < width; x += 1) {
        const left = Math.max(0, x - radius);
        const right = Math.min(width, x + radius + 1);
        const sum =
          (sums[bottom + right] as number) -
          (sums[top + right] as number) -
          (sums[bottom + left] as number) +
          (sums[top + left] as number);
        const pixel = y * width + x;
        const difference = Math.abs((data[pixel * 4 + channel] as number) - sum / (rows * (right - left)));
        if (difference > (contrast[pixel] as number)) contrast[pixel] = difference;
      }
    }
  }
  return contrast;
}

/**
 * Keeps only objects that reach the edge of the selection, or its upper edge on a floor. Furniture always extends
 * beyond the surface behind it. All other areas are the pattern of the surface, or reflections.
 */
function keepObjects(
  isObject: Uint8Array,
  weights: Int8Array,
  { width, height, isFloor }: Size & { isFloor: boolean },
): void {
  const isAtEdge = (pixel: number) => {
    const x = pixel % width;
    const y = (pixel - x) / width;
    for (let row = Math.max(0, y - 1); row <= (isFloor ? y - 1 : Math.min(height - 1, y + 1)); row += 1) {
      for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column += 1) {
        if ((weights[row * width + column] as number) < 0) return true;
      }
    }
    return false;
  };
  for (const area of connectedAreas(isObject, { width, height })) {
    if (!area.some(isAtEdge)) for (const pixel of area) isObject[pixel] = 0;
  }
}

/** Pixels beside an object are half transparent, because they partly show the object. */
function softened(alpha: Uint8Array, isObject: Uint8Array, width: number): Uint8Array<ArrayBuffer> {
  const result = new Uint8Array(alpha);
  for (let pixel = 0; pixel < alpha.length; pixel += 1) {
    if (isObject[pixel]) {
      result[pixel] = 0;
      continue;
    }
    const beside =
      (isObject[pixel - 1] ?? 0) +
      (isObject[pixel + 1] ?? 0) +
      (isObject[pixel - width] ?? 0) +
      (isObject[pixel + width] ?? 0);
    if (beside > 0) result[pixel] = (alpha[pixel] as number) >> 1;
  }
  return result;
}
