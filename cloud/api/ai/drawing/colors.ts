/** Functions for colors in the form "#rrggbb". */

export type Rgb = readonly [red: number, green: number, blue: number];

export function rgbOf(color: string): Rgb {
  const value = Number.parseInt(color.slice(1), 16);
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255];
}

export function colorOf(rgb: readonly number[]): string {
  const hex = rgb.slice(0, 3).map((part) => Math.round(Math.min(255, Math.max(0, part))));
  return `#${hex.map((part) => part.toString(16).padStart(2, '0')).join('')}`;
}

/** `share` is the part of the second color, from 0 to 1. */
export function mix(first: string, second: string, share: number): string {
  const other = rgbOf(second);
  return colorOf(rgbOf(first).map((part, index) => part + ((other[index] ?? 0) - part) * share));
}

export const lighter = (color: string, share: number) => mix(color, '#ffffff', share);
/** Mixes in a warm black, like the shadows in real rooms. */
export const darker = (color: string, share: number) => mix(color, '#1d1713', share);

export function luminance([red, green, blue]: readonly [number, number, number]): number {
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
