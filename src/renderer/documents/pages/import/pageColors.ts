/** Maps colors to the ten named colors of the page editor. */
import { darkCellFill } from '../../../../shared/pages/pageCellFills.ts';

const HUES = [
  ['red', 16],
  ['orange', 42],
  ['yellow', 68],
  ['green', 170],
  ['blue', 252],
  ['purple', 292],
  ['pink', 345],
  ['red', 361],
] as const;

/** `color` is "RRGGBB" or "#RRGGBB". Returns null for black, white and invalid colors. */
export function pageColorName(color: string | undefined): string | null {
  const digits = /^#?([\da-f]{6})$/i.exec(color ?? '')?.[1];
  if (!digits) return null;
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16) / 255);
  const [most, least] = [Math.max(red, green, blue), Math.min(red, green, blue)];
  const [range, lightness] = [most - least, (most + least) / 2];
  if (lightness < 0.12 || lightness > 0.97) return null;
  const saturation = range / (1 - Math.abs(2 * lightness - 1));
  if (saturation < 0.12) return lightness < 0.25 ? null : 'gray';
  const sextant =
    most === red
      ? ((green - blue) / range + 6) % 6
      : most === green
        ? (blue - red) / range + 2
        : (red - green) / range + 4;
  const hue = sextant * 60;
  if (hue >= 10 && hue < 42 && lightness < 0.35) return 'brown';
  return HUES.find(([, end]) => hue < end)?.[0] ?? null;
}

/** The color for the background of a table cell. */
export function cellColor(color: string | undefined): string | null {
  return darkCellFill(color) ?? pageColorName(color);
}
