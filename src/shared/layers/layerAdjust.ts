/**
 * Adjustments for layers with AI results, which are often slightly brighter or warmer than the original image. They
 * look the same on screen and in saved images.
 */
import { isRecord } from '../records/looseValues.ts';

export const LAYER_ADJUST_KEYS = Object.freeze(['brightness', 'contrast', 'temperature'] as const);
export const LAYER_ADJUST_LIMIT = 100;

export type LayerAdjustKey = (typeof LAYER_ADJUST_KEYS)[number];
/** Integers from -100 to 100. 0 changes nothing. */
export type LayerAdjust = { [Key in LayerAdjustKey]?: number | undefined };
export type AdjustTables = readonly [red: Uint8Array, green: Uint8Array, blue: Uint8Array];

const BRIGHTNESS_LEVELS = 64;
const TEMPERATURE_LEVELS = 30;
const MID_GRAY = 128;

export function isValidLayerAdjust(value: unknown): value is LayerAdjust | undefined {
  if (value === undefined) return true;
  return isRecord(value) && Object.entries(value).every(([key, amount]) => isAdjustKey(key) && isAmount(amount));
}

/** Returns all three values, or zeros if the adjustment is invalid. */
export function layerAdjustOf({ adjust }: { adjust?: unknown }): Record<LayerAdjustKey, number> {
  const { brightness = 0, contrast = 0, temperature = 0 } = (isValidLayerAdjust(adjust) && adjust) || {};
  return { brightness, contrast, temperature };
}

export function isNeutralLayerAdjust(adjust: unknown): boolean {
  return Object.values(layerAdjustOf({ adjust })).every((amount) => amount === 0);
}

export function layerAdjustTables(adjust: unknown): AdjustTables {
  const { brightness, contrast, temperature } = layerAdjustOf({ adjust });
  const shift = (brightness / 100) * BRIGHTNESS_LEVELS;
  const scale = 1 + contrast / 100;
  const warm = (temperature / 100) * TEMPERATURE_LEVELS;
  const table = (offset: number) =>
    Uint8Array.from({ length: 256 }, (_, value) => {
      const level = (value + shift - MID_GRAY) * scale + MID_GRAY + offset;
      return Math.min(255, Math.max(0, Math.floor(level + 0.5)));
    });
  return [table(warm), table(0), table(-warm)];
}

/**
 * Changes the pixels in place and returns them. `channels` is 3 for RGB or 4 for RGBA, whose alpha values don't change.
 */
export function adjustLayerPixels<Pixels extends Uint8Array | Uint8ClampedArray>(
  pixels: Pixels,
  channels: 3 | 4,
  adjust: unknown,
): Pixels {
  if (isNeutralLayerAdjust(adjust)) return pixels;
  const [red, green, blue] = layerAdjustTables(adjust);
  for (let at = 0; at + 2 < pixels.length; at += channels) {
    pixels[at] = red[pixels[at] ?? 0] ?? 0;
    pixels[at + 1] = green[pixels[at + 1] ?? 0] ?? 0;
    pixels[at + 2] = blue[pixels[at + 2] ?? 0] ?? 0;
  }
  return pixels;
}

function isAdjustKey(key: string): key is LayerAdjustKey {
  return (LAYER_ADJUST_KEYS as readonly string[]).includes(key);
}

function isAmount(value: unknown): value is number {
  return Number.isInteger(value) && Math.abs(value as number) <= LAYER_ADJUST_LIMIT;
}
