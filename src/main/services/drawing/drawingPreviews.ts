/** Previews of pages, so that lists and boards can show documents without opening them. */
import { assertSourceSize } from '../../../shared/drawing/sourcePictures.ts';
import { imageWork, loadImageLibrary } from '../file/assets/images/imageLibrary.ts';
import { decodeSourceDataUrl } from './sourceDataUrl.ts';

export const DRAWING_PREVIEW_MAX_EDGE = 512;
export const DRAWING_PREVIEW_WEBP_QUALITY = 80;
export const DRAWING_PREVIEW_MAX_PIXELS = 40_000_000;

/** A data URL or the bytes of an image. */
export type PreviewSource = string | Uint8Array;

/** Returns a small WebP image. */
export async function createDrawingPreview(source: PreviewSource): Promise<Uint8Array> {
  const bytes = typeof source === 'string' ? (await decodeSourceDataUrl(source)).bytes : source;
  assertSourceSize(bytes.length);
  const openImage = await loadImageLibrary();
  const image = openImage(bytes, { limitInputPixels: DRAWING_PREVIEW_MAX_PIXELS })
    .autoOrient()
    .resize({
      width: DRAWING_PREVIEW_MAX_EDGE,
      height: DRAWING_PREVIEW_MAX_EDGE,
      fit: 'inside',
      withoutEnlargement: true,
    })
    .webp({ quality: DRAWING_PREVIEW_WEBP_QUALITY });
  return imageWork.run(() => image.toBuffer());
}
