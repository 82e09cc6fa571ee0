/**
 * Scales images down to the size at which a page shows them. A board may contain photos of many megabytes that are
 * shown small.
 */
import type { Size } from '../../../shared/board/model.ts';
import { dataUrlOf } from '../assets/dataUrlOf.ts';
import { isOpaque } from '../assets/isOpaque.ts';

type Picture = HTMLImageElement | HTMLCanvasElement;

const QUALITY = 0.88;

export function picturesIn(element: HTMLElement): Picture[] {
  return [...element.querySelectorAll<Picture>('img, canvas')];
}

/**
 * Returns the image as a data URL, because an exported page can't load external files. An image that could not be loaded,
 * such as the preview of slides, only leaves a gap. Otherwise, the frame could not be exported at all.
 */
export async function printedPicture(shown: Picture, density: number): Promise<HTMLElement> {
  const { width, height } = naturalSizeOf(shown);
  if (!width || !height) {
    const gap = document.createElement('div');
    gap.dataset.missingPicture = '';
    return gap;
  }
  const image = new Image();
  image.className = shown.className;
  image.style.cssText = shown.style.cssText;
  image.src = await dataUrlOf(await encodePicture(shown, density));
  return image;
}

async function encodePicture(shown: Picture, density: number): Promise<Blob> {
  const natural = naturalSizeOf(shown);
  const needed = density * Math.max(shown.clientWidth / natural.width, shown.clientHeight / natural.height);
  const [width, height] = [natural.width, natural.height].map((side) => Math.ceil(side * Math.min(1, needed)) || 1);
  const surface = new OffscreenCanvas(width ?? 1, height ?? 1);
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('This window cannot draw');
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(shown, 0, 0, surface.width, surface.height);
  return surface.convertToBlob(isOpaque(pen) ? { type: 'image/jpeg', quality: QUALITY } : { type: 'image/png' });
}

export function naturalSizeOf(shown: Picture): Size {
  return shown instanceof HTMLImageElement ? { width: shown.naturalWidth, height: shown.naturalHeight } : shown;
}
