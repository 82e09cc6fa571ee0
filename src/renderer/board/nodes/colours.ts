/** Colors as a board holds them. Others wrote them, and where a line or a fill is meant the browser also takes an address. */
import { isLightColor } from '@mantine/core';

const COLOUR = /^(#[0-9a-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/]+\))$/i;

/** Empty for whatever is not plainly a color. */
export function colourOf(value: unknown): string {
  return typeof value === 'string' && COLOUR.test(value) ? value : '';
}

export const DARK_INK = '#2c2a27';
const LIGHT_INK = '#f8f7f4';

/** A fill is the same in both themes, so words on it cannot follow the theme. Empty where the board shines through. */
export function inkOn(fill: unknown): string {
  if (typeof fill !== 'string' || !/^#[0-9a-f]{6}$/i.test(fill)) return '';
  return isLightColor(fill) ? DARK_INK : LIGHT_INK;
}
