/**
 * Converts images to forms that a PDF can contain. The browser copies JPEG files into a PDF, but writes the pixels of all
 * other images, which takes long and makes the file many times larger.
 */

import { isOpaque } from '../../../board/assets/isOpaque.ts';

/** Other images than WebP are only converted if they have more bytes than this. The difference is not visible in print. */
const LARGE_IMAGE = 2 * 1024 * 1024;
const WEBP = 'image/webp';
const QUALITY = 0.9;
/** Sides of the smaller copies that color the surroundings of a transparent image, in pixels. */
const BLURRED_SIDES = [64, 4];

export interface PrintedImage {
  file: Blob;
  /** An image whose opacity is that of the original, because JPEG files have no transparency. */
  mask?: Blob;
}

/** The image gets `width` pixels, and a height that fits. */
export async function printedImage({ image, width }: { image: Blob; width: number }): Promise<PrintedImage> {
  if (image.size <= LARGE_IMAGE && image.type !== WEBP) return { file: image };
  const bitmap = await createImageBitmap(image, { resizeWidth: width, resizeQuality: 'high' });
  try {
    const [surface, pen] = surfaceOf(bitmap);
    pen.drawImage(bitmap, 0, 0);
    if (isOpaque(pen)) {
      const file = await surface.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
      return { file: file.size < image.size || image.type === WEBP ? file : image };
    }
    fillSurroundings(pen, bitmap);
    return {
      file: await surface.convertToBlob({ type: 'image/jpeg', quality: QUALITY }),
      mask: await opacityOf(bitmap),
    };
  } finally {
    bitmap.close();
  }
}

/** Returns the definition of an image that `<use>` elements refer to. `size` is its `width` and `height` attributes. */
export function imageDefinition(id: string, size: string, { file, mask }: { file: string; mask?: string }): string {
  const image = (address: string, attributes = '') => `<image ${attributes}xlink:href="${address}" ${size}></image>`;
  if (!mask) return image(file, `id="${id}" `);
  // The browser would draw a mask by luminance pixel by pixel.
  const area = `maskUnits="userSpaceOnUse" x="0" y="0" ${size} style="mask-type:alpha"`;
  return `<mask id="${id}-mask" ${area}>${image(mask)}</mask><g id="${id}" mask="url(#${id}-mask)">${image(file)}</g>`;
}

function surfaceOf({ width, height }: ImageBitmap): [OffscreenCanvas, OffscreenCanvasRenderingContext2D] {
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('The browser has no memory for an image.');
  return [surface, pen];
}

/** Continues the colors beyond the edges. Otherwise, the compression would add a dark line along them. */
function fillSurroundings(pen: OffscreenCanvasRenderingContext2D, bitmap: ImageBitmap): void {
  const { width, height } = pen.canvas;
  pen.globalCompositeOperation = 'destination-over';
  for (const side of BLURRED_SIDES) {
    const small = new OffscreenCanvas(side, side);
    const smallPen = small.getContext('2d');
    if (!smallPen) continue;
    smallPen.imageSmoothingQuality = 'high';
    smallPen.drawImage(bitmap, 0, 0, side, side);
    pen.drawImage(small, 0, 0, width, height);
  }
  pen.fillStyle = '#fff';
  pen.fillRect(0, 0, width, height);
}

function opacityOf(bitmap: ImageBitmap): Promise<Blob> {
  const [surface, pen] = surfaceOf(bitmap);
  pen.drawImage(bitmap, 0, 0);
  pen.globalCompositeOperation = 'source-in';
  pen.fillRect(0, 0, surface.width, surface.height);
  return surface.convertToBlob({ type: 'image/png' });
}
