/** The selected pixels of a layer while they are transformed. The rest of the layer stays as it is. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { type Selection, selectionOutlinePath } from './selection.ts';
import type { Canvas, Pen } from './surfaces.ts';

export interface SelectedPixels {
  layerId: string;
  selection: Selection;
  canvas: Canvas;
  /** The position of the canvas before the transform. */
  box: Rect;
}

/** Removes the pixels from their old place and draws them at the new one. The pen must use document pixels. */
export function drawTransformedPixels(pen: Pen, { selection, canvas, box }: SelectedPixels, matrix: Matrix): void {
  pen.save();
  pen.globalCompositeOperation = 'destination-out';
  pen.fill(new Path2D(selectionOutlinePath(selection)));
  pen.restore();
  pen.save();
  pen.transform(...matrix);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(canvas, box.x, box.y);
  pen.restore();
}
