/**
 * Creates copies of images in the size in which a window shows them, so that the window need not load and decode
 * photographs of many megapixels.
 *
 * A copy must look like the file itself, because a window shows both, depending on the zoom. New images are converted
 * when they are imported; these functions also handle CMYK photos and WebP orientations that were stored before.
 */
import { hasUnstableAppearance } from '../../../../../shared/assets/imageAppearance.ts';
import { createPermits } from '../../../../../shared/async/permits.ts';
import { INPUT_PIXEL_LIMIT, loadImageLibrary } from './imageLibrary.ts';
import { withTiffColors } from './tiffColors.ts';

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
const FULL_SIZE_QUALITY = 95;

/** Returns null if the image should be shown unchanged, or if only a window can read it. */
export async function scaleDownImage(source: Uint8Array, longestSide: number): Promise<ScaledDownImage | null> {
  try {
    const sharp = await loadImageLibrary();
    const image = withTiffColors(sharp(source, { limitInputPixels: INPUT_PIXEL_LIMIT, failOn: 'none' }), source);
    const { width, height, format: sourceFormat, hasAlpha, space, pages = 1 } = await image.metadata();
    if (pages > 1 && MOVING_FORMATS.includes(sourceFormat)) return null;
    const isSmall = Math.max(width, height) <= longestSide && source.length <= LIGHT_BYTES;
    if (isSmall && WEB_FORMATS.includes(sourceFormat) && space !== 'cmyk') return null;
    const box = { width: longestSide, height: longestSide, fit: 'inside', withoutEnlargement: true } as const;
    // Encoding JPEG is ten times as fast as WebP.
    const format = hasAlpha ? 'webp' : 'jpeg';
    // Browsers ignore the orientation of WebP files.
    const upright = sourceFormat === 'webp' ? image : image.autoOrient();
    const smaller = upright.resize(box).toFormat(format, { quality: QUALITY });
    const { data: buffer, info } = await permits.run(() => smaller.toBuffer({ resolveWithObject: true }));
    return { buffer, mimeType: `image/${format}`, width: info.width, height: info.height };
  } catch {
    return null;
  }
}

/**
 * Returns whether the image has more pixels than any imported one. A file of 100 kilobytes can contain such an image, and a few
 * of them on a shared board would use up the memory of every window that shows them.
 */
export async function isTooLargeToShow(source: Uint8Array): Promise<boolean> {
  try {
    const sharp = await loadImageLibrary();
    const { width, height } = await sharp(source, { limitInputPixels: false }).metadata();
    return width * height > INPUT_PIXEL_LIMIT;
  } catch {
    return false; // A window may be able to read the file.
  }
}

/** Returns null if the file is no CMYK photo, so that the window can show it unchanged. */
export async function withBrowserColors(source: Uint8Array): Promise<ScaledDownImage | null> {
  const isJpeg = source[0] === 0xff && source[1] === 0xd8;
  if (!isJpeg || !(await hasUnstableAppearance((start, end) => source.subarray(start, end)))) return null;
  try {
    const sharp = await loadImageLibrary();
    const image = sharp(source, { limitInputPixels: INPUT_PIXEL_LIMIT, failOn: 'none' }).autoOrient();
    const converted = image.jpeg({ quality: FULL_SIZE_QUALITY, chromaSubsampling: '4:4:4' });
    const { data: buffer, info } = await permits.run(() => converted.toBuffer({ resolveWithObject: true }));
    return { buffer, mimeType: 'image/jpeg', width: info.width, height: info.height };
  } catch {
    return null;
  }
}
