import type { RetouchSettings } from '../settings.ts';
import {
  applyColorFringe,
  applyTones,
  blurPixels,
  drawVignette,
  fringeShift,
  type Pixels,
  sharpenPixels,
} from './filters.ts';
import { tonesOf } from './toneTables.ts';

/**
 * The size of effects is defined for pictures up to this size, and scales with larger ones. This way, previews look
 * like the result.
 */
const REFERENCE_SIDE = 2048;

export function effectScale({ width, height }: { width: number; height: number }): number {
  return Math.max(1, Math.max(width, height) / REFERENCE_SIDE);
}

/**
 * Applies the settings to the pixels in place. `pixels/webgl.ts` does the same on the graphics card, in the same order.
 */
export function retouchPixels(pixels: Pixels, settings: RetouchSettings): void {
  const scale = effectScale(pixels);
  const { colorFringe, sharpness, blur, vignette } = settings;
  applyColorFringe(pixels, fringeShift(colorFringe, scale));
  applyTones(pixels, tonesOf(settings));
  if (sharpness) sharpenPixels(pixels, sharpness / 100, scale);
  if (blur) blurPixels(pixels, blur / 100, scale);
  drawVignette(pixels, vignette / 100);
}
