import { pixelsOf, type Region, WHOLE_PICTURE } from '../../stage/region.ts';
import type { NodePicture } from './pictureOf.ts';

/** Draws an image with its rotation, and optionally only a part of it. */
export function drawPicture(
  image: ImageBitmap | OffscreenCanvas,
  turns: NodePicture['turns'],
  region: Region = WHOLE_PICTURE,
): OffscreenCanvas {
  const { width, height } = image;
  const turned = turns % 2 ? { width: height, height: width } : { width, height };
  const part = pixelsOf(region, turned);
  const surface = new OffscreenCanvas(part.width, part.height);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  pen.translate(turned.width / 2 - part.x, turned.height / 2 - part.y);
  pen.rotate((turns * Math.PI) / 2);
  pen.drawImage(image, -width / 2, -height / 2);
  return surface;
}
