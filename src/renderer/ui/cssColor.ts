/** The canvas ignores an invalid color and keeps the previous one. This unlikely color shows whether that happened. */
const SENTINEL = '#010203';

/** Converts any CSS color to "#" and six lowercase digits. Returns null if the color is invalid or not opaque. */
export function cssColorToHex(color: string): string | null {
  if (!color) return null;
  try {
    const surface = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
    if (!surface) return null;
    surface.fillStyle = SENTINEL;
    surface.fillStyle = color;
    if (surface.fillStyle === SENTINEL) return null;
    surface.fillRect(0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0, alpha = 0] = surface.getImageData(0, 0, 1, 1).data;
    if (alpha < 255) return null;
    return `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`;
  } catch {
    return null;
  }
}
