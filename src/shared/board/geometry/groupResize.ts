import type { Size } from '../model.ts';

export interface ResizeItem {
  bounds: Size;
  /** In board units, which are pixels at a zoom of 100 %. */
  resizeLimits?: { minWidth?: number; minHeight?: number; maxWidth?: number; maxHeight?: number };
}

/** Returns how far a group can be resized without exceeding the limits of this node. */
export function resizeScaleLimits({ bounds, resizeLimits = {} }: ResizeItem, minScaleFloor: number, minSide: number) {
  const { width, height } = bounds;
  const { minWidth, minHeight, maxWidth, maxHeight } = resizeLimits;
  const smallest = (limit: number | undefined, size: number) => ratioOf(limit, size) ?? minScaleFloor;
  const largest = (limit: number | undefined, size: number) => ratioOf(limit, size) ?? Number.POSITIVE_INFINITY;
  return {
    minScale: Math.max(
      minScaleFloor,
      smallest(minWidth, width),
      smallest(minHeight, height),
      smallest(minSide, width),
      smallest(minSide, height),
    ),
    maxScale: Math.min(largest(maxWidth, width), largest(maxHeight, height)),
  };
}

function ratioOf(limit: number | undefined, size: number): number | null {
  const ratio = (limit ?? Number.NaN) / size;
  return Number.isFinite(ratio) && ratio > 0 ? ratio : null;
}
