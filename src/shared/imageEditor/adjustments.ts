/** Adjustment layers: their parameters and how they change colors. */
import { isRecord } from '../records/looseValues.ts';

export interface AdjustmentParams {
  levels: { inBlack: number; inWhite: number; gamma: number; outBlack: number; outWhite: number };
  brightnessContrast: { brightness: number; contrast: number };
  /** Hue in degrees, the others in percent. */
  hueSaturation: { hue: number; saturation: number; lightness: number };
}
export type AdjustmentKind = keyof AdjustmentParams;

/**
 * A number is rounded to a multiple of `step`, and `initial` is the value at which the parameter
 * has no effect.
 */
export interface ParameterRange {
  min: number;
  max: number;
  step: number;
  initial: number;
}

/** In the order in which the controls are shown. */
export const ADJUSTMENT_RANGES: {
  readonly [Kind in AdjustmentKind]: { readonly [Name in keyof AdjustmentParams[Kind]]: ParameterRange };
} = {
  levels: {
    inBlack: { min: 0, max: 253, step: 1, initial: 0 },
    inWhite: { min: 2, max: 255, step: 1, initial: 255 },
    gamma: { min: 0.1, max: 9.99, step: 0.01, initial: 1 },
    outBlack: { min: 0, max: 255, step: 1, initial: 0 },
    outWhite: { min: 0, max: 255, step: 1, initial: 255 },
  },
  brightnessContrast: {
    brightness: { min: -150, max: 150, step: 1, initial: 0 },
    contrast: { min: -100, max: 100, step: 1, initial: 0 },
  },
  hueSaturation: {
    hue: { min: -180, max: 180, step: 1, initial: 0 },
    saturation: { min: -100, max: 100, step: 1, initial: 0 },
    lightness: { min: -100, max: 100, step: 1, initial: 0 },
  },
};

/** Contrast leaves this gray unchanged. */
const MID_GRAY = 127;
/**
 * Keeps `inWhite - inBlack` above zero, by which `levelsTable` divides. The ranges above fit this:
 * black ends at 253 and white starts at 2.
 */
const MIN_LEVELS_WIDTH = 2;

/** The parameters of any kind, by name. */
type Values = Record<string, number>;

export function isAdjustmentKind(value: unknown): value is AdjustmentKind {
  return typeof value === 'string' && Object.hasOwn(ADJUSTMENT_RANGES, value);
}

export function rangesOf(kind: AdjustmentKind): Readonly<Record<string, ParameterRange>> {
  return ADJUSTMENT_RANGES[kind];
}

export function defaultAdjustmentParams<Kind extends AdjustmentKind>(kind: Kind): AdjustmentParams[Kind] {
  const entries = Object.entries(rangesOf(kind)).map(([name, { initial }]) => [name, initial]);
  return Object.fromEntries(entries) as AdjustmentParams[Kind];
}

/** Sets a parameter to the nearest valid value. */
export function setAdjustmentParam<Kind extends AdjustmentKind>(
  kind: Kind,
  params: AdjustmentParams[Kind],
  name: string,
  value: number,
): AdjustmentParams[Kind] {
  const range = rangesOf(kind)[name];
  // An unknown name or a value such as NaN leaves the parameters as they are, and the same object
  // is returned.
  if (!range || !Number.isFinite(value)) return params;
  const { inBlack = 0, inWhite = 255 } = params as Values;
  // The two input levels limit each other: the one that moves stops before the other, which is
  // never pushed along.
  const min = kind === 'levels' && name === 'inWhite' ? inBlack + MIN_LEVELS_WIDTH : range.min;
  const max = kind === 'levels' && name === 'inBlack' ? inWhite - MIN_LEVELS_WIDTH : range.max;
  // Rounds to the step, so a gamma of 1.234 becomes 1.23. `toFixed` removes the tiny errors of
  // multiplying by 0.01.
  const stepped = Number((Math.round(value / range.step) * range.step).toFixed(2));
  return { ...params, [name]: Math.min(max, Math.max(min, stepped)) };
}

