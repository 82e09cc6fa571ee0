/**
 * Snaps the edge of a soft mask to the edges in the photo. This is the guided filter of He, Sun and Tang, calculated on
 * a smaller grid.
 */
import type { AlphaMask } from '../../../../shared/vision/masks.ts';

export interface GuidedFilterOptions {
  /** Higher values give a smoother result. */
  eps?: number;
  /** In cells of the smaller grid. */
  radius?: number;
  /** The side length of a cell, in pixels. */
  subsample?: number;
}

const DEFAULTS = { eps: 1e-4, radius: 6, subsample: 4 };

interface Grid {
  width: number;
  height: number;
}

/** `guide` is the photo as RGBA, in the size of the mask. If its size differs, the mask is returned unchanged. */
export function guidedFilterAlpha(guide: Uint8ClampedArray, mask: AlphaMask, options: GuidedFilterOptions = {}) {
  const { width, height, alpha } = mask;
  const count = width * height;
  if (alpha.length < count || guide.length !== count * 4) return new Uint8Array(alpha);
  const { eps, radius, subsample } = { ...DEFAULTS, ...options };
  const grid = { width: Math.ceil(width / subsample), height: Math.ceil(height / subsample) };
  const gray = new Float32Array(count);
  for (let pixel = 0; pixel < count; pixel += 1) {
    const at = pixel * 4;
    gray[pixel] = (0.299 * (guide[at] ?? 0) + 0.587 * (guide[at + 1] ?? 0) + 0.114 * (guide[at + 2] ?? 0)) / 255;
  }
  const reduce = (valueAt: (pixel: number) => number) => reduceTo(grid, mask, subsample, valueAt);
  const guideCells = reduce((pixel) => gray[pixel] ?? 0);
  const maskCells = reduce((pixel) => (alpha[pixel] ?? 0) / 255);
  const mean = (cells: Float32Array) => boxMean(cells, grid, radius);
  const product = (one: Float32Array, other: Float32Array) => one.map((value, cell) => value * (other[cell] ?? 0));

  const [meanGuide, meanMask] = [mean(guideCells), mean(maskCells)];
  const [meanBoth, meanSquare] = [mean(product(guideCells, maskCells)), mean(product(guideCells, guideCells))];
  const slopes = meanGuide.map((guideMean, cell) => {
    const covariance = (meanBoth[cell] ?? 0) - guideMean * (meanMask[cell] ?? 0);
    return covariance / ((meanSquare[cell] ?? 0) - guideMean * guideMean + eps);
  });
  const shifts = slopes.map((slope, cell) => (meanMask[cell] ?? 0) - slope * (meanGuide[cell] ?? 0));
  const [meanSlopes, meanShifts] = [mean(slopes), mean(shifts)];

  const refined = new Uint8Array(count);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const pixel = y * width + x;
      const column = (x + 0.5) / subsample - 0.5;
      const row = (y + 0.5) / subsample - 0.5;
      const value = sample(meanSlopes, grid, column, row) * (gray[pixel] ?? 0) + sample(meanShifts, grid, column, row);
      refined[pixel] = Math.round(Math.min(1, Math.max(0, value)) * 255);
    }
  }
  return refined;
}

/** Calculates the average of the pixels in each cell. Cells at the right and bottom edges may have fewer pixels. */
function reduceTo(
  grid: Grid,
  { width, height }: Grid,
  subsample: number,
  valueAt: (pixel: number) => number,
): Float32Array {
  const sums = new Float32Array(grid.width * grid.height);
  const counts = new Float32Array(sums.length);
  for (let y = 0; y < height; y += 1) {
    const row = Math.floor(y / subsample) * grid.width;
    for (let x = 0; x < width; x += 1) {
      const cell = row + Math.floor(x / subsample);
      sums[cell] = (sums[cell] ?? 0) + valueAt(y * width + x);
      counts[cell] = (counts[cell] ?? 0) + 1;
    }
  }
  return sums.map((sum, cell) => sum / (counts[cell] ?? 1));
}

/**
 * Calculates the averages of square windows, which are cropped at the edges. The time does not depend on the radius.
 */
function boxMean(cells: Float32Array, { width, height }: Grid, radius: number): Float32Array {
  const stride = width + 1;
  const sums = new Float64Array(stride * (height + 1));
  for (let y = 0; y < height; y += 1) {
    let row = 0;
    for (let x = 0; x < width; x += 1) {
      row += cells[y * width + x] ?? 0;
      sums[(y + 1) * stride + x + 1] = (sums[y * stride + x + 1] ?? 0) + row;
    }
  }
  return cells.map((_, cell) => {
    const [x, y] = [cell % width, Math.floor(cell / width)];
    const [left, right] = [Math.max(0, x - radius), Math.min(width, x + radius + 1)];
    const [top, bottom] = [Math.max(0, y - radius), Math.min(height, y + radius + 1)];
    const at = (row: number, column: number) => sums[row * stride + column] ?? 0;
    const sum = at(bottom, right) - at(top, right) - at(bottom, left) + at(top, left);
    return sum / ((right - left) * (bottom - top));
  });
}

/**
 * Interpolates between the cells. Beyond the edges, the outermost cell is used. This runs for every pixel, so it must
 * be fast.
 */
export function sample(cells: Float32Array, { width, height }: Grid, x: number, y: number): number {
  const column = Math.min(width - 1, Math.max(0, x));
  const row = Math.min(height - 1, Math.max(0, y));
  const left = Math.floor(column);
  const top = Math.floor(row);
  const dx = column - left;
  const dy = row - top;
  const start = top * width + left;
  const right = left + 1 < width ? 1 : 0;
  const below = top + 1 < height ? width : 0;
  const upper = (cells[start] ?? 0) * (1 - dx) + (cells[start + right] ?? 0) * dx;
  const lower = (cells[start + below] ?? 0) * (1 - dx) + (cells[start + below + right] ?? 0) * dx;
  return upper * (1 - dy) + lower * dy;
}
