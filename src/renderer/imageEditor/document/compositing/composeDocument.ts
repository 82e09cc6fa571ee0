import type { ImageDocument, ImageLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import type { ReducedLayers } from '../reducedLayers.ts';
import { type Canvas, createCanvas, penOf, type SurfaceStore } from '../surfaces.ts';
import { createCanvasPool } from './context.ts';
import { renderLayers } from './renderLayers.ts';

interface ComposeOptions {
  /** The scale of the output; 1 is the full size. */
  scale?: number;
  /** Draws these layers instead of all layers of the document. */
  layers?: readonly ImageLayer[];
  /** Smaller copies of the layers, which make it much faster to draw a large document at a small size. */
  reduced?: ReducedLayers;
}

/** Draws the document as a single picture. */
export function composeDocument(
  { width, height, layers: all }: ImageDocument,
  surfaces: SurfaceStore,
  { scale = 1, layers = all, reduced }: ComposeOptions = {},
): Canvas {
  const size = { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
  const output = createCanvas(size.width, size.height);
  const pool = createCanvasPool(size, createCanvas);
  renderLayers(penOf(output), layers, {
    ...size,
    scale,
    left: 0,
    top: 0,
    surfaces,
    pool,
    createCanvas,
    ...(reduced && { reduced: reduced.pick }),
  });
  return output;
}
