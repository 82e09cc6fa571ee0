/**
 * The layers as the canvas shows them: each one is drawn once at the size of the screen. A brush stroke then draws only its own
 * part again, however large the document is.
 */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { ImageLayer, LayerMask, RasterLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { type Canvas, createCanvas, penOf, type SurfaceField, type SurfaceStore } from '../document/surfaces.ts';
import type { ReducedSurfaces } from './reducedSurfaces.ts';

/** In pixels of the screen: where the corner of the document is, and how large a pixel of the document. */
export interface ScreenView {
  x: number;
  y: number;
  scale: number;
  width: number;
  height: number;
}

interface LayerView {
  canvas: Canvas;
  /** What it was drawn from. */
  source: Canvas;
  key: string;
  version: number;
}

/** Pixels of this scale and above are shown as squares. */
const SQUARES_FROM = 2;

export type LayerViews = ReturnType<typeof createLayerViews>;

export function createLayerViews(surfaces: SurfaceStore, reduced: ReducedSurfaces) {
  const views = new Map<string, LayerView>();

  /** Draws the layer anew if it has changed. `area` is what has changed in it, in pixels of the document. */
  function read(layer: ImageLayer, field: SurfaceField, view: ScreenView, area?: Rect): Canvas | null {
    const box = field === 'canvas' ? boxOf(layer) : boxOf(layer.mask);
    const entry = surfaces.get(layer.id);
    const source = entry?.[field];
    const id = `${layer.id}:${field}`;
    if (!entry || !source || !box) {
      views.delete(id);
      return null;
    }
    const version = field === 'canvas' ? entry.version : entry.maskVersion;
    const fill = field === 'maskCanvas' ? (layer.mask?.fill === 0 ? 'black' : 'white') : null;
    const key = [box.x, box.y, box.width, box.height, view.x, view.y, view.scale, fill].join();
    const known = views.get(id);
    const isSameSize = known?.canvas.width === view.width && known.canvas.height === view.height;
    const isCurrent = isSameSize && known.key === key && known.source === source;
    if (isCurrent && !area && known.version === version) return known.canvas;
    const canvas = isSameSize ? known.canvas : createCanvas(view.width, view.height);
    const part = isCurrent && area ? onScreen(area, view) : null;
    if (area) reduced.patch(source, version, toSource(area, box, source));
    draw(canvas, { source, box, version, fill }, view, part);
    views.set(id, { canvas, source, key, version });
    return canvas;
  }

  function draw(
    canvas: Canvas,
    drawn: { source: Canvas; box: Rect; version: number; fill: string | null },
    view: ScreenView,
    part: Rect | null,
  ): void {
    const { source, box, version, fill } = drawn;
    const { scale } = view;
    const pen = penOf(canvas);
    pen.save();
    if (part) {
      pen.beginPath();
      pen.rect(part.x, part.y, part.width, part.height);
      pen.clip();
    }
    pen.clearRect(0, 0, canvas.width, canvas.height);
    if (fill) {
      pen.fillStyle = fill;
      pen.fillRect(0, 0, canvas.width, canvas.height);
    }
    const shown = scale * (box.width / source.width);
    const level = shown < 1 ? Math.floor(Math.log2(1 / shown) + 0.01) : 0;
    pen.imageSmoothingEnabled = scale < SQUARES_FROM && scale !== 1;
    const small = reduced.read(source, version, level);
    // The last pixel of a reduced layer may be there only in part.
    const factor = 2 ** level;
    const [wide, high] = [(box.width / source.width) * scale * factor, (box.height / source.height) * scale * factor];
    pen.drawImage(small, view.x + box.x * scale, view.y + box.y * scale, small.width * wide, small.height * high);
    pen.restore();
  }

  return {
    read,
    /** Frees the memory of layers that are gone or hidden. */
    keepOnly(ids: ReadonlySet<string>): void {
      for (const id of views.keys()) if (!ids.has(id.slice(0, id.lastIndexOf(':')))) views.delete(id);
    },
  };
}

/** With a pixel more on each side, into which smoothing reaches. */
export function onScreen({ x, y, width, height }: Rect, view: ScreenView): Rect {
  const reach = Math.ceil(view.scale) + 1;
  const left = Math.max(0, Math.floor(view.x + x * view.scale) - reach);
  const top = Math.max(0, Math.floor(view.y + y * view.scale) - reach);
  const right = Math.min(view.width, Math.ceil(view.x + (x + width) * view.scale) + reach);
  const bottom = Math.min(view.height, Math.ceil(view.y + (y + height) * view.scale) + reach);
  return { x: left, y: top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

function boxOf(placed: ImageLayer | RasterLayer | LayerMask | undefined): Rect | null {
  const { x = 0, y = 0, width = 0, height = 0 } = (placed ?? {}) as Partial<Rect>;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

function toSource(area: Rect, box: Rect, source: Canvas): Rect {
  const [wide, high] = [source.width / box.width, source.height / box.height];
  return {
    x: (area.x - box.x) * wide,
    y: (area.y - box.y) * high,
    width: area.width * wide,
    height: area.height * high,
  };
}
