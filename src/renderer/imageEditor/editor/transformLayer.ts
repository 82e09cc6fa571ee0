/** Rotates, scales and mirrors layers. Raster layers get new canvases; texts stay editable. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import {
  type Guide,
  IMAGE_DOC_MAX_SIDE,
  type ImageDocument,
  type ImageLayer,
  type Matrix,
  type TextLayer,
} from '../../../shared/imageEditor/imageDocument.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import {
  type Canvas,
  createCanvas,
  drawOn,
  fitsCanvas,
  type SurfaceField,
  type SurfaceStore,
} from '../document/surfaces.ts';
import { changeLayers, type LayerIds, topLayers } from './layerEdits.ts';

export const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];

export type SurfaceChange = readonly [layerId: string, field: SurfaceField, canvas: Canvas | undefined];

/** The first matrix is applied last, as usual in mathematics. */
export function multiply([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix {
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f];
}

export function applyTo([a, b, c, d, e, f]: Matrix, { x, y }: Point): Point {
  return { x: a * x + c * y + e, y: b * x + d * y + f };
}

export function inverse([a, b, c, d, e, f]: Matrix): Matrix {
  const determinant = a * d - b * c;
  const [g, h, i, j] = [d / determinant, -b / determinant, -c / determinant, a / determinant];
  return [g, h, i, j, -(g * e + i * f), -(h * e + j * f)];
}

/** Returns how the document was cropped, resized and rotated since it had the given matrix. */
export function changeSince(earlier: Matrix, { matrix = IDENTITY }: Pick<ImageDocument, 'matrix'>): Matrix {
  return multiply(matrix, inverse(earlier));
}

export function moveBy(x: number, y: number): Matrix {
  return [1, 0, 0, 1, x, y];
}

export function cornersOf({ x, y, width, height }: Rect): readonly [Point, Point, Point, Point] {
  return [
    { x, y },
    { x: x + width, y },
    { x: x + width, y: y + height },
    { x, y: y + height },
  ];
}

/** Returns the bounding box of a transformed rectangle. */
export function boxAfter(matrix: Matrix, rect: Rect): Rect {
  const points = cornersOf(rect).map((corner) => ({ ...applyTo(matrix, corner), width: 0, height: 0 }));
  return unionOf(points) ?? rect;
}

/** Transforms all layers in one undo step. */
export function transformLayers({ state, surfaces, change }: EditorDocument, ids: LayerIds, matrix: Matrix): void {
  const changes: SurfaceChange[] = [];
  const chosen = new Set(topLayers(state.getState().doc.layers, ids).map(({ id }) => id));
  change((doc) => changeLayers(doc, chosen, (layer) => transformLayer(layer, matrix, surfaces, changes, doc)), {
    surfaces: changes,
  });
}

/** Returns the matrix and the new size for a clockwise rotation. */
export function quarterTurns(turns: 1 | 2 | 3, { width, height }: Size): { matrix: Matrix; size: Size } {
  const matrices: Readonly<Record<typeof turns, Matrix>> = {
    1: [0, 1, -1, 0, height, 0],
    2: [-1, 0, 0, -1, width, height],
    3: [0, -1, 1, 0, 0, width],
  };
  return { matrix: matrices[turns], size: turns === 2 ? { width, height } : { width: height, height: width } };
}

/** Applies the same transform to all layers, and resizes the document. Adds the new canvases to `changes`. */
export function transformDocument(
  doc: ImageDocument,
  { matrix, size }: { matrix: Matrix; size: Size },
  surfaces: Pick<SurfaceStore, 'get'>,
  changes: SurfaceChange[],
): ImageDocument {
  return {
    ...doc,
    ...size,
    ...(doc.guides && { guides: doc.guides.map((guide) => transformGuide(guide, matrix)) }),
    matrix: multiply(matrix, doc.matrix ?? IDENTITY),
    layers: doc.layers.map((layer) => transformLayer(layer, matrix, surfaces, changes, size)),
  };
}

function transformGuide({ axis, at }: Guide, matrix: Matrix): Guide {
  const point = applyTo(matrix, { x: at, y: at });
  const isAcross = matrix[0] === 0;
  const next = isAcross === (axis === 'x') ? 'y' : 'x';
  return { axis: next, at: point[next] };
}

/** Adds the new canvases to `changes`. `frame` is the size of the document after the transform. */
export function transformLayer(
  layer: ImageLayer,
  matrix: Matrix,
  surfaces: Pick<SurfaceStore, 'get'>,
  changes: SurfaceChange[],
  frame: Size,
): ImageLayer {
  const entry = surfaces.get(layer.id);
  const { mask } = layer;
  let changed = layer;
  if (mask?.width && mask.height && entry?.maskCanvas) {
    const fill = mask.fill === 255 ? 'white' : 'black';
    const box = { x: mask.x ?? 0, y: mask.y ?? 0, width: mask.width, height: mask.height };
    const moved = transformCanvas(entry.maskCanvas, box, matrix, frame, fill);
    changes.push([layer.id, 'maskCanvas', moved.canvas]);
    const { pixels: _, ...kept } = mask;
    changed = { ...layer, mask: { ...kept, ...moved.box } };
  }
  if (changed.type === 'group') {
    const children = changed.children.map((child) => transformLayer(child, matrix, surfaces, changes, frame));
    return { ...changed, children };
  }
  if (changed.type === 'text') return transformText(changed, matrix);
  if (changed.type !== 'raster' || !entry?.canvas || changed.width === 0) return changed;
  const moved = transformCanvas(entry.canvas, changed, matrix, frame);
  changes.push([layer.id, 'canvas', moved.canvas]);
  return { ...changed, ...moved.box, pixels: null };
}

/** `around` is the color of the empty corners of a rotated mask. */
export function transformCanvas(
  canvas: Canvas | ImageBitmap,
  source: Rect,
  matrix: Matrix,
  frame: Size,
  around?: string,
): { canvas: Canvas; box: Rect } {
  const box = withinCanvasLimit(roundedOut(boxAfter(matrix, source)), frame);
  const moved = drawOn(createCanvas(box.width, box.height), (pen) => {
    if (around) {
      pen.fillStyle = around;
      pen.fillRect(0, 0, box.width, box.height);
    }
    // If the layer only moves by whole pixels, smoothing would blur it.
    pen.imageSmoothingEnabled = !isPixelExact(matrix) || canvas.width !== source.width;
    pen.imageSmoothingQuality = 'high';
    pen.setTransform(...multiply(moveBy(-box.x, -box.y), matrix));
    pen.drawImage(canvas, source.x, source.y, source.width, source.height);
  });
  return { canvas: moved, box };
}

/** If a layer gets too large, only its part within the document is kept. */
export function withinCanvasLimit(box: Rect, frame: Size): Rect {
  const { x, y, width, height } = box;
  if (fitsCanvas(box)) return box;
  const left = Math.min(Math.max(0, x), frame.width - 1);
  const top = Math.min(Math.max(0, y), frame.height - 1);
  const right = Math.max(left + 1, Math.min(frame.width, x + width));
  const bottom = Math.max(top + 1, Math.min(frame.height, y + height));
  return { x: left, y: top, width: right - left, height: bottom - top };
}

function isPixelExact(matrix: Matrix): boolean {
  return matrix.every((value) => Number.isInteger(value)) && matrix.slice(0, 4).every((value) => Math.abs(value) <= 1);
}

export function roundedOut({ x, y, width, height }: Rect): Rect {
  // Without the tolerance, rounding errors would add an empty row after a rotation by 90 degrees.
  const [left, top] = [Math.floor(x + 1e-4), Math.floor(y + 1e-4)];
  const [right, bottom] = [Math.ceil(x + width - 1e-4), Math.ceil(y + height - 1e-4)];
  return { x: left, y: top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) };
}

function transformText(layer: TextLayer, matrix: Matrix): TextLayer {
  const anchor = applyTo(matrix, layer);
  const [a, b, c, d] = matrix;
  // A resized image has whole pixels, so its two scales can differ slightly.
  const isEven = b === 0 && c === 0 && a > 0 && Math.abs(a - d) <= a / 100;
  const size = layer.size * a;
  // A text that is only scaled gets a new font size, which the user can read and change. Documents with a smaller or
  // larger font size can't be saved.
  if (isEven && !layer.matrix && size >= 1 && size <= IMAGE_DOC_MAX_SIDE) return { ...layer, ...anchor, size };
  return { ...layer, ...anchor, matrix: multiply([a, b, c, d, 0, 0], layer.matrix ?? IDENTITY) };
}
