/**
 * Image functions for requests in preparation. They work on bytes, because encoding images as text would block the
 * event loop.
 */
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import type { ImageRect, ImageSize } from '../../../../shared/ai/standardAspectGeometry.ts';
import { INPUT_PIXEL_LIMIT, imageWork, loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';

export interface Picture {
  data: Uint8Array;
  mime: string;
}

type OpenPicture = Awaited<ReturnType<typeof openPicture>>;

const TRANSPARENT = { r: 0, g: 0, b: 0, alpha: 0 };

export async function openPicture(data: Uint8Array) {
  const sharp = await loadImageLibrary();
  return sharp(data, { limitInputPixels: INPUT_PIXEL_LIMIT });
}

/** Returns the size after the EXIF orientation is applied, or null if the data is not an image. */
export async function orientedSizeOf(data: Uint8Array): Promise<PixelSize | null> {
  try {
    const { autoOrient } = await (await openPicture(data)).metadata();
    return autoOrient.width > 0 && autoOrient.height > 0 ? autoOrient : null;
  } catch {
    return null;
  }
}

/** Applies the EXIF orientation. Images without one are returned unchanged. */
export async function applyExifOrientation(picture: Picture): Promise<Picture> {
  const opened = await openPicture(picture.data);
  const { orientation = 1 } = await opened.metadata();
  return orientation === 1 ? picture : { data: await pngOf(opened.autoOrient()), mime: 'image/png' };
}

/** The rectangle may be larger than a tiny image, because it has an exact aspect ratio. */
export async function cropAndResize(data: Uint8Array, rect: ImageRect, size: ImageSize): Promise<Uint8Array> {
  const picture = await openPicture(data);
  const whole = await picture.metadata();
  const [left, width] = clampedSide(rect.x, rect.width, whole.width);
  const [top, height] = clampedSide(rect.y, rect.height, whole.height);
  return pngOf(resizedTo(picture.extract({ left, top, width, height }), size));
}

function clampedSide(start: number, length: number, whole: number): [start: number, length: number] {
  const from = Math.min(start, whole - 1);
  return [from, Math.min(length, whole - from)];
}

/** Stretches the image to the rectangle. The rest of the canvas is transparent or repeats the edge of the image. */
export async function placePicture(
  data: Uint8Array,
  { x, y, width, height }: ImageRect,
  canvas: ImageSize,
  border: 'edge-repeat' | 'transparent',
): Promise<Uint8Array> {
  const picture = resizedTo(await openPicture(data), { width, height });
  const sides = { left: x, top: y, right: canvas.width - x - width, bottom: canvas.height - y - height };
  if (border === 'edge-repeat') return pngOf(picture.extend({ ...sides, extendWith: 'copy' }));
  return pngOf(picture.ensureAlpha().extend({ ...sides, background: TRANSPARENT }));
}

export async function resizePicture(data: Uint8Array, size: ImageSize): Promise<Uint8Array> {
  return pngOf(resizedTo(await openPicture(data), size));
}

export function pngOf(picture: OpenPicture): Promise<Uint8Array> {
  return imageWork.run(() => picture.png().toBuffer());
}

function resizedTo(picture: OpenPicture, { width, height }: ImageSize): OpenPicture {
  return picture.resize({ width, height, fit: 'fill', kernel: 'lanczos3' });
}
