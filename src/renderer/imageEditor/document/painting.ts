/**
 * A brush stroke, or another change to the pixels of one layer. The canvas is divided into squares. When the stroke
 * first touches a square, its pixels are saved for undo.
 */
import { intersectionOf, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { type ImageDocument, type ImageLayer, mapLayers } from '../../../shared/imageEditor/imageDocument.ts';
import type { PixelChange } from './editorDocument.ts';
import type { HistoryEntry, SurfacePatch, SurfaceSwap } from './history.ts';
import { type Selection, selectionOutlinePath } from './selection.ts';
import {
  type Canvas,
  createCanvas,
  fitsCanvas,
  type Pen,
  penOf,
  type SurfaceField,
  type SurfaceStore,
} from './surfaces.ts';

export interface Painting {
  /**
   * Draws with document coordinates. `area` must contain everything that `draw` changes. If necessary, the layer is
   * enlarged. Nothing is drawn outside the selection.
   */
  draw(area: Rect, draw: (pen: Pen) => void): void;
  /** Restores the pixels from before the stroke, for tools that redraw their whole stroke. */
  restore(area: Rect): void;
  /** Finishes the stroke as one undo step, which can also change the selection and keep other canvases. */
  commit(change?: { selection: Selection | null; kept?: readonly Canvas[] }): void;
  /** Cancels the stroke and restores the pixels. */
  cancel(): void;
}

export interface PaintingOptions {
  /** If false, the tool can also draw outside the selection. */
  isClipped?: boolean;
  /** Adds the painted layer, which then belongs to the same undo step. */
  addLayer?: ((doc: ImageDocument) => ImageDocument) | undefined;
}

interface Painted extends PaintingOptions {
  docBefore: ImageDocument;
  /** The document with the painted layer, even if that is new. */
  doc: ImageDocument;
  layer: ImageLayer;
  field: SurfaceField;
  selection: Selection | null;
  surfaces: SurfaceStore;
}

interface Callbacks {
  onPixels: (change: PixelChange) => void;
  /** Called when the layer was enlarged. */
  onGrow: (doc: ImageDocument) => void;
  /** Called at the end, with null if nothing has changed. */
  onEnd: (entry: HistoryEntry | null) => void;
}

const SQUARE = 256;

export function createPainting(painted: Painted, { onPixels, onGrow, onEnd }: Callbacks): Painting {
  const { layer, field, selection, surfaces } = painted;
  const clip = selection && painted.isClipped !== false && new Path2D(selectionOutlinePath(selection));
  const kept = new Map<string, { rect: Rect; before: ImageData }>();
  let surface: { box: Rect; canvas: Canvas; doc: ImageDocument; swap: SurfaceSwap | null } | null = null;
  let isOver = false;

  /** A new layer gets its canvas with the first stroke. */
  function open() {
    if (surface) return surface;
    surface = growSurface(painted);
    if (surface.swap) onGrow(surface.doc);
    return surface;
  }

  function keep({ canvas }: { canvas: Canvas }, { x, y, width, height }: Rect): void {
    for (let top = Math.floor(y / SQUARE) * SQUARE; top < y + height; top += SQUARE) {
      for (let left = Math.floor(x / SQUARE) * SQUARE; left < x + width; left += SQUARE) {
        const key = `${left}:${top}`;
        if (kept.has(key)) continue;
        const rect = {
          x: left,
          y: top,
          width: Math.min(SQUARE, canvas.width - left),
          height: Math.min(SQUARE, canvas.height - top),
        };
        kept.set(key, { rect, before: penOf(canvas).getImageData(left, top, rect.width, rect.height) });
      }
    }
  }

  function notify(inside: Rect, box: Rect): void {
    surfaces.touch(layer.id, field, inside);
    onPixels({ layerId: layer.id, field, area: { ...inside, x: inside.x + box.x, y: inside.y + box.y } });
  }

  return {
    draw(area, draw) {
      if (isOver) return;
      const { box, canvas } = open();
      const inside = pixelsWithin(area, box);
      if (!inside) return;
      keep({ canvas }, inside);
      const pen = penOf(canvas);
      pen.save();
      pen.beginPath();
      pen.rect(inside.x, inside.y, inside.width, inside.height);
      pen.clip();
      pen.translate(-box.x, -box.y);
      if (clip) pen.clip(clip);
      draw(pen);
      pen.restore();
      notify(inside, box);
    },
    restore(area) {
      if (!surface || isOver) return;
      const { box, canvas } = surface;
      const inside = pixelsWithin(area, box);
      if (!inside) return;
      for (const { rect, before } of kept.values()) {
        const part = intersectionOf(rect, inside);
        if (!part) continue;
        const { x, y, width, height } = part;
        penOf(canvas).putImageData(before, rect.x, rect.y, x - rect.x, y - rect.y, width, height);
      }
      notify(inside, box);
    },
    commit({ selection: selectionAfter, kept: canvases } = { selection }) {
      if (isOver) return;
      isOver = true;
      if (!surface || (kept.size === 0 && !surface.swap)) return onEnd(null);
      const { canvas, doc, swap } = surface;
      const patches: SurfacePatch[] = [...kept.values()].map(({ rect, before }) => {
        const after = penOf(canvas).getImageData(rect.x, rect.y, rect.width, rect.height);
        return { layerId: layer.id, field, canvas, rect, before, after };
      });
      surfaces.touch(layer.id, field);
      // The listeners already know the pixels. The empty area only informs them of the new version.
      onPixels({ layerId: layer.id, field, area: { x: 0, y: 0, width: 0, height: 0 } });
      onEnd({
        patches,
        swaps: swap ? [swap] : [],
        docBefore: painted.docBefore,
        docAfter: doc,
        selectionBefore: selection,
        selectionAfter,
        kept: canvases,
      });
    },
    cancel() {
      if (isOver) return;
      isOver = true;
      if (surface) {
        for (const { rect, before } of kept.values()) penOf(surface.canvas).putImageData(before, rect.x, rect.y);
        if (surface.swap) {
          surfaces.assign(layer.id, field, surface.swap.before);
          onGrow(painted.docBefore);
        } else surfaces.touch(layer.id, field);
        onPixels({ layerId: layer.id, field, area: null });
      }
      onEnd(null);
    },
  };
}

/** Returns the area in pixels of the canvas, or null if it is outside. */
function pixelsWithin(area: Rect, box: Rect): Rect | null {
  const left = Math.max(0, Math.floor(area.x - box.x));
  const top = Math.max(0, Math.floor(area.y - box.y));
  const right = Math.min(box.width, Math.ceil(area.x - box.x + area.width));
  const bottom = Math.min(box.height, Math.ceil(area.y - box.y + area.height));
  return right > left && bottom > top ? { x: left, y: top, width: right - left, height: bottom - top } : null;
}

/** Returns the box around a layer and the whole document. An empty layer has no box. */
function coveringBox(layer: Rect | null, { width, height }: Size): Rect {
  const frame = { x: 0, y: 0, width, height };
  return roundOut(unionOf(layer ? [layer, frame] : [frame]) ?? frame);
}

/** Returns false for layers that are so far outside the document that no canvas could cover both. */
export function canPaintEverywhere(layer: ImageLayer, doc: Size): boolean {
  return fitsCanvas(coveringBox(boxOf(layer, 'canvas'), doc));
}

/** Enlarges the canvas to the whole document, so that the user can paint everywhere. */
function growSurface({ doc, layer, field, surfaces }: Painted) {
  const before = surfaces.get(layer.id)?.[field];
  const known = before ? boxOf(layer, field) : null;
  const whole = coveringBox(known, doc);
  // On a canvas that is too large, the pixels of the layer would be lost.
  const box = known && !fitsCanvas(whole) ? roundOut(known) : whole;
  const isLarge = before && known && box.width === before.width && box.height === before.height;
  if (isLarge && known.x === box.x && known.y === box.y) return { box, canvas: before, doc, swap: null };

  const canvas = createCanvas(box.width, box.height);
  const pen = penOf(canvas);
  if (field === 'maskCanvas') {
    pen.fillStyle = layer.mask?.fill === 0 ? 'black' : 'white';
    pen.fillRect(0, 0, box.width, box.height);
  }
  if (before && known) pen.drawImage(before, known.x - box.x, known.y - box.y, known.width, known.height);
  surfaces.assign(layer.id, field, canvas);
  const layers = mapLayers(doc.layers, (each) => {
    if (each.id !== layer.id) return each;
    if (field === 'canvas') return each.type === 'raster' ? { ...each, ...box } : each;
    return each.mask ? { ...each, mask: { ...each.mask, ...box } } : each;
  });
  const swap: SurfaceSwap = { layerId: layer.id, field, before, after: canvas };
  return { box, canvas, doc: { ...doc, layers }, swap };
}

function boxOf(layer: ImageLayer, field: SurfaceField): Rect | null {
  const {
    x = 0,
    y = 0,
    width = 0,
    height = 0,
  } = field === 'maskCanvas' ? (layer.mask ?? {}) : (layer as Partial<Rect>);
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

function roundOut({ x, y, width, height }: Rect): Rect {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top };
}
