/** A part of an image, in fractions from 0 to 1, so that it fits copies of any size. */

import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import { finiteNumberOf, recordOf } from '../../../shared/records/looseValues.ts';
import { clampImageRect } from '../../ui/imageSurfaces.ts';

export type Region = { x: number; y: number; width: number; height: number };
/** "w" is a handle on the left side, "se" is the bottom right corner. */
export type RegionHandle = 'nw' | 'ne' | 'sw' | 'se';

export const REGION_HANDLES: readonly RegionHandle[] = ['nw', 'ne', 'sw', 'se'];
export const WHOLE_PICTURE: Region = { x: 0, y: 0, width: 1, height: 1 };
/** A smaller part of a texture would show little more than the grain of the photo. */
const LEAST = 0.04;

/** Returns a centered square, which contains only the material in most photos. */
export function firstRegion({ width, height }: Size): Region {
  const side = Math.min(width, height) / 2;
  const [wide, high] = [side / width, side / height];
  return { x: (1 - wide) / 2, y: (1 - high) / 2, width: wide, height: high };
}

export function readRegion(value: unknown): Region | null {
  const { x, y, width, height } = recordOf(value);
  const numbers = [x, y, width, height].map(finiteNumberOf);
  if (numbers.includes(null)) return null;
  const [left = 0, top = 0, wide = 0, high = 0] = numbers as number[];
  return clampRegion({ x: left, y: top, width: wide, height: high }, { width: 1, height: 1 });
}

/** Clips the rectangle to the image. Returns null if nothing remains. */
export function clampRegion(rect: Rect, { width, height }: Size): Region | null {
  if (!(width > 0 && height > 0)) return null;
  const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));
  const [x, y] = [within(rect.x, 0, width), within(rect.y, 0, height)];
  const [right, bottom] = [within(rect.x + rect.width, x, width), within(rect.y + rect.height, y, height)];
  return right > x && bottom > y ? { x, y, width: right - x, height: bottom - y } : null;
}

export function movedRegion(region: Region, by: Point): Region {
  const inside = (value: number, size: number) => Math.min(1 - size, Math.max(0, value));
  return { ...region, x: inside(region.x + by.x, region.width), y: inside(region.y + by.y, region.height) };
}

export function stretchedRegion(region: Region, handle: RegionHandle, by: Point): Region {
  const [left, top] = [handle.endsWith('w'), handle.startsWith('n')];
  const side = (start: number, size: number, change: number, isStart: boolean) => {
    const end = start + size;
    if (isStart) {
      const moved = Math.min(end - LEAST, Math.max(0, start + change));
      return [moved, end - moved] as const;
    }
    return [start, Math.min(1, Math.max(start + LEAST, end + change)) - start] as const;
  };
  const [x, width] = side(region.x, region.width, by.x, left);
  const [y, height] = side(region.y, region.height, by.y, top);
  return { x, y, width, height };
}

/** Converts the region to whole pixels of an image of the given size. */
export function pixelsOf({ x, y, width, height }: Region, size: Size): Rect {
  const [left, top] = [Math.round(x * size.width), Math.round(y * size.height)];
  const [wide, high] = [Math.round(width * size.width), Math.round(height * size.height)];
  return clampImageRect({ x: left, y: top, width: wide, height: high }, size);
}
