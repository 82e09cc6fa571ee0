/**
 * Pixel operations of the layer engine, for small working images. Planes are stored row by row, and masks contain 0 and
 * 1. No operation changes its arguments.
 */

/** Red, green and blue, or L, a and b. */
export type Planes = readonly [Float32Array, Float32Array, Float32Array];

const PERCENTILE_BINS = 4096;
const LINEAR_STEPS = 4095;
const SINGULAR_PIVOT = 1e-12;
/** The white point of daylight (D65). */
const WHITE = { x: 0.95047, y: 1, z: 1.08883 };
/** These constants keep the similarity of very dark areas stable. Lightness ranges from 0 to 100. */
const SSIM_C1 = 1;
const SSIM_C2 = 9;

/** Combines two planes pixel by pixel. */
export function combine(
  a: ArrayLike<number>,
  b: ArrayLike<number>,
  rule: (a: number, b: number) => number,
): Float32Array {
  const combined = new Float32Array(a.length);
  for (let i = 0; i < combined.length; i += 1) combined[i] = rule(a[i] ?? 0, b[i] ?? 0);
  return combined;
}

/** Much faster than `Uint8Array.from`. */
export function createMask(length: number, isIn: (i: number) => unknown): Uint8Array {
  const mask = new Uint8Array(length);
  for (let i = 0; i < length; i += 1) if (isIn(i)) mask[i] = 1;
  return mask;
}

export function planarRgb(rgb: Uint8Array, count: number): Planes {
  const channel = (offset: number) => {
    const plane = new Float32Array(count);
    for (let i = 0; i < count; i += 1) plane[i] = (rgb[i * 3 + offset] ?? 0) / 255;
    return plane;
  };
  return [channel(0), channel(1), channel(2)];
}

/** Beyond the edges, the values at the edge are repeated. */
export function gaussianBlur(plane: ArrayLike<number>, width: number, height: number, sigma: number): Float32Array {
  const weights = gaussianWeights(sigma);
  return blurColumns(blurRows(plane, width, height, weights), width, height, weights);
}

function gaussianWeights(sigma: number): number[] {
  const radius = Math.max(1, Math.ceil(3 * sigma));
  const weights = Array.from({ length: 2 * radius + 1 }, (_, i) => Math.exp(-((i - radius) ** 2) / (2 * sigma ** 2)));
  const sum = weights.reduce((total, weight) => total + weight, 0);
  return weights.map((weight) => weight / sum);
}

function blurRows(plane: ArrayLike<number>, width: number, height: number, weights: readonly number[]): Float32Array {
  const radius = weights.length >> 1;
  const blurred = new Float32Array(width * height);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      let sum = 0;
      for (let k = 0; k < weights.length; k += 1) {
        const from = Math.min(width - 1, Math.max(0, x + k - radius));
        sum += (weights[k] ?? 0) * (plane[y * width + from] ?? 0);
      }
      blurred[y * width + x] = sum;
    }
  }
  return blurred;
}

/** Adds whole rows, because reading memory in order is several times faster than going down each column. */
function blurColumns(plane: Float32Array, width: number, height: number, weights: readonly number[]): Float32Array {
  const radius = weights.length >> 1;
  const blurred = new Float32Array(width * height);
  const sums = new Float64Array(width);
  for (let y = 0; y < height; y += 1) {
    sums.fill(0);
    for (const [k, weight] of weights.entries()) {
      const from = Math.min(height - 1, Math.max(0, y + k - radius)) * width;
      for (let x = 0; x < width; x += 1) sums[x] = (sums[x] ?? 0) + weight * (plane[from + x] ?? 0);
    }
    blurred.set(sums, y * width);
  }
  return blurred;
}

let linearLevels: Float32Array | null = null;

