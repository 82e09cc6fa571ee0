import { parseColor } from '../drawing/colorTransforms.ts';
import type { PictureAdjustments } from '../model/appearance.ts';

/** The compression of photos changes colors slightly, so similar ones are replaced too. */
const SAME_COLOR = 8;

/** Applies the color effects of a picture. `pixels` contains red, green, blue and alpha of each pixel. */
export function recolorPixels(
  pixels: Uint8ClampedArray,
  { clrChange, biLevel, duotone, lum }: PictureAdjustments,
): void {
  const replaced = clrChange && { from: colorOf(clrChange.from), to: colorOf(clrChange.to) };
  const [dark, light] = duotone?.map(colorOf) ?? [];
  const contrast = lum ? (lum.contrast < 0 ? 1 + lum.contrast : 1 / Math.max(0.004, 1 - lum.contrast)) : 1;
  const brightness = (lum?.bright ?? 0) * 255;
  for (let at = 0; at < pixels.length; at += 4) {
    const channel = (index: number) => pixels[at + index] ?? 0;
    if (replaced?.from.slice(0, 3).every((value, index) => Math.abs(value - channel(index)) <= SAME_COLOR)) {
      pixels.set(replaced.to, at);
      continue;
    }
    const gray = 0.299 * channel(0) + 0.587 * channel(1) + 0.114 * channel(2);
    for (let index = 0; index < 3; index++) {
      let value = channel(index);
      if (biLevel) value = gray >= biLevel.thresh * 255 ? 255 : 0;
      if (dark && light) {
        const share = (biLevel ? value : gray) / 255;
        value = (dark[index] ?? 0) * (1 - share) + (light[index] ?? 0) * share;
      }
      pixels[at + index] = (value - 127.5) * contrast + 127.5 + brightness;
    }
  }
}

/** Returns red, green, blue and alpha, each from 0 to 255. */
function colorOf(color: string): number[] {
  const alpha = color.length > 7 ? Number.parseInt(color.slice(7), 16) : 255;
  return [...parseColor(color.slice(0, 7)).slice(0, 3), alpha];
}
