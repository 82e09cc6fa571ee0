/** Removes the perspective from a surface that was photographed at an angle. */
import type { ImageSize } from '../../../../../shared/ai/standardAspectGeometry.ts';
import type { Point } from '../../../../../shared/board/model.ts';
import { areaOf, REGION_SCALE, type RegionQuad } from './materialRegion.ts';

/** Raw pixels with eight bits per channel. */
export interface RawPicture extends ImageSize {
  /**
   * Stored row by row with the channels of a pixel side by side: pixel (x, y) starts at (y * width
   * + x) * channels.
   */
  pixels: Uint8Array;
  channels: number;
}

export interface Warp extends ImageSize {
  /**
   * Maps a point in the result to one in the source image: the first eight numbers of a 3×3 matrix whose last one is 1.
   */
  matrix: readonly number[];
}

const LONGEST_EDGE = 1536;
const SHORTEST_EDGE = 256;
const LEAST_SHARE = 0.1;
const FLATTEST = 0.25;
const STEEPEST = 4;
const ROWS_AT_ONCE = 128;

/** Returns a text if the surface can't be straightened. */
export function planWarp(quad: RegionQuad, picture: ImageSize): Warp | string {
  // Scales each axis separately from 0–1000 to pixels: in a picture 1200 wide, x = 900 becomes
  // 1080.
  const corners = quad.map(({ x, y }) => ({
    x: (x / REGION_SCALE) * picture.width,
    y: (y / REGION_SCALE) * picture.height,
  })) as RegionQuad;
  const [topLeft, topRight, bottomRight, bottomLeft] = corners;
  // Must pass before the corners are used further: a crossed or dented outline has no sensible
  // rectangle to be mapped to.
  if (!isConvex(corners)) return 'quad_not_convex';
  if (areaOf(corners) < LEAST_SHARE * picture.width * picture.height) return 'quad_area_too_small';
  // Perspective makes opposite edges differ in length, so their mean is used. Corners (120, 80),
  // (1080, 240), (1080, 720) and (120, 720) give edges of about 973 and 960, hence 967 wide, and
  // 640 and 480, hence 560 high.
  const wide = (distance(topLeft, topRight) + distance(bottomLeft, bottomRight)) / 2;
  const high = (distance(topLeft, bottomLeft) + distance(topRight, bottomRight)) / 2;
  const ratio = wide / Math.max(high, 1e-6);
  // Written as a negation so that NaN, which fails both comparisons, is rejected as well.
  if (!(ratio >= FLATTEST && ratio <= STEEPEST)) return 'warp_output_ratio_invalid';
  // Never above 1, so the result is shrunk to the longest edge but not enlarged.
  const scale = Math.min(1, LONGEST_EDGE / Math.max(wide, high));
  const [width, height] = [Math.max(1, Math.round(wide * scale)), Math.max(1, Math.round(high * scale))];
  // Checked after scaling. A surface of 800 × 200 has an allowed ratio of 4 but fails here,
  // because 200 is below 256.
  if (Math.min(width, height) < SHORTEST_EDGE) return 'warp_output_too_small';
  const matrix = matrixOf({ width, height }, corners);
  return matrix ? { width, height, matrix } : 'homography_failed';
}

