/**
 * Reads a repeating texture at any scale. In the distance, one pixel of the picture covers many pixels of the texture.
 * Their average must be used, because planks would flicker otherwise.
 */
import type { Pixels } from '../../retouch/pixels/filters.ts';

/**
 * Each level has half the size of the previous one. All sides are powers of two, so that the texture repeats exactly.
 */
export interface TexturePyramid {
  levels: readonly Pixels[];
}

/** The maximum side length of the texture. */
export const MOST_TEXTURE_SIDE = 2048;
/** The maximum number of samples along the longer direction. More would make no visible difference. */
const MOST_READS = 12;

export function powerOfTwo(side: number): number {
  return 2 ** Math.round(Math.log2(Math.min(MOST_TEXTURE_SIDE, Math.max(1, side))));
}

export function buildPyramid(texture: Pixels): TexturePyramid {
  const levels = [texture];
  for (let last = texture; last.width > 1 || last.height > 1; ) {
    last = halved(last);
    levels.push(last);
  }
  return { levels };
}

function halved({ data, width, height }: Pixels): Pixels {
  const [wide, high] = [Math.max(1, width >> 1), Math.max(1, height >> 1)];
  const [stepX, stepY] = [width / wide, height / high];
  const result = new Uint8ClampedArray(wide * high * 4);
  for (let y = 0; y < high; y += 1) {
    for (let x = 0; x < wide; x += 1) {
      const first = (y * stepY * width + x * stepX) * 4;
      const right = (stepX - 1) * 4;
      const below = (stepY - 1) * width * 4;
      for (let channel = 0; channel < 4; channel += 1) {
        const at = first + channel;
        result[(y * wide + x) * 4 + channel] =
          ((data[at] ?? 0) + (data[at + right] ?? 0) + (data[at + below] ?? 0) + (data[at + right + below] ?? 0)) / 4;
      }
    }
  }
  return { data: result, width: wide, height: high };
}

/** The position of a pixel in the texture, and how it changes towards the next pixel to the right and below. */
export interface Footprint {
  /** In pixels of the largest level. */
  u: number;
  v: number;
  ux: number;
  vx: number;
  uy: number;
  vy: number;
}

/** Writes red, green and blue to `color`. */
export function readTexture({ levels }: TexturePyramid, spot: Footprint, color: Float64Array): void {
  const { u, v, ux, vx, uy, vy } = spot;
  const [across, down] = [Math.hypot(ux, vx), Math.hypot(uy, vy)];
  const isDownLonger = down > across;
  const longer = Math.max(across, down, 1e-6);
  const [du, dv] = isDownLonger ? [uy, vy] : [ux, vx];
  // The width of the area that the pixel covers, perpendicular to its longer direction.
  const shorter = Math.abs(ux * vy - uy * vx) / longer;
  const reads = Math.min(MOST_READS, Math.max(1, Math.ceil(longer / Math.max(1, shorter))));
  const detail = Math.max(0, Math.log2(Math.max(shorter, longer / reads)));
  const level = Math.min(levels.length - 1, Math.floor(detail));
  const coarse = Math.min(levels.length - 1, level + 1);
  const share = Math.min(1, detail - level);
  color.fill(0);
  for (let read = 0; read < reads; read += 1) {
    const along = (read + 0.5) / reads - 0.5;
    const [x, y] = [u + du * along, v + dv * along];
    readLevel(levels[level] as Pixels, x / 2 ** level, y / 2 ** level, (1 - share) / reads, color);
    if (share > 0) readLevel(levels[coarse] as Pixels, x / 2 ** coarse, y / 2 ** coarse, share / reads, color);
  }
}

/** Adds the color at a position between four pixels. */
function readLevel({ data, width, height }: Pixels, x: number, y: number, weight: number, color: Float64Array): void {
  const [left, top] = [Math.floor(x - 0.5), Math.floor(y - 0.5)];
  const [right, bottom] = [x - 0.5 - left, y - 0.5 - top];
  const [x0, x1] = [left & (width - 1), (left + 1) & (width - 1)];
  const [y0, y1] = [(top & (height - 1)) * width, ((top + 1) & (height - 1)) * width];
  const [a, b, c, d] = [(y0 + x0) * 4, (y0 + x1) * 4, (y1 + x0) * 4, (y1 + x1) * 4];
  const wa = (1 - right) * (1 - bottom) * weight;
  const wb = right * (1 - bottom) * weight;
  const wc = (1 - right) * bottom * weight;
  const wd = right * bottom * weight;
  for (let channel = 0; channel < 3; channel += 1) {
    color[channel] =
      (color[channel] as number) +
      (data[a + channel] as number) * wa +
      (data[b + channel] as number) * wb +
      (data[c + channel] as number) * wc +
      (data[d + channel] as number) * wd;
  }
}
