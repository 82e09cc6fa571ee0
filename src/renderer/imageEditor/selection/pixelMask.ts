/** Selections with one byte for each pixel: finds areas of one color, and traces their outlines. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';

export interface ByteMask extends Size {
  /** One byte for each pixel. 0 is not selected. */
  bytes: Uint8Array;
}

export interface FloodOptions {
  /** The allowed difference in each color channel, from 0 to 255. */
  tolerance: number;
  /** If true, only connected pixels are selected. */
  isContiguous: boolean;
}

/** Selects the pixels whose color is similar to the one at `start`. */
export function floodMask(
  pixels: Uint8ClampedArray,
  { width, height }: Size,
  start: Point,
  { tolerance, isContiguous }: FloodOptions,
): ByteMask {
  const bytes = new Uint8Array(width * height);
  const [x, y] = [Math.floor(start.x), Math.floor(start.y)];
  if (x < 0 || y < 0 || x >= width || y >= height) return { bytes, width, height };
  const words = new Uint32Array(pixels.buffer, pixels.byteOffset, width * height);
  const first = (y * width + x) * 4;
  const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(first, first + 4);
  const seed = words[y * width + x];
  const isLike = (index: number) => {
    if (words[index] === seed) return true;
    const at = index * 4;
    const difference = Math.abs((pixels[at + 3] ?? 0) - alpha);
    // The color of a fully transparent pixel has no meaning.
    if (difference <= tolerance && alpha === 0) return true;
    return (
      difference <= tolerance &&
      Math.abs((pixels[at] ?? 0) - red) <= tolerance &&
      Math.abs((pixels[at + 1] ?? 0) - green) <= tolerance &&
      Math.abs((pixels[at + 2] ?? 0) - blue) <= tolerance
    );
  };
  if (!isContiguous) {
    for (let index = 0; index < bytes.length; index += 1) if (isLike(index)) bytes[index] = 1;
    return { bytes, width, height };
  }
  const open = [y * width + x];
  for (let index = open.pop(); index !== undefined; index = open.pop()) {
    if (bytes[index]) continue;
    const row = Math.floor(index / width) * width;
    let left = index;
    while (left > row && !bytes[left - 1] && isLike(left - 1)) left -= 1;
    let isOpenAbove = false;
    let isOpenBelow = false;
    for (let at = left; at < row + width && !bytes[at] && isLike(at); at += 1) {
      bytes[at] = 1;
      const [above, below] = [at - width, at + width];
      const goesUp = above >= 0 && !bytes[above] && isLike(above);
      if (goesUp && !isOpenAbove) open.push(above);
      isOpenAbove = goesUp;
      const goesDown = below < bytes.length && !bytes[below] && isLike(below);
      if (goesDown && !isOpenBelow) open.push(below);
      isOpenBelow = goesDown;
    }
  }
  return { bytes, width, height };
}

/** Returns the smallest box around the selected pixels. */
export function boundsOfMask({ bytes, width, height }: ByteMask): Rect | null {
  let [left, right, top, bottom] = [width, -1, -1, -1];
  for (let y = 0; y < height; y += 1) {
    const row = bytes.subarray(y * width, (y + 1) * width);
    const first = row.findIndex((byte) => byte !== 0);
    if (first < 0) continue;
    let last = width - 1;
    while (!row[last]) last -= 1;
    left = Math.min(left, first);
    right = Math.max(right, last);
    if (top < 0) top = y;
    bottom = y;
  }
  return right < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

/** The directions in this order: right, down, left, up. */
const STEPS = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1],
] as const;
/** For each direction: the two pixels ahead of a corner, to the left and to the right. */
const AHEAD = [
  [0, -1, 0, 0],
  [0, 0, -1, 0],
  [-1, 0, -1, -1],
  [-1, -1, 0, -1],
] as const;

/** Returns an SVG path along the edges of the pixels. Holes run in the opposite direction. */
export function outlineOfMask({ bytes, width, height }: ByteMask, offset: Point = { x: 0, y: 0 }): string {
  const isIn = (x: number, y: number) => x >= 0 && y >= 0 && x < width && y < height && bytes[y * width + x] !== 0;
  const walked = new Uint8Array(width * height);
  const parts: string[] = [];
  for (let top = 0; top < height; top += 1) {
    for (let left = 0; left < width; left += 1) {
      if (!bytes[top * width + left] || walked[top * width + left] || isIn(left, top - 1)) continue;
      parts.push(`M${left + offset.x} ${top + offset.y}`);
      let [x, y, way] = [left, top, 0];
      do {
        const from = way % 2 ? y : x;
        const current = way;
        // Continues as long as the outline is straight.
        do {
          if (way === 0) walked[y * width + x] = 1;
          const [dx, dy] = STEPS[way] ?? STEPS[0];
          x += dx;
          y += dy;
          const [leftX, leftY, rightX, rightY] = AHEAD[way] ?? AHEAD[0];
          if (isIn(x + leftX, y + leftY)) way = (way + 3) % 4;
          else if (!isIn(x + rightX, y + rightY)) way = (way + 1) % 4;
        } while (way === current && !(x === left && y === top));
        parts.push(current % 2 ? `v${y - from}` : `h${x - from}`);
      } while (!(x === left && y === top && way === 0));
      parts.push('z');
    }
  }
  return parts.join('');
}