/**
 * The first signature narrows the type of `params` for a known kind. The second is for data whose
 * kind is unknown as well.
 */
export function isValidAdjustmentParams<Kind extends AdjustmentKind>(
  kind: Kind,
  params: unknown,
): params is AdjustmentParams[Kind];
export function isValidAdjustmentParams(kind: unknown, params: unknown): boolean;
export function isValidAdjustmentParams(kind: unknown, params: unknown): boolean {
  if (!isAdjustmentKind(kind) || !isRecord(params)) return false;
  const ranges = Object.entries(rangesOf(kind));
  // With the same number of names and each expected name checked below, there can be no additional
  // parameter.
  if (Object.keys(params).length !== ranges.length) return false;
  const areInRange = ranges.every(([name, { min, max }]) => {
    const value = params[name];
    return typeof value === 'number' && value >= min && value <= max;
  });
  if (!areInRange) return false;
  // Levels return before the check for whole numbers, because gamma can be a fraction.
  if (kind === 'levels') return Number(params.inWhite) - Number(params.inBlack) >= MIN_LEVELS_WIDTH;
  return Object.values(params).every(Number.isInteger);
}

export interface AdjustmentOptions {
  /** RGBA pixels. The alpha value determines how strongly each pixel is adjusted. */
  weights?: Uint8ClampedArray;
  /** From 0 to 1. */
  strength?: number;
}

/** Changes the colors in place and keeps the alpha values. */
export function applyAdjustment(
  pixels: Uint8ClampedArray,
  kind: AdjustmentKind,
  params: AdjustmentParams[AdjustmentKind],
  { weights, strength = 1 }: AdjustmentOptions = {},
): Uint8ClampedArray {
  // With neutral parameters nothing is calculated, so the pixels can't change through rounding.
  if (strength <= 0 || !isAdjustmentKind(kind) || isNeutral(kind, params)) return pixels;
  const adjust = colorChangeOf(kind, params);
  // Reused for every pixel, so each color change must set all three channels.
  const changed = [0, 0, 0];
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    // A mask alpha of 128 at a strength of 0.5 gives a weight of about 0.25. Pixels beyond the end
    // of the mask get 0.
    const weight = weights ? ((weights[at + 3] ?? 0) / 255) * strength : strength;
    if (weight <= 0) continue;
    adjust(pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0, changed);
    for (let channel = 0; channel < 3; channel += 1) {
      const before = pixels[at + channel] ?? 0;
      const after = changed[channel] ?? 0;
      // Mixes the old and the new color. The clamped array rounds the result and limits it to 0 to
      // 255.
      pixels[at + channel] = weight >= 1 ? after : before + weight * (after - before);
    }
  }
  return pixels;
}

type ColorChange = (red: number, green: number, blue: number, changed: number[]) => void;

function isNeutral(kind: AdjustmentKind, params: AdjustmentParams[AdjustmentKind]): boolean {
  return Object.entries(rangesOf(kind)).every(([name, { initial }]) => (params as Values)[name] === initial);
}

/**
 * Hue needs all three channels at once. The other kinds treat each channel alone, so a table with
 * the 256 possible results is built once and only looked up for each pixel.
 */
function colorChangeOf(kind: AdjustmentKind, params: AdjustmentParams[AdjustmentKind]): ColorChange {
  if (kind === 'hueSaturation') {
    const { hue, saturation, lightness } = params as AdjustmentParams['hueSaturation'];
    return (red, green, blue, changed) =>
      adjustHueSaturationLightness(red, green, blue, hue / 360, 1 + saturation / 100, lightness / 100, changed);
  }
  const table =
    kind === 'levels'
      ? levelsTable(params as AdjustmentParams['levels'])
      : contrastTable(params as AdjustmentParams['brightnessContrast']);
  return (red, green, blue, changed) => {
    changed[0] = table[red] ?? 0;
    changed[1] = table[green] ?? 0;
    changed[2] = table[blue] ?? 0;
  };
}

