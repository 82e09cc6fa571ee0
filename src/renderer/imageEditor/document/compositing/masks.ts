import type { Size } from '../../../../shared/board/model.ts';
import type { ImageLayer, LayerMask } from '../../../../shared/imageEditor/imageDocument.ts';
import { type Canvas, type CanvasFactory, type Pen, penOf, type Surfaces } from '../surfaces.ts';
import { type CompositingContext, inDocumentPixels, withCanvas } from './context.ts';

/**
 * Returns the mask as an alpha channel, or null if there is no mask. Only the parts that were painted since the last
 * call are converted again.
 */
export function maskAlphaCanvas(entry: Surfaces, createCanvas: CanvasFactory, wanted?: Size): Canvas | null {
  const { maskCanvas, maskVersion, maskStale } = entry;
  if (!maskCanvas) return null;
  const size = wanted ?? maskCanvas;
  const [width, height] = [Math.max(1, Math.round(size.width)), Math.max(1, Math.round(size.height))];
  const key = `${maskVersion}:${width}x${height}`;
  if (entry.maskAlpha && entry.maskAlphaKey === key && !maskStale) return entry.maskAlpha;

  const isSameSize = entry.maskAlpha?.width === width && entry.maskAlpha.height === height;
  const alpha = isSameSize && entry.maskAlpha ? entry.maskAlpha : createCanvas(width, height);
  const isPart = entry.maskAlphaKey === key && maskStale;
  const [scaleX, scaleY] = [width / maskCanvas.width, height / maskCanvas.height];
  const left = isPart ? Math.max(0, Math.floor(maskStale.x * scaleX) - 1) : 0;
  const top = isPart ? Math.max(0, Math.floor(maskStale.y * scaleY) - 1) : 0;
  const right = isPart ? Math.min(width, Math.ceil((maskStale.x + maskStale.width) * scaleX) + 1) : width;
  const bottom = isPart ? Math.min(height, Math.ceil((maskStale.y + maskStale.height) * scaleY) + 1) : height;
  if (right > left && bottom > top) {
    const pen = penOf(alpha);
    pen.save();
    pen.beginPath();
    pen.rect(left, top, right - left, bottom - top);
    pen.clip();
    pen.clearRect(left, top, right - left, bottom - top);
    pen.drawImage(maskCanvas, 0, 0, width, height);
    pen.restore();
    for (let row = top; row < bottom; row += BAND) {
      const image = pen.getImageData(left, row, right - left, Math.min(BAND, bottom - row));
      const pixels = new Uint32Array(image.data.buffer);
      // In each 32-bit value, the lowest byte is red and the highest byte is alpha.
      for (let at = 0; at < pixels.length; at += 1) pixels[at] = ((pixels[at] ?? 0) & 255) << 24;
      pen.putImageData(image, left, row);
    }
  }
  entry.maskAlpha = alpha;
  entry.maskAlphaKey = key;
  delete entry.maskStale;
  return alpha;
}

/** The number of rows that are converted at a time, to limit the memory. */
const BAND = 1024;

export function enabledMaskOf({ mask }: ImageLayer): LayerMask | null {
  return mask?.enabled ? mask : null;
}

/** Removes everything that the mask hides. The canvas must have the size of the output. */
export function applyLayerMask(canvas: Canvas, layer: ImageLayer, context: CompositingContext): void {
  withCanvas(context, (scratch, pen) => {
    drawMask(pen, layer, context);
    const target = penOf(canvas);
    target.save();
    target.globalCompositeOperation = 'destination-in';
    target.drawImage(scratch, 0, 0);
    target.restore();
  });
}

/** Draws the mask: opaque where the layer is visible. */
export function drawMask(pen: Pen, { id, mask }: ImageLayer, context: CompositingContext): void {
  const { scale, width, height, surfaces, createCanvas } = context;
  const { x = 0, y = 0, width: boxWidth = 0, height: boxHeight = 0, fill = 255 } = mask ?? {};
  const hasBox = boxWidth > 0 && boxHeight > 0;
  if (fill === 255) {
    pen.fillRect(0, 0, width, height);
    if (hasBox) inDocumentPixels(pen, context, () => pen.clearRect(x, y, boxWidth, boxHeight));
  }
  const entry = surfaces.get(id);
  if (!hasBox || !entry?.maskCanvas) return;
  // Masks are only scaled down here. `drawImage` enlarges them, because at a high zoom the enlarged mask would not fit
  // in memory.
  const shrink = Math.min(1, (boxWidth * scale) / entry.maskCanvas.width);
  const size = { width: entry.maskCanvas.width * shrink, height: entry.maskCanvas.height * shrink };
  const alpha = maskAlphaCanvas(entry, createCanvas, size);
  if (alpha) inDocumentPixels(pen, context, () => pen.drawImage(alpha, x, y, boxWidth, boxHeight));
}
