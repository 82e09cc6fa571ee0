import { MAX_TOUR_PANORAMA_MEGAPIXELS } from '../../../../shared/limits.ts';
import { drawPicture } from '../../../board/nodes/picture/drawPicture.ts';

/** The size of the largest version that visitors see, so a smaller copy looks the same to them. */
const LARGEST_SHOWN_PIXELS = 8192 * 4096;
const QUALITY = 0.95;

/**
 * Returns a smaller copy of a panorama that has too many pixels for the import, or null for other files. Many 360°
 * cameras take photos of 60 or 72 megapixels.
 */
export async function shrinkLargePanorama(file: Blob): Promise<Uint8Array | null> {
  const whole = await createImageBitmap(file).catch(() => null); // Not an image.
  if (!whole) return null;
  const pixels = whole.width * whole.height;
  const scale = Math.sqrt(LARGEST_SHOWN_PIXELS / pixels);
  const size = { resizeWidth: Math.round(whole.width * scale), resizeHeight: Math.round(whole.height * scale) };
  const isLarge = pixels > MAX_TOUR_PANORAMA_MEGAPIXELS * 1024 ** 2;
  const image = isLarge ? await createImageBitmap(whole, { ...size, resizeQuality: 'high' }) : null;
  whole.close();
  if (!image) return null;
  const surface = drawPicture(image, 0);
  image.close();
  const smaller = await surface.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
  return new Uint8Array(await smaller.arrayBuffer());
}