/**
 * With an input from 100 to 200 and a gamma of 2, the value 125 is at 0.25, which becomes 0.5 and,
 * for the full output range, 128. If `outBlack` is above `outWhite`, the colors are inverted.
 */
function levelsTable({ inBlack, inWhite, gamma, outBlack, outWhite }: AdjustmentParams['levels']): Uint8ClampedArray {
  return Uint8ClampedArray.from({ length: 256 }, (_, value) => {
    const level = Math.min(1, Math.max(0, (value - inBlack) / (inWhite - inBlack)));
    return outBlack + (outWhite - outBlack) * level ** (1 / gamma);
  });
}

/**
 * Brightness is added before the slope, so contrast scales it too. A contrast of 50 gives a slope
 * of 2, which moves 150 to (150 − 127) × 2 + 127 = 173. At −100 the slope is 0 and everything
 * becomes 127.
 */
function contrastTable({ brightness, contrast }: AdjustmentParams['brightnessContrast']): Uint8ClampedArray {
  // With a contrast of 100, only black and white remain.
  const slope = contrast < 0 ? 1 + contrast / 100 : 1 / Math.max(0.001, 1 - contrast / 100);
  return Uint8ClampedArray.from({ length: 256 }, (_, value) => (value + brightness - MID_GRAY) * slope + MID_GRAY);
}

/** `hueShift` is 1 for a full rotation. The result isn't rounded. */
export function adjustHueSaturationLightness(
  red: number,
  green: number,
  blue: number,
  hueShift: number,
  saturationFactor: number,
  lightness: number,
  changed: number[],
): void {
  changed[0] = red;
  changed[1] = green;
  changed[2] = blue;
  const max = Math.max(red, green, blue);
  const min = Math.min(red, green, blue);
  // Grays have no hue and a spread of 0, by which `hueInSixths` would divide, so they skip this
  // step.
  if (max !== min && (hueShift !== 0 || saturationFactor !== 1)) {
    const sum = (max + min) / 255;
    const level = sum / 2;
    const spread = (max - min) / 255;
    const saturation = Math.min(1, (spread / (level > 0.5 ? 2 - sum : sum)) * saturationFactor);
    // The remainder of a negative number is negative in JavaScript, so 1 is added. Red turned by
    // −120 degrees gets 2/3, which is blue.
    const hue = (((hueInSixths(red, green, blue, max, min) / 6 + hueShift) % 1) + 1) % 1;
    const high = level < 0.5 ? level * (1 + saturation) : level + saturation - level * saturation;
    const low = 2 * level - high;
    changed[0] = 255 * channelAt(low, high, hue + 1 / 3);
    changed[1] = 255 * channelAt(low, high, hue);
    changed[2] = 255 * channelAt(low, high, hue - 1 / 3);
  }
  if (lightness === 0) return;
  for (let channel = 0; channel < 3; channel += 1) {
    const value = changed[channel] ?? 0;
    // Moves toward white or black by a share of the distance: 100 becomes 177.5 at 0.5 and 50 at
    // −0.5.
    changed[channel] = lightness > 0 ? value + (255 - value) * lightness : value * (1 + lightness);
  }
}

/**
 * Needs `max` and `min` to differ. Adding 6 avoids a negative hue between magenta and red: for
 * magenta, −1 becomes 5, which is 300 degrees.
 */
function hueInSixths(red: number, green: number, blue: number, max: number, min: number): number {
  const spread = max - min;
  if (max === red) return (green - blue) / spread + (green < blue ? 6 : 0);
  return max === green ? (blue - red) / spread + 2 : (red - green) / spread + 4;
}

/**
 * Callers pass a hue shifted by a third for red and blue, so it is wrapped into 0 to 1 first. The
 * value rises in the first sixth, stays high until one half, falls until two thirds and then stays
 * low.
 */
function channelAt(low: number, high: number, hue: number): number {
  const place = ((hue % 1) + 1) % 1;
  if (place < 1 / 6) return low + (high - low) * 6 * place;
  if (place < 1 / 2) return high;
  return place < 2 / 3 ? low + (high - low) * (2 / 3 - place) * 6 : low;
}
