/** What drawing a document needs besides its layers. */
import type { Size } from '../../../../shared/board/model.ts';
import { type Canvas, type CanvasFactory, type Pen, penOf, type SurfaceStore } from '../surfaces.ts';
import type { AdjustmentCache } from './adjustmentLayers.ts';

export interface CanvasPool {
  /** Empty, and of the size of the output. */
  take(): Canvas;
  give(canvas: Canvas): void;
}

export interface CompositingContext extends Size {
  /** Output pixels for each pixel of the document. */
  scale: number;
  /** Where the output starts, in output pixels. Not 0 if only a part of the document is drawn. */
  left: number;
  top: number;
  surfaces: SurfaceStore;
  pool: CanvasPool;
  createCanvas: CanvasFactory;
  /** Smaller copies of large layers, for drawing them small. */
  reduced?: (layerId: string, canvas: Canvas, scale: number) => Canvas;
  /** Layers that are not drawn, whatever the document says. */
  hidden?: ReadonlySet<string> | undefined;
  /** Moves, scales or turns layers without a change of the document. In pixels of the document. */
  transforms?: ReadonlyMap<string, DOMMatrix> | undefined;
  /** The transforms of the layer that is drawn and of its groups. */
  matrix?: DOMMatrix;
  /** Keeps adjusted colors between two renderings of the same size. */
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

/** Lends a canvas to `use`, and takes it back. */
export function withCanvas(context: CompositingContext, use: (canvas: Canvas, pen: Pen) => void): void {
  const canvas = context.pool.take();
  try {
    use(canvas, penOf(canvas));
  } finally {
    context.pool.give(canvas);
  }
}

/** Lets `draw` use pixels of the document. */
export function inDocumentPixels(pen: Pen, { scale, left, top, matrix }: CompositingContext, draw: () => void): void {
  pen.save();
  pen.setTransform(scale, 0, 0, scale, -left, -top);
  if (matrix) pen.transform(matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f);
  draw();
  pen.restore();
}