/** Returns null if the matrix is invalid. Works in small steps, so that the event loop is not blocked. */
export async function warpPicture(
  picture: RawPicture,
  { width, height, matrix }: Warp,
  pause: () => Promise<unknown>,
): Promise<RawPicture | null> {
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = matrix;
  const { pixels: source, channels, width: wide, height: high } = picture;
  const pixels = new Uint8Array(width * height * 3);
  let at = 0;
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      // The matrix works in homogeneous coordinates: dividing by this value creates the
      // perspective. Near zero the source point would run off to infinity, so the whole warp is
      // given up.
      const depth = g * x + h * y + 1;
      if (Math.abs(depth) < 1e-12) return null;
      // Corners on the picture's border map to x = width, one past the last pixel, so positions
      // are clamped before they are used as indexes.
      const fromX = within((a * x + b * y + c) / depth, wide - 1);
      const fromY = within((d * x + e * y + f) / depth, high - 1);
      const [left, top] = [Math.floor(fromX), Math.floor(fromY)];
      const [right, bottom] = [Math.min(wide - 1, left + 1), Math.min(high - 1, top + 1)];
      // Fractions that weight the four neighbouring pixels. At fromX = 10.25, columns 10 and 11
      // count 0.75 and 0.25, so values of 100 and 200 blend to 125.
      const [across, down] = [fromX - left, fromY - top];
      const [one, two] = [(top * wide + left) * channels, (top * wide + right) * channels];
      const [three, four] = [(bottom * wide + left) * channels, (bottom * wide + right) * channels];
      // Copies three channels even if the source has four; `channels` above still steps over the
      // fourth.
      for (let part = 0; part < 3; part += 1) {
        const upper = (source[one + part] ?? 0) * (1 - across) + (source[two + part] ?? 0) * across;
        const lower = (source[three + part] ?? 0) * (1 - across) + (source[four + part] ?? 0) * across;
        pixels[at] = Math.round(upper * (1 - down) + lower * down);
        at += 1;
      }
    }
    if ((y + 1) % ROWS_AT_ONCE === 0) await pause();
  }
  return { pixels, channels: 3, width, height };
}

function isConvex(corners: RegionQuad): boolean {
  // The cross product of two successive edges gives the direction of the turn at each corner. All
  // four must share a sign; a value near zero means that corners coincide or lie on one line.
  const turns = corners.map((corner, index) => {
    const [next, last] = [corners[(index + 1) % 4] ?? corner, corners[(index + 2) % 4] ?? corner];
    return (next.x - corner.x) * (last.y - next.y) - (next.y - corner.y) * (last.x - next.x);
  });
  return turns.every((turn) => Math.abs(turn) >= 1e-6 && Math.sign(turn) === Math.sign(turns[0] ?? 0));
}

function distance(from: Point, to: Point): number {
  return Math.hypot(to.x - from.x, to.y - from.y);
}

function within(value: number, most: number): number {
  return Number.isFinite(value) ? Math.min(most, Math.max(0, value)) : 0;
}

/**
 * Maps result pixels back to the source, so that warpPicture finds a value for every pixel it
 * writes. Each corner gives two equations, which makes eight for eight unknowns. X = (ax + by + c)
 * / (gx + hy + 1) is multiplied out to ax + by + c - Xgx - Xhy = X.
 */
function matrixOf({ width, height }: ImageSize, [topLeft, topRight, bottomRight, bottomLeft]: RegionQuad) {
  const pairs = [
    [0, 0, topLeft],
    [width - 1, 0, topRight],
    [width - 1, height - 1, bottomRight],
    [0, height - 1, bottomLeft],
  ] as const;
  return solve(
    pairs.flatMap(([x, y, to]) => [
      [x, y, 1, 0, 0, 0, -to.x * x, -to.x * y, to.x],
      [0, 0, 0, x, y, 1, -to.y * x, -to.y * y, to.y],
    ]),
  );
}

/**
 * Solves linear equations by Gaussian elimination; the last value of each row is the right-hand side. Returns null if
 * there is no single solution.
 */
function solve(rows: number[][]): number[] | null {
  const count = rows.length;
  const valueAt = (row: number, column: number) => rows[row]?.[column] ?? 0;
  for (let column = 0; column < count; column += 1) {
    let pivot = column;
    // Picks the row with the largest value in this column. Without the swap the first step would
    // divide by zero, because the equations for the corner at (0, 0) start with 0.
    for (let row = column + 1; row < count; row += 1) {
      if (Math.abs(valueAt(row, column)) > Math.abs(valueAt(pivot, column))) pivot = row;
    }
    const lead = valueAt(pivot, column);
    if (Math.abs(lead) < 1e-12) return null;
    [rows[column], rows[pivot]] = [rows[pivot] ?? [], rows[column] ?? []];
    rows[column] = (rows[column] ?? []).map((value) => value / lead);
    // Clears the column above the pivot as well as below it, so no back substitution is needed and
    // the last column ends up holding the solution.
    for (let row = 0; row < count; row += 1) {
      const share = valueAt(row, column);
      if (row === column || share === 0) continue;
      rows[row] = (rows[row] ?? []).map((value, index) => value - share * valueAt(column, index));
    }
  }
  return rows.map((row) => row[count] ?? 0);
}
