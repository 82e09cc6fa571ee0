/**
 * Creates copies of images in the size in which a window shows them, so that the window need not load and decode
 * photographs of many megapixels.
 */
import { createPermits } from '../../../../../shared/async/permits.ts';
import { INPUT_PIXEL_LIMIT, loadImageLibrary } from './imageLibrary.ts';

export interface ScaledDownImage {
  buffer: Uint8Array;
  mimeType: 'image/jpeg' | 'image/webp';
  width: number;
  height: number;
}

/** Separate from the slow image operations, because a user is waiting for these short ones. */
const permits = createPermits(2);
const WEB_FORMATS: readonly string[] = ['jpeg', 'png', 'webp'];
/** Animated images have several pages, and a copy would not be animated. */
const MOVING_FORMATS: readonly string[] = ['gif', 'webp'];
/** A smaller file needs no copy. */
const LIGHT_BYTES = 3 * 1024 * 1024;
const QUALITY = 85;

/** Returns null if the image should be shown unchanged, or if only a window can read it. */
export async function scaleDownImage(source: Uint8Array, longestSide: number): Promise<ScaledDownImage | null> {
  try {
    const sharp = await loadImageLibrary();
    const image = sharp(source, { limitInputPixels: INPUT_PIXEL_LIMIT, failOn: 'none' });
    const { width, height, format: sourceFormat, hasAlpha, pages = 1 } = await image.metadata();
    if (pages > 1 && MOVING_FORMATS.includes(sourceFormat)) return null;
    const isSmall = Math.max(width, height) <= longestSide && source.length <= LIGHT_BYTES;
    if (isSmall && WEB_FORMATS.includes(sourceFormat)) return null;
    const box = { width: longestSide, height: longestSide, fit: 'inside', withoutEnlargement: true } as const;
    // Encoding JPEG is ten times as fast as WebP.
    const format = hasAlpha ? 'webp' : 'jpeg';
    const smaller = image.autoOrient().resize(box).toFormat(format, { quality: QUALITY });
    const { data: buffer, info } = await permits.run(() => smaller.toBuffer({ resolveWithObject: true }));
    return { buffer, mimeType: `image/${format}`, width: info.width, height: info.height };
  } catch {
    return null;
  }
}
