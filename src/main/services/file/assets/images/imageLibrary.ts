/**
 * Loads the image library when it is first needed, because it would slow down the start more than most other modules
 * together.
 */
import type sharp from 'sharp';
import { createPermits } from '../../../../../shared/async/permits.ts';

export type ImageLibrary = typeof sharp;

/**
 * The largest square that WebP supports. Always use this limit when decoding, because a small file can contain a huge
 * image.
 */
export const INPUT_PIXEL_LIMIT = 16_383 * 16_383;

/**
 * Limits slow image operations. Each one occupies one of the four threads that also read and write files, and a save
 * must not wait for other images.
 */
export const imageWork = createPermits(2);

let loading: Promise<ImageLibrary> | null = null;

export function loadImageLibrary(): Promise<ImageLibrary> {
  loading ??= importLibrary();
  return loading;
}

/**
 * Turns off the library's own cache. The program hardly ever repeats an operation on the same file, so the cache would
 * only fill 50 MB. It also keeps files open, which can't be moved on Windows then.
 */
async function importLibrary(): Promise<ImageLibrary> {
  const { default: sharp } = await import('sharp');
  sharp.cache(false);
  return sharp;
}
