/**
 * Most adjustments only depend on the level of a channel, so they are worked out once for the 256 levels. The graphics
 * card and the worker use the same tables, which is why their pictures are the same.
 */
import { buildCurveTable } from '../curves.ts';
import type { RetouchSettings } from '../settings.ts';

export interface Tones {
  /** The new level for each level of red, then of green, then of blue. */
  tables: Uint8Array<ArrayBuffer>;
  /** How much of the distance from gray is kept. */
  saturation: number;
  /** More of the same for pale colors. */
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
  // Exposure counts in light, not in levels.
  const exposed = clamp(value * 2 ** (((exposure / 100) * STOPS) / GAMMA));
  const lifted = clamp(exposed + amountOf(shadows) * bump(exposed) - amountOf(-highlights) * bump(1 - exposed));
  return clamp(withContrast(lifted, contrast / 100));
}

/** Opening shadows and saving highlights need more room than the opposite, which would invert levels. */
function amountOf(value: number): number {
  return (value / 100) * (value > 0 ? 0.2 : 0.1);
}

/** One at a quarter of the way, zero at both ends. */
function bump(value: number): number {
  return (256 / 27) * value * (1 - value) ** 3;
}

function withContrast(value: number, amount: number): number {
  const distance = value - 0.5;
  // An S-curve keeps black and white where they are; less contrast brings them closer.
  return amount > 0 ? value + amount * 2 * distance * value * (1 - value) : value + amount * 0.5 * distance;
}

function clamp(value: number): number {
  return Math.min(1, Math.max(0, value));
}
