/** Reads the outputs of the geometry model. Exported models differ in their names and in the order of their dimensions. */
import type { Size } from '../../../../shared/board/model.ts';

export interface ModelOutput {
  dims: readonly number[];
  data: ArrayLike<number | bigint | string>;
}

/**
 * All maps share one pixel order, row by row, so an index into `mask` and three times that index
 * into `points` or `normal` mean the same pixel.
 */
export interface Moge2Outputs extends Size {
  /** Three values for each pixel. */
  points: Float32Array<ArrayBuffer>;
  normal: Float32Array<ArrayBuffer>;
  /** One value for each pixel, from 0 to 1. */
  mask: Float32Array<ArrayBuffer>;
  maskSummary: MaskSummary;
  scale: number;
}

interface MaskSummary {
  threshold: number;
  validCount: number;
  /** The share of valid pixels. */
  coverageRatio: number;
  /**
   * Missing, like `max` and `mean`, if the mask has no finite value.
   */
  min?: number;
  max?: number;
  mean?: number;
}

/**
 * The limit itself counts as valid. `buildMetricPoints` uses the same limit but also drops depths
 * that aren't positive, so its count can be lower.
 */
export const MASK_THRESHOLD = 0.5;
const POSITIONS = { point: 0, normal: 1, mask: 2, scale: 3 } as const;

export function readMoge2Outputs(outputs: Readonly<Record<string, ModelOutput | undefined>>): Moge2Outputs {
  const names = Object.keys(outputs);
  // The first name that contains the word wins, in any letter case. Without a match, the key order
  // decides, so the caller must keep the order of the model.
  const outputOf = (word: keyof typeof POSITIONS) =>
    outputs[names.find((name) => name.toLowerCase().includes(word)) ?? names[POSITIONS[word]] ?? ''];
  const points = readMap('points', outputOf('point'), 3);
  const normal = readMap('normal', outputOf('normal'), 3);
  const mask = readMap('mask', outputOf('mask'), 1);
  for (const [label, map] of Object.entries({ normal, mask })) {
    if (map.width !== points.width || map.height !== points.height) {
      throw new Error(`MoGe-2 ${label} output size does not match points output size`);
    }
  }
  // A missing output becomes NaN here and is rejected with the unreadable ones.
  const scale = Number(outputOf('scale')?.data[0]);
  if (!Number.isFinite(scale)) throw new Error('MoGe-2 scale output could not be read');
  const { width, height } = points;
  const maps = { points: points.values, normal: normal.values, mask: mask.values };
  return { width, height, ...maps, maskSummary: summarizeMoge2Mask(mask.values), scale };
}

/** Accepts the channels as the first or the last dimension, and returns them as the last one. */
function readMap(label: string, output: ModelOutput | undefined, channels: 1 | 3) {
  const dims = [...(output?.dims ?? [])];
  // Removes batch dimensions: [1, 3, H, W] becomes [3, H, W], and a mask of [1, 1, H, W] becomes
  // [H, W].
  while (dims.length > (channels === 1 ? 2 : 3) && dims[0] === 1) dims.shift();
  if (channels === 1 && dims.length === 3 && dims[2] === 1) dims.pop();
  // If both the first and the last dimension are 3, the last one is taken as the channels.
  const isLast = channels === 1 || dims[2] === channels;
  const [height = 0, width = 0] = isLast ? dims : dims.slice(1);
  const hasChannels = channels === 1 ? dims.length === 2 : dims.length === 3 && (isLast || dims[0] === channels);
  const length = width * height * channels;
  // A length of zero is refused too, so later code never gets an empty map.
  if (!output || !hasChannels || !length || output.data.length !== length) {
    throw new Error(`MoGe-2 ${label} output has an unknown layout: ${output?.dims.join(' × ') ?? 'missing'}`);
  }
  const values = new Float32Array(length);
  for (let at = 0; at < length; at += 1) {
    // With channels first, each channel is a complete plane. For 4 × 2 pixels, `at` 7 is the y of
    // pixel 2 and is read from 1 · 8 + 2 = 10.
    const from = isLast ? at : (at % channels) * width * height + Math.floor(at / channels);
    values[at] = Number(output.data[from]);
  }
  return { width, height, values };
}

export function summarizeMoge2Mask(mask: ArrayLike<number>): MaskSummary {
  // Values that aren't finite are left out of the ratio and the mean as well, so `coverageRatio`
  // refers to the finite values, not to all pixels.
  const values = Array.from(mask).filter(Number.isFinite);
  const validCount = values.filter((value) => value >= MASK_THRESHOLD).length;
  if (!values.length) return { threshold: MASK_THRESHOLD, validCount, coverageRatio: 0 };
  const rounded = (value: number) => Math.round(value * 1e8) / 1e8;
  // Spreading a large mask into Math.min could exceed the engine's limit for arguments.
  const [min, max, sum] = values.reduce(
    ([least, most, total], value) => [Math.min(least, value), Math.max(most, value), total + value],
    [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 0] as [number, number, number],
  );
  return {
    threshold: MASK_THRESHOLD,
    validCount,
    coverageRatio: rounded(validCount / values.length),
    min: rounded(min),
    max: rounded(max),
    mean: rounded(sum / values.length),
  };
}