/** A lookup table, because computing a power for each channel of each pixel was the slowest part of finding a mask. */
function linearTable(): Float32Array {
  linearLevels ??= Float32Array.from({ length: LINEAR_STEPS + 1 }, (_, step) => {
    const value = step / LINEAR_STEPS;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return linearLevels;
}

/** Converts sRGB values from 0 to 1 to CIE Lab. */
export function rgbToLab([red, green, blue]: Planes): Planes {
  const count = red.length;
  const table = linearTable();
  const linear = (value = 0) => table[Math.round(Math.min(1, Math.max(0, value)) * LINEAR_STEPS)] ?? 0;
  const planes: Planes = [new Float32Array(count), new Float32Array(count), new Float32Array(count)];
  for (let i = 0; i < count; i += 1) {
    const r = linear(red[i]);
    const g = linear(green[i]);
    const b = linear(blue[i]);
    const x = labCurve((0.4124 * r + 0.3576 * g + 0.1805 * b) / WHITE.x);
    const y = labCurve((0.2126 * r + 0.7152 * g + 0.0722 * b) / WHITE.y);
    const z = labCurve((0.0193 * r + 0.1192 * g + 0.9505 * b) / WHITE.z);
    planes[0][i] = 116 * y - 16;
    planes[1][i] = 500 * (x - y);
    planes[2][i] = 200 * (y - z);
  }
  return planes;
}

function labCurve(value: number): number {
  return value > 0.008856 ? Math.cbrt(value) : 7.787 * value + 16 / 116;
}

/** The result is accurate to 1/4096 of the range. Sorting the values would take several times longer. */
export function percentile(values: Float32Array, fraction: number): number {
  let [least, most] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const value of values) {
    least = Math.min(least, value);
    most = Math.max(most, value);
  }
  if (!(most > least)) return least;
  const range = most - least;
  const counts = new Uint32Array(PERCENTILE_BINS);
  for (const value of values) {
    const bin = Math.floor(((value - least) * (PERCENTILE_BINS - 1)) / range);
    counts[bin] = (counts[bin] ?? 0) + 1;
  }
  let reached = 0;
  for (const [bin, count] of counts.entries()) {
    reached += count;
    if (reached >= fraction * values.length) return least + ((bin + 0.5) * range) / (PERCENTILE_BINS - 1);
  }
  return most;
}

export interface ColorMatchOptions {
  rounds?: number;
  /** The share of the pixels that the next round uses for the fit. */
  keepFraction?: number;
  /** 1 for each pixel that the fit may use. The correction is applied to all pixels. */
  use?: Uint8Array | null;
}

/** The factors of red, green and blue, and an offset. */
type ChannelMap = readonly [number, number, number, number];
type ColorMap = readonly [ChannelMap, ChannelMap, ChannelMap];

/**
 * Corrects a shift in tone over the whole image, so that it matches the target. Each round excludes the pixels that
 * differ most, because a real change of one area would distort the fit.
 */
export function colorMatch(
  source: Planes,
  target: Planes,
  { rounds = 3, keepFraction = 0.7, use = null }: ColorMatchOptions = {},
): Planes {
  let fitted = use;
  let map: ColorMap | null = null;
  for (let round = 0; round < rounds; round += 1) {
    const next = fitColors(source, target, fitted);
    if (!next) break;
    map = next;
    const residuals = residualsOf(source, target, map);
    const limit = percentile(use ? residuals.filter((_, i) => use[i] === 1) : residuals, keepFraction);
    fitted = createMask(residuals.length, (i) => (residuals[i] ?? 0) <= limit && (!use || use[i] === 1));
  }
  if (!map) return source;
  const [red, green, blue] = map;
  return [corrected(source, red), corrected(source, green), corrected(source, blue)];
}

/**
 * An image in shades of gray contains no information about colors. Without this weight towards "unchanged", the fit
 * could turn a new red wall gray again, and the edit would seem to have changed nothing.
 */
const UNCHANGED_WEIGHT = 1e-4;

/** Fits by least squares. Returns null if there is no unique solution, for example for an image with a single color. */
function fitColors(source: Planes, target: Planes, fitted: Uint8Array | null): ColorMap | null {
  const terms = [0, 0, 0, 1];
  const wanted = [0, 0, 0];
  const products = Array.from({ length: 4 }, () => [0, 0, 0, 0]);
  const results = Array.from({ length: 3 }, () => [0, 0, 0, 0]);
  const add = (sums: number[] | undefined, factor: number) => {
    for (let i = 0; sums && i < 4; i += 1) sums[i] = (sums[i] ?? 0) + factor * (terms[i] ?? 0);
  };
  for (let i = 0; i < source[0].length; i += 1) {
    if (fitted && fitted[i] !== 1) continue;
    for (let channel = 0; channel < 3; channel += 1) {
      terms[channel] = source[channel]?.[i] ?? 0;
      wanted[channel] = target[channel]?.[i] ?? 0;
    }
    for (let row = 0; row < 4; row += 1) add(products[row], terms[row] ?? 0);
    for (let channel = 0; channel < 3; channel += 1) add(results[channel], wanted[channel] ?? 0);
  }
  if (!solve4(products, results[0] ?? [])) return null;
  const weight = UNCHANGED_WEIGHT * (products[3]?.[3] ?? 0);
  const steadied = products.map((row, i) => row.map((sum, j) => (i === j && i < 3 ? sum + weight : sum)));
  const [red, green, blue] = results.map((vector, channel) =>
    solve4(
      steadied,
      vector.map((sum, i) => (i === channel ? sum + weight : sum)),
    ),
  );
  return red && green && blue ? [red, green, blue] : null;
}

/** Gauss-Jordan elimination with partial pivoting. */
function solve4(matrix: readonly (readonly number[])[], vector: readonly number[]): ChannelMap | null {
  const rows = matrix.map((row, i) => [...row, vector[i] ?? 0]);
  for (let column = 0; column < 4; column += 1) {
    const size = (row: readonly number[]) => Math.abs(row[column] ?? 0);
    const open = rows.slice(column);
    const pivot = open.reduce((best, row) => (size(row) > size(best) ? row : best));
    if (size(pivot) < SINGULAR_PIVOT) return null;
    rows.splice(column + open.indexOf(pivot), 1, rows[column] ?? pivot);
    rows[column] = pivot;
    for (const row of rows) {
      if (row === pivot) continue;
      const factor = (row[column] ?? 0) / (pivot[column] ?? 1);
      for (let i = column; i < 5; i += 1) row[i] = (row[i] ?? 0) - factor * (pivot[i] ?? 0);
    }
  }
  const [a = 0, b = 0, c = 0, d = 0] = rows.map((row, i) => (row[4] ?? 0) / (row[i] ?? 1));
  return [a, b, c, d];
}

function residualsOf(source: Planes, target: Planes, map: ColorMap): Float32Array {
  const residuals = new Float32Array(source[0].length);
  for (const [channel, factors] of map.entries()) {
    const value = mappedValue(source, factors);
    const wanted = target[channel];
    for (let i = 0; i < residuals.length; i += 1) {
      residuals[i] = (residuals[i] ?? 0) + Math.abs(value(i) - (wanted?.[i] ?? 0));
    }
  }
  return residuals;
}

function corrected(source: Planes, factors: ChannelMap): Float32Array {
  const value = mappedValue(source, factors);
  return source[0].map((_, i) => Math.min(1, Math.max(0, value(i))));
}

function mappedValue([red, green, blue]: Planes, [r, g, b, offset]: ChannelMap): (i: number) => number {
  return (i) => r * (red[i] ?? 0) + g * (green[i] ?? 0) + b * (blue[i] ?? 0) + offset;
}

/** Compares the structure of two lightness planes around each pixel: 1 means identical, and values can be below 0. */
export function ssimMap(a: Float32Array, b: Float32Array, width: number, height: number, sigma = 2.5): Float32Array {
  const blur = (plane: Float32Array) => gaussianBlur(plane, width, height, sigma);
  const blurredProduct = (x: Float32Array, y: Float32Array) => blur(combine(x, y, (one, other) => one * other));
  const [meansA, meansB] = [blur(a), blur(b)];
  const [squaresA, squaresB, products] = [blurredProduct(a, a), blurredProduct(b, b), blurredProduct(a, b)];
  return a.map((_, i) => {
    const meanA = meansA[i] ?? 0;
    const meanB = meansB[i] ?? 0;
    const variances = (squaresA[i] ?? 0) - meanA ** 2 + (squaresB[i] ?? 0) - meanB ** 2;
    const covariance = (products[i] ?? 0) - meanA * meanB;
    const likeness = (2 * meanA * meanB + SSIM_C1) * (2 * covariance + SSIM_C2);
    return likeness / ((meanA ** 2 + meanB ** 2 + SSIM_C1) * (variances + SSIM_C2));
  });
}

/** Uses a square of `2 * radius + 1` pixels. */
export function dilate(mask: Uint8Array, width: number, height: number, radius: number): Uint8Array {
  return spread(mask, width, height, radius, 1);
}

/** Never shrinks a shape from the border of the image. */
export function erode(mask: Uint8Array, width: number, height: number, radius: number): Uint8Array {
  return spread(mask, width, height, radius, 0);
}

interface Line {
  start: number;
  step: number;
  length: number;
}

/** Spreads the given value, first along the rows and then along the columns. */
function spread(mask: Uint8Array, width: number, height: number, radius: number, value: 0 | 1): Uint8Array {
  const rows = new Uint8Array(mask.length);
  for (let y = 0; y < height; y += 1) spreadLine(mask, rows, { start: y * width, step: 1, length: width });
  const result = new Uint8Array(mask.length);
  for (let x = 0; x < width; x += 1) spreadLine(rows, result, { start: x, step: width, length: height });
  return result;

  /** Counts the values in a moving window, so that a large radius takes no longer than a small one. */
  function spreadLine(from: Uint8Array, to: Uint8Array, { start, step, length }: Line): void {
    let count = 0;
    for (let i = -radius; i < length; i += 1) {
      const entering = i + radius;
      const leaving = i - radius - 1;
      if (entering < length && from[start + entering * step] === value) count += 1;
      if (leaving >= 0 && from[start + leaving * step] === value) count -= 1;
      if (i >= 0) to[start + i * step] = count > 0 ? value : 1 - value;
    }
  }
}

export interface Components {
  /** 0 for pixels with another value, otherwise the number of the component, starting at 1. */
  labels: Int32Array;
  /** The number of pixels of each component. */
  sizes: number[];
}

/** Pixels that touch only at a corner are not connected. */
export function connectedComponents(mask: Uint8Array, width: number, height: number, value: 0 | 1 = 1): Components {
  const labels = new Int32Array(mask.length);
  const sizes = [0];
  const open = new Int32Array(mask.length);
  let openCount = 0;
  const visit = (at: number) => {
    if (mask[at] !== value || labels[at] !== 0) return;
    labels[at] = sizes.length;
    open[openCount] = at;
    openCount += 1;
  };
  for (let first = 0; first < mask.length; first += 1) {
    let size = 0;
    visit(first);
    while (openCount > 0) {
      openCount -= 1;
      size += 1;
      const at = open[openCount] ?? 0;
      const x = at % width;
      if (x > 0) visit(at - 1);
      if (x < width - 1) visit(at + 1);
      if (at >= width) visit(at - width);
      if (at < width * (height - 1)) visit(at + width);
    }
    if (size > 0) sizes.push(size);
  }
  return { labels, sizes };
}

/** Returns a mask of the components that pass the test. */
export function keepComponents({ labels, sizes }: Components, isKept: (label: number) => boolean): Uint8Array {
  const kept = sizes.map((_, label) => label > 0 && isKept(label));
  return createMask(labels.length, (i) => kept[labels[i] ?? 0]);
}

export function removeSmallIslands(mask: Uint8Array, width: number, height: number, smallest: number): Uint8Array {
  const components = connectedComponents(mask, width, height);
  return keepComponents(components, (label) => (components.sizes[label] ?? 0) >= smallest);
}

/** Holes that reach the border of the image are not filled. */
export function fillHoles(mask: Uint8Array, width: number, height: number): Uint8Array {
  const { labels, sizes } = connectedComponents(mask, width, height, 0);
  const isOutside = sizes.map(() => false);
  const reach = (at: number) => {
    isOutside[labels[at] ?? 0] = true;
  };
  for (let x = 0; x < width; x += 1) for (const y of [0, height - 1]) reach(y * width + x);
  for (let y = 0; y < height; y += 1) for (const x of [0, width - 1]) reach(y * width + x);
  // Label 0 stands for the pixels of the mask itself.
  isOutside[0] = false;
  return createMask(labels.length, (i) => !isOutside[labels[i] ?? 0]);
}
