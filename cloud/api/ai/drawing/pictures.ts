/** Reads and writes pictures as RGBA pixels, and single-channel layers. */
import sharp, { type Sharp } from 'sharp';
import { MAX_ASSET_BYTES } from '../../../../src/shared/limits.ts';

export interface Picture {
  pixels: Uint8Array;
  width: number;
  height: number;
}

/** One value from 0 to 255 for each pixel. */
export interface Layer {
  values: Uint8Array;
  width: number;
  height: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface DrawnFile extends Size {
  bytes: Uint8Array;
  mime: string;
  extension: 'png' | 'webp' | 'glb' | 'mp4';
}

/** Much larger than real photos, but small enough not to exhaust the memory. */
export const MAX_PIXELS = 120_000_000;
/** The limit of the WebP format. Only panoramas are wider. */
const MAX_WEBP_SIDE = 16_383;

export function open(bytes: Uint8Array): Sharp {
  return sharp(bytes, { limitInputPixels: MAX_PIXELS }).autoOrient();
}

/** Rotates the picture upright. With a size, it is stretched to that size; with a long edge, it is only scaled down. */
export async function readPicture(bytes: Uint8Array, fit: Size | { longEdge: number } | null = null): Promise<Picture> {
  const opened = open(bytes);
  if (fit && 'longEdge' in fit) {
    opened.resize(fit.longEdge, fit.longEdge, { fit: 'inside', withoutEnlargement: true });
  } else if (fit) {
    opened.resize(fit.width, fit.height, { fit: 'fill' });
  }
  const { data, info } = await opened.toColourspace('srgb').ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return { pixels: data, width: info.width, height: info.height };
}

export function fromPicture({ pixels, width, height }: Picture): Sharp {
  return sharp(pixels, { raw: { width, height, channels: 4 } });
}

export async function toFile(drawing: Sharp): Promise<DrawnFile> {
  const { data, info } = await drawing.png({ compressionLevel: 6 }).toBuffer({ resolveWithObject: true });
  if (data.length <= MAX_ASSET_BYTES) {
    return { bytes: data, mime: 'image/png', extension: 'png', width: info.width, height: info.height };
  }
  // Programs refuse to read larger images on team boards, so nobody would see the result.
  const smaller = await sharp(data)
    .resize(MAX_WEBP_SIDE, MAX_WEBP_SIDE, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 92, effort: 2 })
    .toBuffer({ resolveWithObject: true });
  const { width, height } = smaller.info;
  return { bytes: smaller.data, mime: 'image/webp', extension: 'webp', width, height };
}

export async function resizeLayer({ values, width, height }: Layer, size: Size, blur = 0): Promise<Layer> {
  const drawing = sharp(values, { raw: { width, height, channels: 1 } }).resize(size.width, size.height, {
    fit: 'fill',
  });
  if (blur >= 0.3) drawing.blur(blur);
  return { ...size, values: await drawing.extractChannel(0).raw().toBuffer() };
}

/**
 * Reads the selected area from a mask. The mask can be white on black, painted on a transparent background, or painted
 * over the picture itself. A white-on-black mask may have a transparent border, which is not selected.
 */
export async function readSelection(mask: Uint8Array, picture: Picture): Promise<Layer> {
  const { width, height } = picture;
  const painted = (await readPicture(mask, { width, height })).pixels;
  const count = width * height;
  const values = new Uint8Array(count);
  let [clear, black, white] = [0, 0, 0];
  for (let at = 0; at < painted.length; at += 4) {
    const green = painted[at + 1] ?? 0;
    const isGray = Math.abs((painted[at] ?? 0) - green) < 24 && Math.abs((painted[at + 2] ?? 0) - green) < 24;
    if ((painted[at + 3] ?? 0) < 128) clear += 1;
    else if (isGray && green < 48) black += 1;
    else if (isGray && green > 207) white += 1;
  }
  const isPlain = black + white > (count - clear) * 0.97;
  const isOnBlack = isPlain && (black > 0 || clear === 0);
  const isOnClear = !isOnBlack && clear > count * 0.002;
  for (let index = 0, at = 0; index < count; index += 1, at += 4) {
    const opacity = painted[at + 3] ?? 0;
    if (isOnClear) values[index] = opacity;
    else if (isOnBlack) values[index] = ((painted[at + 1] ?? 0) * opacity) / 255;
    else values[index] = distance(painted, picture.pixels, at) > 60 ? 255 : 0;
  }
  return { values, width, height };
}

export function isEmpty({ values }: Layer): boolean {
  return !values.some((value) => value > 127);
}

/** Returns the color difference of two pixels. */
export function distance(one: Uint8Array, other: Uint8Array, at: number, otherAt = at): number {
  let sum = 0;
  for (let part = 0; part < 3; part += 1) sum += Math.abs((one[at + part] ?? 0) - (other[otherAt + part] ?? 0));
  return sum;
}
