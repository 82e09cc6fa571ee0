/**
 * The pixels of the layers of an open document. Tools must not draw on these canvases directly:
 * `EditorDocument.startPainting` records the data for undo.
 */
import { pause } from '../../../shared/async/pause.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';

export type Canvas = OffscreenCanvas;
export type Pen = OffscreenCanvasRenderingContext2D;
export type CanvasFactory = (width: number, height: number) => Canvas;
/**
 * "maskCanvas" is a grayscale picture. The layer is visible where it is white. Its resolution can differ from the box
 * of the mask.
 */
export type SurfaceField = 'canvas' | 'maskCanvas';

export interface Surfaces {
  canvas?: Canvas;
  maskCanvas?: Canvas;
  /** The versions increase with each change to the pixels. */
  version: number;
  maskVersion: number;
  /** The mask as an alpha channel, cached for one size. */
  maskAlpha?: Canvas;
  maskAlphaKey?: string;
  /** The part of the mask that was painted since `maskAlpha` was created. */
  maskStale?: Rect;
}

export interface SurfaceStore {
  readonly surfaces: ReadonlyMap<string, Surfaces>;
  get(layerId: string): Surfaces | undefined;
  assign(layerId: string, field: SurfaceField, canvas: Canvas | undefined): void;
  /** Call this after pixels were changed in place. During a stroke, `area` is the changed part of the canvas. */
  touch(layerId: string, field: SurfaceField, area?: Rect): void;
  setPixels(layerId: string, canvas: Canvas): void;
  setMask(layerId: string, canvas: Canvas): void;
  clear(): void;
  onReplace: (layerId: string, field: SurfaceField) => void;
}

export function createSurfaceStore(): SurfaceStore {
  const surfaces = new Map<string, Surfaces>();

  function raise(entry: Surfaces, field: SurfaceField): void {
    if (field === 'canvas') {
      entry.version += 1;
      return;
    }
    entry.maskVersion += 1;
    delete entry.maskAlpha;
    delete entry.maskAlphaKey;
    delete entry.maskStale;
  }

  const store: SurfaceStore = {
    surfaces,
    get: (layerId) => surfaces.get(layerId),
    assign(layerId, field, canvas) {
      const entry = surfaces.get(layerId) ?? { version: 0, maskVersion: 0 };
      surfaces.set(layerId, entry);
      if (canvas) entry[field] = canvas;
      else delete entry[field];
      raise(entry, field);
      store.onReplace(layerId, field);
    },
    touch(layerId, field, area) {
      const entry = surfaces.get(layerId);
      if (!entry) return;
      if (!area) raise(entry, field);
      else if (field === 'maskCanvas')
        entry.maskStale = unionOf(entry.maskStale ? [entry.maskStale, area] : [area]) ?? area;
    },
    setPixels: (layerId, canvas) => store.assign(layerId, 'canvas', canvas),
    setMask: (layerId, canvas) => store.assign(layerId, 'maskCanvas', canvas),
    clear: () => surfaces.clear(),
    onReplace: () => {},
  };
  return store;
}

export const createCanvas: CanvasFactory = (width, height) =>
  new OffscreenCanvas(Math.max(1, Math.round(width)), Math.max(1, Math.round(height)));

/** The browser draws nothing on larger canvases, and a layer with more tiles could not be saved. */
const MAX_LAYER_PIXELS = 200_000_000;
const MAX_LAYER_SIDE = 65_535;

export function fitsCanvas({ width, height }: Size): boolean {
  return width * height <= MAX_LAYER_PIXELS && Math.max(width, height) <= MAX_LAYER_SIDE;
}

/**
 * Draws on the canvas of a layer, and restores the pen's settings afterwards. Otherwise, they would also move, mirror or
 * clip the brush strokes on this layer.
 */
export function drawOn(canvas: Canvas, draw: (pen: Pen) => void): Canvas {
  const pen = penOf(canvas);
  pen.save();
  draw(pen);
  pen.restore();
  return canvas;
}

export function copyCanvas(source: Canvas): Canvas {
  return drawOn(createCanvas(source.width, source.height), (pen) => pen.drawImage(source, 0, 0));
}

/** Large pictures are copied in parts, because copying them at once would block the window. */
const COPIED_PIXELS = 2_000_000;

export async function canvasOfPixels(image: ImageData): Promise<Canvas> {
  const canvas = createCanvas(image.width, image.height);
  await inBands(image, (top, rows) => penOf(canvas).putImageData(image, 0, 0, 0, top, image.width, rows));
  return canvas;
}

/** Copies in bands, with a pause between them, so that the window stays responsive. Each band starts at an even row. */
export async function inBands({ width, height }: Size, copy: (top: number, rows: number) => void): Promise<void> {
  const rows = 2 * Math.ceil(COPIED_PIXELS / width / 2);
  for (let top = 0; top < height; top += rows) {
    copy(top, Math.min(rows, height - top));
    await pause(0);
  }
}

export function penOf(canvas: Canvas): Pen {
  // Without `willReadFrequently`, saving pixels for undo would have to wait for the graphics card at each stroke.
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('This window cannot draw');
  return pen;
}
