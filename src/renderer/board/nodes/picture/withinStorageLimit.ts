/** Makes edited images small enough for the storage, which refuses larger files. */
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { drawPicture } from './drawPicture.ts';

const QUALITY = 0.92;

/** Converts an image to WebP if it is too large. It keeps its full size and its transparency. */
export async function withinStorageLimit(picture: Blob): Promise<Blob> {
  if (picture.size <= MAX_ASSET_BYTES) return picture;
  const image = await createImageBitmap(picture);
  const surface = drawPicture(image, 0);
  image.close();
  return surface.convertToBlob({ type: 'image/webp', quality: QUALITY });
}

/** Scales an image down if it is too large and must stay a PNG. */
export async function pngWithinStorageLimit(picture: Blob): Promise<Blob> {
  if (picture.size <= MAX_ASSET_BYTES) return picture;
  const whole = await createImageBitmap(picture);
  // Each pixel of a smaller image takes slightly more space.
  const scale = 0.9 * Math.sqrt(MAX_ASSET_BYTES / picture.size);
  const size = { resizeWidth: Math.floor(whole.width * scale), resizeHeight: Math.floor(whole.height * scale) };
  const image = await createImageBitmap(whole, { ...size, resizeQuality: 'high' });
  whole.close();
  const surface = drawPicture(image, 0);
  image.close();
  return pngWithinStorageLimit(await surface.convertToBlob({ type: 'image/png' }));
}
