/**
 * Most adjustments only depend on the level of a channel, so they are calculated once for the 256 levels. The graphics
 * card and the worker use the same tables, so their results are identical.
 */
import { buildCurveTable } from '../curves.ts';
import type { RetouchSettings } from '../settings.ts';

export interface Tones {
  /** The output level for each level of red, then of green, then of blue. */
  tables: Uint8Array<ArrayBuffer>;
  /** The factor for the distance from gray. */
  saturation: number;
  /** Additional saturation for pale colors. */
  vibrance: number;
}

const STOPS = 2.5;
const GAMMA = 2.2;
const WARMTH = 0.35;
const MAGENTA = 0.25;

export function tonesOf(settings: RetouchSettings): Tones {
  const { temperature, tint, curves, saturation, vibrance, blackAndWhite } = settings;
  const warmth = (temperature / 100) * WARMTH;
  const gains = [1 + warmth, 1 - (tint / 100) * MAGENTA, 1 - warmth];
  const master = buildCurveTable(curves.master);
  const own = [curves.red, curves.green, curves.blue].map(buildCurveTable);
  const tables = new Uint8Array(3 * 256);
  for (const [channel, gain] of gains.entries()) {
    for (let level = 0; level < 256; level += 1) {
      const shaped = Math.round(255 * toneOf((level / 255) * gain, settings));
      const curved = master?.[shaped] ?? shaped;
      tables[channel * 256 + level] = own[channel]?.[curved] ?? curved;
    }
  }
  return { tables, saturation: blackAndWhite ? 0 : 1 + saturation / 100, vibrance: blackAndWhite ? 0 : vibrance / 100 };
}

export function hasNeutralColors({ saturation, vibrance }: Tones): boolean {
  return saturation === 1 && vibrance === 0;
}

function toneOf(value: number, { exposure, contrast, highlights, shadows }: RetouchSettings): number {
  // Exposure is applied to linear light, not to the encoded levels.
  const exposed = clamp(value * 2 ** (((exposure / 100) * STOPS) / GAMMA));
  const lifted = clamp(exposed + amountOf(shadows) * bump(exposed) - amountOf(-highlights) * bump(1 - exposed));
  return clamp(withContrast(lifted, contrast / 100));
}

/**
 * Brightening shadows and darkening highlights have a larger range than the opposite directions, which would otherwise
 * invert levels.
 */
function amountOf(value: number): number {
  return (value / 100) * (value > 0 ? 0.2 : 0.1);
}

/** Returns 1 at a quarter of the range, and 0 at both ends. */
function bump(value: number): number {
  return (256 / 27) * value * (1 - value) ** 3;
}

function withContrast(value: number, amount: number): number {
  const distance = value - 0.5;
  // More contrast uses an S-curve that keeps black and white in place. Less contrast moves them closer together.
  return amount > 0 ? value + amount * 2 * distance * value * (1 - value) : value + amount * 0.5 * distance;
}

function clamp(value: number): number {
  return Math.min(1, Math.max(0, value));
}
