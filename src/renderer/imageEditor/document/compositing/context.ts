/** The shared parameters for drawing a document. */
import type { Size } from '../../../../shared/board/model.ts';
import type { Matrix } from '../../../../shared/imageEditor/imageDocument.ts';
import type { SelectedPixels } from '../selectedPixels.ts';
import { type Canvas, type CanvasFactory, type Pen, penOf, type SurfaceStore } from '../surfaces.ts';
import type { AdjustmentCache } from './adjustmentLayers.ts';

export interface CanvasPool {
  /** Returns an empty canvas in the size of the output. */
  take(): Canvas;
  give(canvas: Canvas): void;
}

export interface TransformedPixels extends SelectedPixels {
  matrix: Matrix;
}

export interface CompositingContext extends Size {
  /** The number of output pixels for each pixel of the document. */
  scale: number;
  /**
   * The position of the output in the whole picture, in output pixels. It is not 0 if only a part of the document is
   * drawn.
   */
  left: number;
  top: number;
  surfaces: SurfaceStore;
  pool: CanvasPool;
  createCanvas: CanvasFactory;
  /** Returns a smaller copy of a large layer, for drawing it at a small size. */
  reduced?: (layerId: string, canvas: Canvas, scale: number) => Canvas;
  /** Layers that are not drawn, even if they are visible in the document. */
  hidden?: ReadonlySet<string> | undefined;
  /** Moves, scales or rotates layers without changing the document, in document pixels. */
  transforms?: ReadonlyMap<string, DOMMatrix> | undefined;
  /** Selected pixels that are transformed without the rest of their layer. */
  movedPixels?: TransformedPixels | undefined;
  /** The combined transforms of the current layer and its groups. */
  matrix?: DOMMatrix;
  /** Caches adjusted colors between two renderings of the same size. */
  cache?: AdjustmentCache;
}

const MAX_POOLED = 8;

export function createCanvasPool(size: Size, createCanvas: CanvasFactory): CanvasPool {
  const free: Canvas[] = [];
  return {
    take() {
      const canvas = free.pop();
      if (!canvas) return createCanvas(size.width, size.height);
      const pen = penOf(canvas);
      pen.reset();
      return canvas;
    },
    give(canvas) {
      if (free.length < MAX_POOLED) free.push(canvas);
    },
  };
}

/** Passes a canvas from the pool to `use`, and returns it to the pool afterwards. */
export function withCanvas(context: CompositingContext, use: (canvas: Canvas, pen: Pen) => void): void {
  const canvas = context.pool.take();
  try {
    use(canvas, penOf(canvas));
  } finally {
    context.pool.give(canvas);
  }
}

/** Sets up the coordinates so that `draw` can use document pixels. */
export function inDocumentPixels(pen: Pen, { scale, left, top, matrix }: CompositingContext, draw: () => void): void {
  pen.save();
  pen.setTransform(scale, 0, 0, scale, -left, -top);
  if (matrix) pen.transform(matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f);
  draw();
  pen.restore();
}
