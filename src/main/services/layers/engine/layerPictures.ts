/** Reads the images of layers with their EXIF orientation applied and without transparency. */
import sharp, { type Sharp } from 'sharp';
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import { MAX_FRAME_PIXELS } from '../../../../shared/layers/layerStack.ts';
import { INPUT_PIXEL_LIMIT } from '../../file/assets/images/imageLibrary.ts';

export interface RgbPicture extends PixelSize {
  /** Three bytes for each pixel, row by row. */
  pixels: Uint8Array;
}

/**
 * The only place where the layer engine opens images. It limits their size, because a small file can contain an image
 * that fills the memory.
 */
export function openPicture(bytes: Uint8Array): Sharp {
  return sharp(bytes, { limitInputPixels: INPUT_PIXEL_LIMIT }).autoOrient();
}

export async function uprightSize(bytes: Uint8Array): Promise<PixelSize> {
  const { autoOrient } = await openPicture(bytes).metadata();
  return { width: autoOrient.width, height: autoOrient.height };
}

/** Stretches the image to exactly this size. */
export async function rgbAt(bytes: Uint8Array, { width, height }: PixelSize): Promise<RgbPicture> {
  const resized = openPicture(bytes).removeAlpha().resize({ width, height, fit: 'fill', kernel: 'lanczos3' });
  return { pixels: await resized.toColourspace('srgb').raw().toBuffer(), width, height };
}

/**
 * Keeps the image's own size. A result that is larger than any frame is scaled down, because it would fill the memory.
 */
export async function rgbOf(bytes: Uint8Array): Promise<RgbPicture> {
  const { width, height } = await uprightSize(bytes);
  const scale = Math.min(1, Math.sqrt(MAX_FRAME_PIXELS / (width * height)));
  if (scale < 1) return rgbAt(bytes, { width: Math.floor(width * scale), height: Math.floor(height * scale) });
  const decoded = openPicture(bytes).removeAlpha().toColourspace('srgb').raw();
  return { pixels: await decoded.toBuffer(), width, height };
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
