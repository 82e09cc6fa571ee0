/**
 * Extracts the light on a surface from the photo, without the pattern of the old material. The result says how much
 * brighter or darker each position is than the average of the surface.
 */
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import type { Pixels } from '../../retouch/pixels/filters.ts';

export interface ShadingSettings {
  /** The strength of light patches from windows and lamps. */
  highlightStrength: number;
  /** The strength of wide, soft shadows. */
  lowFrequencyShadowStrength: number;
}

export const SHADING_DEFAULTS: ShadingSettings = { highlightStrength: 1, lowFrequencyShadowStrength: 1 };
export const SHADING_LIMITS: ShadingSettings = { highlightStrength: 2, lowFrequencyShadowStrength: 3 };

export function resolveShadingSettings(settings: Partial<Record<keyof ShadingSettings, unknown>>): ShadingSettings {
  const read = (name: keyof ShadingSettings) =>
    clampNumber(finiteNumber(settings[name], SHADING_DEFAULTS[name]), 0, SHADING_LIMITS[name]);
  return {
    highlightStrength: read('highlightStrength'),
    lowFrequencyShadowStrength: read('lowFrequencyShadowStrength'),
  };
}

/** A low-resolution map of the surface. Cells outside the surface have the weight 0. */
export interface ShadingGrid {
  width: number;
  height: number;
  values: Float32Array;
  weights: Float32Array;
}

export interface ShadingMaps {
  /** Factors of at least 1, in higher resolution, because patches of sunlight have sharp edges. */
  highlightMap: ShadingGrid;
  /** Factors of at most 1, in low resolution. */
  lowFrequencyMap: ShadingGrid;
}

/**
 * The number of cells along the longer side. They are small enough for patches of light, and too large for the joints
 * between planks.
 */
const HIGHLIGHT = { cells: 240, passes: 2, most: 1.8 };
const SHADOW = { cells: 96, passes: 3, least: 0.12 };
/** Makes a new material darker in a dark room. */
const EXPOSURE = { least: 0.6, gain: 0.8 };

/** `alpha` has one byte for each pixel of the picture. */
export function buildShadingMaps(picture: Pixels, alpha: Uint8Array, settings: ShadingSettings): ShadingMaps {
  const light = blurred(gridOf(picture, alpha, HIGHLIGHT.cells), HIGHLIGHT.passes);
  const shade = blurred(gridOf(picture, alpha, SHADOW.cells), SHADOW.passes);
  const usual = Math.max(0.02, medianOf(shade));
  const exposure = Math.min(1, EXPOSURE.least + EXPOSURE.gain * meanLight(picture) ** 2);
  return {
    highlightMap: mapped(light, (value) => {
      const extra = Math.max(0, value / usual - 1) * settings.highlightStrength;
      // Very bright light approaches white gradually, instead of being cut off.
      return 1 + ((HIGHLIGHT.most - 1) * extra) / (HIGHLIGHT.most - 1 + extra);
    }),
    lowFrequencyMap: mapped(shade, (value) => {
      const share = Math.min(1, value / usual);
      return exposure * Math.max(SHADOW.least, share ** settings.lowFrequencyShadowStrength);
    }),
  };
}

/** Interpolates between the cells. `x` and `y` are shares of the picture's sides. */
export function readShading({ values, width, height }: ShadingGrid, x: number, y: number): number {
  const column = Math.min(width - 1, Math.max(0, x * width - 0.5));
  const row = Math.min(height - 1, Math.max(0, y * height - 0.5));
  const left = Math.floor(column);
  const top = Math.floor(row);
  const right = Math.min(width - 1, left + 1);
  const bottom = Math.min(height - 1, top + 1) * width;
  const across = column - left;
  const down = row - top;
  const first = top * width;
  const above = (values[first + left] as number) * (1 - across) + (values[first + right] as number) * across;
  const below = (values[bottom + left] as number) * (1 - across) + (values[bottom + right] as number) * across;
  return above * (1 - down) + below * down;
}

function gridOf({ data, width, height }: Pixels, alpha: Uint8Array, cells: number): ShadingGrid {
  const scale = Math.min(1, cells / Math.max(width, height));
  const wide = Math.max(1, Math.round(width * scale));
  const high = Math.max(1, Math.round(height * scale));
  const values = new Float32Array(wide * high);
  const weights = new Float32Array(wide * high);
  for (let y = 0; y < height; y += 1) {
    const row = Math.floor((y * high) / height) * wide;
    for (let x = 0; x < width; x += 1) {
      const weight = alpha[y * width + x] as number;
      // The soft edge of the selection is ignored, because it contains light from the furniture in front.
      if (weight < 200) continue;
      const at = (y * width + x) * 4;
      const cell = row + Math.floor((x * wide) / width);
      values[cell] = (values[cell] as number) + luminanceAt(data, at);
      weights[cell] = (weights[cell] as number) + 1;
    }
  }
  for (let cell = 0; cell < values.length; cell += 1) {
    const weight = weights[cell] as number;
    if (weight > 0) values[cell] = (values[cell] as number) / weight;
    weights[cell] = Math.min(1, weight);
  }
  return { width: wide, height: high, values, weights };
}

function luminanceAt(data: Uint8ClampedArray, at: number): number {
  return ((data[at] as number) * 0.299 + (data[at + 1] as number) * 0.587 + (data[at + 2] as number) * 0.114) / 255;
}

/** Returns the average brightness of the whole picture. A small share of its pixels is accurate enough. */
function meanLight({ data }: Pixels): number {
  const step = 4 * Math.max(1, Math.floor(data.length / 4 / 10_007));
  let sum = 0;
  let count = 0;
  for (let at = 0; at < data.length; at += step) {
    sum += luminanceAt(data, at);
    count += 1;
  }
  return sum / count;
}

/** Empty cells take over the light of their neighbors. Otherwise, the edges of the surface would be dark. */
function blurred(grid: ShadingGrid, passes: number): ShadingGrid {
  let { values, weights } = grid;
  const { width, height } = grid;
  for (let pass = 0; pass < passes; pass += 1) {
    const [nextValues, nextWeights] = [new Float32Array(values.length), new Float32Array(values.length)];
    for (let y = 0; y < height; y += 1) {
      for (let x = 0; x < width; x += 1) {
        let sum = 0;
        let weight = 0;
        for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row += 1) {
          for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column += 1) {
            const cell = row * width + column;
            sum += (values[cell] as number) * (weights[cell] as number);
            weight += weights[cell] as number;
          }
        }
        nextValues[y * width + x] = weight > 0 ? sum / weight : 0;
        nextWeights[y * width + x] = weight / 9;
      }
    }
    values = nextValues;
    weights = nextWeights;
  }
  return { width, height, values, weights };
}

function medianOf({ values, weights }: ShadingGrid): number {
  const known = values.filter((_, cell) => (weights[cell] as number) > 0.3).sort();
  return known[known.length >> 1] ?? 0.5;
}

function mapped(grid: ShadingGrid, factorOf: (value: number) => number): ShadingGrid {
  const values = grid.values.map((value, cell) => ((grid.weights[cell] as number) > 0 ? factorOf(value) : 1));
  return { ...grid, values };
}
