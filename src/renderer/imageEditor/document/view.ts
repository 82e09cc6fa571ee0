/**
 * Draws a document on a canvas. Only changed parts are redrawn, using copies of the layers that are not much larger
 * than on the screen. Drawing ten layers of 24 megapixels for each brush stroke would take seconds.
 */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { AdjustmentCache } from './compositing/adjustmentLayers.ts';
import {
  type CanvasPool,
  type CompositingContext,
  createCanvasPool,
  type TransformedPixels,
} from './compositing/context.ts';
import { renderLayers } from './compositing/renderLayers.ts';
import type { EditorDocument } from './editorDocument.ts';
import { type Canvas, createCanvas, penOf } from './surfaces.ts';

export interface Viewport {
  /** The document coordinate at the upper left corner of the canvas. */
  x: number;
  y: number;
  /** The number of canvas pixels for each pixel of the document. */
  zoom: number;
}

/** For tools that preview a change before it is applied. */
export interface ViewOptions {
  /** Layers that are not drawn. */
  hidden?: ReadonlySet<string>;
  /** Temporary transforms of layers and groups, in document pixels. */
  transforms?: ReadonlyMap<string, DOMMatrix>;
  movedPixels?: TransformedPixels | undefined;
}

export interface DocumentView {
  /** Draws everything that has changed since the last call. No other code may draw on this canvas. */
  draw(canvas: HTMLCanvasElement | Canvas, viewport: Viewport, options?: ViewOptions): void;
  /** Adds a listener that is called when the view must be redrawn. Returns the function that removes it. */
  onChange(listener: () => void): () => void;
  close(): void;
}

/** The redrawn area is rounded to multiples of this size, so that the same canvases can be reused. */
const STEP = 256;

export function createDocumentView({ state, surfaces, reduced, onPixels }: EditorDocument): DocumentView {
  const listeners = new Set<() => void>();
  const pools = new Map<string, CanvasPool>();
  let cache: AdjustmentCache = new Map();
  /** The area that must be redrawn, in document pixels. */
  let stale: Rect | 'all' = 'all';
  let shown = '';
  let hadOptions = false;

  const stop = onPixels(({ area }) => {
    if (area?.width === 0) return;
    if (area === null) stale = 'all';
    else if (stale !== 'all') stale = unionOf(stale.width > 0 ? [stale, area] : [area]) ?? area;
    for (const listener of listeners) listener();
  });

  function render(
    canvas: HTMLCanvasElement | Canvas,
    { x, y, zoom }: Viewport,
    area: Rect,
    options: Pick<CompositingContext, 'hidden' | 'transforms' | 'movedPixels' | 'cache'>,
  ): void {
    const { width, height } = area;
    const key = `${width}x${height}`;
    const pool = pools.get(key) ?? createCanvasPool({ width, height }, createCanvas);
    pools.set(key, pool);
    const drawn = pool.take();
    const { doc } = state.getState();
    const [left, top] = [Math.round(x * zoom) + area.x, Math.round(y * zoom) + area.y];
    renderLayers(penOf(drawn), doc.layers, {
      width,
      height,
      scale: zoom,
      left,
      top,
      surfaces,
      pool,
      createCanvas,
      reduced: reduced.pick,
      ...options,
    });
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D | null;
    if (!pen) return;
    pen.save();
    pen.beginPath();
    // Clip to the document, because layers can be larger.
    pen.rect(-Math.round(x * zoom), -Math.round(y * zoom), Math.round(doc.width * zoom), Math.round(doc.height * zoom));
    pen.clip();
    pen.clearRect(area.x, area.y, width, height);
    pen.drawImage(drawn, area.x, area.y);
    pen.restore();
    pool.give(drawn);
  }

  return {
    draw(canvas, viewport, { hidden, transforms, movedPixels } = {}) {
      const { width, height } = canvas;
      const { doc } = state.getState();
      const key = `${width}x${height}:${JSON.stringify(viewport)}:${doc.width}x${doc.height}`;
      if (key !== shown) {
        stale = 'all';
        if (!shown.startsWith(`${width}x${height}:`)) pools.clear();
        (canvas.getContext('2d') as CanvasRenderingContext2D | null)?.clearRect(0, 0, width, height);
      }
      const hasOptions = Boolean(hidden?.size || transforms?.size || movedPixels);
      if (hasOptions || hadOptions) stale = 'all';
      hadOptions = hasOptions;
      const area = stale === 'all' ? { x: 0, y: 0, width, height } : onCanvas(stale, viewport, { width, height });
      const keepsColors = stale === 'all' && !hasOptions;
      shown = key;
      stale = { x: 0, y: 0, width: 0, height: 0 };
      if (area && width > 0 && height > 0) {
        render(canvas, viewport, area, { hidden, transforms, movedPixels, ...(keepsColors && { cache }) });
      }
    },
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    close() {
      stop();
      listeners.clear();
      pools.clear();
      cache = new Map();
    },
  };
}

/** Returns the changed area in canvas pixels, rounded up to whole steps. */
function onCanvas(stale: Rect, { x, y, zoom }: Viewport, canvas: { width: number; height: number }): Rect | null {
  if (stale.width <= 0) return null;
  const snap = (value: number, round: (value: number) => number) => round(value / STEP) * STEP;
  const left = Math.max(0, snap((stale.x - x) * zoom - 2, Math.floor));
  const top = Math.max(0, snap((stale.y - y) * zoom - 2, Math.floor));
  const right = Math.min(canvas.width, snap((stale.x + stale.width - x) * zoom + 2, Math.ceil));
  const bottom = Math.min(canvas.height, snap((stale.y + stale.height - y) * zoom + 2, Math.ceil));
  return right > left && bottom > top ? { x: left, y: top, width: right - left, height: bottom - top } : null;
}
