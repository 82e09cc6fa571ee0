/**
 * Validates stored colors. They may come from other users, and for some properties the browser would also accept a URL.
 */
import { isLightColor } from '@mantine/core';

const COLOR = /^(#[0-9a-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/]+\))$/i;

/** Returns an empty string if the value is not a plain color. */
export function plainColorOf(value: unknown): string {
  return typeof value === 'string' && COLOR.test(value) ? value : '';
}

export const DARK_TEXT_COLOR = '#2c2a27';
const LIGHT_INK = '#f8f7f4';

/**
 * Returns a readable text color for a fill, which is the same in both themes. Returns an empty string if there is no
 * opaque fill; the text then uses the theme's color.
 */
export function readableTextColorOn(fill: unknown): string {
  if (typeof fill !== 'string' || !/^#[0-9a-f]{6}$/i.test(fill)) return '';
  return isLightColor(fill) ? DARK_TEXT_COLOR : LIGHT_INK;
}
