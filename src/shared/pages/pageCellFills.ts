/**
 * Dark fills of table cells, stored as "#1f3864" in place of the name of a color. The named colors of the editor are all
 * pale. A dark header from a Word file would lose its look, and a white logo on it would be invisible.
 */
const HEX = /^#?([\da-f]{6})$/i;
/** Above this luminance, white text is hard to read. */
const MAX_LUMINANCE = 0.33;

export function darkCellFill(color: unknown): string | null {
  const digits = typeof color === 'string' ? HEX.exec(color)?.[1] : undefined;
  if (!digits) return null;
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => {
    const part = Number.parseInt(digits.slice(at, at + 2), 16) / 255;
    return part <= 0.04 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  return luminance <= MAX_LUMINANCE ? `#${digits.toLowerCase()}` : null;
}
