/** Reads the images of layers with their EXIF orientation applied. */
import sharp, { type Sharp } from 'sharp';
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import { MAX_FRAME_PIXELS } from '../../../../shared/layers/layerStack.ts';
import { INPUT_PIXEL_LIMIT } from '../../file/assets/images/imageLibrary.ts';

export interface RgbPicture extends PixelSize {
  /** Three bytes for each pixel, row by row. */
  pixels: Uint8Array;
}

export interface LayerPicture extends RgbPicture {
  /** One byte for each pixel, or null if the image is opaque. */
  alpha: Uint8Array | null;
}

/**
 * The only place where the layer engine opens images. It limits their size, because a small file can contain an image
 * that fills the memory.
 */
export function openPicture(bytes: Uint8Array): Sharp {
  return sharp(bytes, { limitInputPixels: INPUT_PIXEL_LIMIT }).autoOrient();
}

export function openPixels({ pixels, width, height }: RgbPicture): Sharp {
  return sharp(pixels, { raw: { width, height, channels: 3 } });
}

export async function uprightSize(bytes: Uint8Array): Promise<PixelSize> {
  const { autoOrient } = await openPicture(bytes).metadata();
  return { width: autoOrient.width, height: autoOrient.height };
}

/** Stretches the image to exactly this size. */
export async function pictureAt(bytes: Uint8Array, { width, height }: PixelSize): Promise<LayerPicture> {
  return decode(openPicture(bytes).resize({ width, height, fit: 'fill', kernel: 'lanczos3' }));
}

/**
 * Keeps the image's own size. A result that is larger than any frame is scaled down, because it would fill the memory.
 */
export async function pictureOf(bytes: Uint8Array): Promise<LayerPicture> {
  const { width, height } = await uprightSize(bytes);
  const scale = Math.min(1, Math.sqrt(MAX_FRAME_PIXELS / (width * height)));
  if (scale < 1) return pictureAt(bytes, { width: Math.floor(width * scale), height: Math.floor(height * scale) });
  return decode(openPicture(bytes));
}

async function decode(image: Sharp): Promise<LayerPicture> {
  const { data, info } = await image.toColourspace('srgb').raw().toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  if (channels === 3) return { pixels: data, alpha: null, width, height };
  const alpha = new Uint8Array(width * height);
  const pixels = new Uint8Array(alpha.length * 3);
  for (let i = 0; i < alpha.length; i += 1) {
    for (let channel = 0; channel < 3; channel += 1) pixels[i * 3 + channel] = data[i * 4 + channel] ?? 0;
    alpha[i] = data[i * 4 + 3] ?? 0;
  }
  // Many opaque PNG files have an alpha channel, which would make merging layers slower.
  const isOpaque = alpha.every((value) => value === 255);
  return { pixels, alpha: isOpaque ? null : alpha, width, height };
}

/** One byte for each pixel. Transparent areas count as black. */
export async function readGrayPixels(bytes: Uint8Array, { width, height }: PixelSize): Promise<Uint8Array> {
  const gray = openPicture(bytes)
    .flatten({ background: 'black' })
    .resize({ width, height, fit: 'fill', kernel: 'cubic' })
    .grayscale()
    .extractChannel(0);
  return gray.raw().toBuffer();
}

/** Stretches the pixels to the target size. */
export function grayPng(pixels: Uint8Array, size: PixelSize, target: PixelSize): Promise<Uint8Array> {
  const gray = sharp(pixels, { raw: { ...size, channels: 1 } }).resize({ ...target, fit: 'fill', kernel: 'cubic' });
  return gray.toColourspace('b-w').png().toBuffer();
}
