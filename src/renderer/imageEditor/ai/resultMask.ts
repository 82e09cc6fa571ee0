/**
 * Creates masks with soft edges for the results of AI runs. A hard edge would be visible, because a result never has
 * exactly the colors of its source.
 */
import type { Size } from '../../../shared/board/model.ts';
import { type Canvas, createCanvas, type Pen, penOf } from '../document/surfaces.ts';
import { featherMask } from '../focusExtend/featherMask.ts';

/** Enough pixels for a soft edge. */
const LONGEST_SIDE = 1024;
/** The width of the soft edge, as a share of the longer side. */
const EDGE = 0.008;

/** Returns a mask with soft edges around the white areas of `mask`. */
export function softMask(mask: ImageBitmap): Canvas {
  return feathered(mask, (pen, { width, height }) => pen.drawImage(mask, 0, 0, width, height));
}

/** Returns a mask that shows the whole result and fades out at the edges of its frame. */
export function softFrame(size: Size): Canvas {
  return feathered(size, (pen, { width, height }, radius) => {
    pen.fillStyle = 'black';
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = 'white';
    pen.fillRect(radius, radius, width - 2 * radius, height - 2 * radius);
  });
}

function feathered(full: Size, draw: (pen: Pen, size: Size, radius: number) => void): Canvas {
  const scale = Math.min(1, LONGEST_SIDE / Math.max(full.width, full.height));
  const canvas = createCanvas(full.width * scale, full.height * scale);
  const { width, height } = canvas;
  const radius = Math.ceil(Math.max(width, height) * EDGE);
  const pen = penOf(canvas);
  draw(pen, { width, height }, radius);
  const image = pen.getImageData(0, 0, width, height);
  const gray = Uint8Array.from({ length: width * height }, (_, index) => image.data[index * 4] ?? 0);
  featherMask(gray, width, height, radius)?.forEach((value, index) => {
    image.data.fill(value, index * 4, index * 4 + 3);
  });
  pen.putImageData(image, 0, 0);
  return canvas;
}
