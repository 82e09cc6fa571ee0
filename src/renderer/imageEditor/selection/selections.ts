/** Creates and combines selections. Calculations that need all pixels run in a worker. */
import { containsPoint, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import type { AlphaMask } from '../../../shared/vision/masks.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { type Selection, selectionOutlinePath } from '../document/selection.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import { applyTo, boxAfter, transformCanvas } from '../editor/transformLayer.ts';
import type { FloodOptions } from './pixelMask.ts';
import type { Combination, PictureBand, SelectionTasks, SentSelection } from './selectionWorker.ts';

const worker = createWorkerClient<SelectionTasks>(
  () => new Worker(new URL('./selectionWorker.ts', import.meta.url), { type: 'module' }),
);

/** The bands together cover the document. They are transferred to the worker. */
export async function selectColor(
  frame: Size,
  bands: readonly PictureBand[],
  at: Point,
  options: FloodOptions,
): Promise<Selection | null> {
  // The caller can't use these pictures after the call.
  const transfer = bands.map(({ picture }) => picture);
  return received(await worker.run('flood', { frame: sizeOf(frame), bands, at, ...options }, { transfer }));
}

/**
 * The size of `alpha` may differ from `frame`; the worker stretches it to the document.
 */
export async function selectAlpha(frame: Size, alpha: AlphaMask): Promise<Selection | null> {
  return received(await worker.run('fromAlpha', { frame: sizeOf(frame), alpha }));
}

/** A higher resolution would not improve the outline. */
const LONGEST_MASK_SIDE = 2048;

/** Selects the opaque parts of a picture that lies in `box`. */
export async function selectPicture(frame: Size, picture: ImageBitmap, box: Rect): Promise<Selection | null> {
  // Only ever shrinks: a document of 4096 × 1024 gets the scale 0.5 and a canvas of 2048 × 512,
  // while a small one keeps its size.
  const scale = Math.min(1, LONGEST_MASK_SIDE / Math.max(frame.width, frame.height));
  const canvas = createCanvas(frame.width * scale, frame.height * scale);
  const pen = penOf(canvas);
  // The rest of the canvas stays transparent and is therefore not selected. Parts of the picture
  // outside the document are cut off.
  pen.drawImage(picture, box.x * scale, box.y * scale, box.width * scale, box.height * scale);
  // Read back from the canvas, because the scaled size can be a fraction, while a canvas has whole
  // pixels.
  const { width, height } = canvas;
  const { data } = pen.getImageData(0, 0, width, height);
  const alpha = Uint8Array.from({ length: width * height }, (_, index) => data[index * 4 + 3] ?? 0);
  return selectAlpha(frame, { width, height, alpha });
}

export async function combineSelections(
  frame: Size,
  first: Selection | null,
  second: Selection | null,
  by: Combination,
): Promise<Selection | null> {
  // A missing selection counts as empty, so these cases need no worker. Adding to nothing gives
  // the second selection, subtracting from nothing or intersecting with nothing gives null, and
  // adding or subtracting nothing leaves the first one as it is.
  if (by === 'new') return second;
  if (!first) return by === 'add' ? second : null;
  if (!second) return by === 'intersect' ? null : first;
  const outlines = { first: selectionOutlinePath(first), second: selectionOutlinePath(second) };
  return received(await worker.run('combine', { frame: sizeOf(frame), by, ...outlines }));
}

export async function invertSelection(frame: Size, selection: Selection | null): Promise<Selection | null> {
  // Subtracts the selection from the whole document. Without a selection, the result is the whole
  // document; if everything was selected, it is null.
  return combineSelections(frame, wholeFrame(frame), selection, 'subtract');
}

/**
 * A positive number enlarges the selection, a negative one shrinks it. The result is null if
 * nothing remains.
 */
export async function resizeSelection(frame: Size, selection: Selection, by: number): Promise<Selection | null> {
  return received(await worker.run('resize', { frame: sizeOf(frame), outline: selectionOutlinePath(selection), by }));
}

export function wholeFrame({ width, height }: Size): Selection {
  return { kind: 'rect', x: 0, y: 0, width, height };
}

export function boundsOfSelection(selection: Selection): Rect {
  if (selection.kind !== 'polygon') {
    const { x, y, width, height } = selection;
    return { x, y, width, height };
  }
  // A polygon needs at least one point, since the minimum of an empty list is infinite.
  const xs = selection.points.map(({ x }) => x);
  const ys = selection.points.map(({ y }) => y);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

/**
 * Runs without the worker, because no pixel changes. A pixel selection keeps the same mask canvas,
 * whose place is given by `x` and `y`. Moved by 5, -2, the outline `M10 20h3` becomes `M15 18h3`.
 */
export function shiftSelection(selection: Selection, by: Point): Selection {
  if (selection.kind === 'polygon') {
    return { ...selection, points: selection.points.map(({ x, y }) => ({ x: x + by.x, y: y + by.y })) };
  }
  const moved = { ...selection, x: selection.x + by.x, y: selection.y + by.y };
  if (moved.kind !== 'pixels') return moved;
  // Only the start points of the outlines are absolute coordinates.
  const outline = moved.outline.replace(
    /M(-?[\d.]+) (-?[\d.]+)/g,
    (_, x, y) => `M${Number(x) + by.x} ${Number(y) + by.y}`,
  );
  return { ...moved, outline };
}

/** The matrix must only move, scale, flip, or rotate by quarter turns. */
export function transformSelection(selection: Selection, matrix: Matrix, frame: Size): Selection {
  if (selection.kind === 'polygon') {
    return { ...selection, points: selection.points.map((point) => applyTo(matrix, point)) };
  }
  // The new box must come last, so that it replaces the old position and size.
  const moved = { ...selection, ...boxAfter(matrix, selection) };
  if (moved.kind !== 'pixels') return moved;
  const [a, b, c, d] = matrix;
  // Start points get the full matrix, but steps are relative and must not be moved. With a scale
  // of 2 and a move by 5, 0, `M10 20h3v1` becomes `M25 40l6 0l0 2`. Steps are written as `l`,
  // because a quarter turn makes a horizontal step vertical. The pattern also accepts `l`, so a
  // transformed outline can be transformed again.
  const outline = moved.outline.replace(/([Mlhv])(-?[\d.]+)(?: (-?[\d.]+))?/g, (_, step: string, first, second) => {
    const point = step === 'v' ? { x: 0, y: Number(first) } : { x: Number(first), y: Number(second ?? 0) };
    const { x, y } = applyTo(step === 'M' ? matrix : [a, b, c, d, 0, 0], point);
    // Without rounding, tiny numbers would be written with an exponent.
    return `${step === 'M' ? 'M' : 'l'}${Number(x.toFixed(4))} ${Number(y.toFixed(4))}`;
  });
  // The mask still has its old pixels here, so it is transformed together with the old box.
  return { ...moved, outline, mask: transformCanvas(moved.mask, selection, matrix, frame).canvas };
}

const probe = createProbe();

/**
 * The box is a quick test that avoids building a path for most points outside. In the outline of a
 * pixel selection, holes run in the opposite direction, so the default fill rule treats a point in
 * a hole as outside.
 */
export function isSelected(selection: Selection, point: Point): boolean {
  return (
    containsPoint(boundsOfSelection(selection), point) &&
    probe().isPointInPath(new Path2D(selectionOutlinePath(selection)), point.x, point.y)
  );
}

/**
 * Creates the canvas at the first call and then reuses it. One pixel is enough, because
 * `isPointInPath` tests the path's geometry and draws nothing.
 */
function createProbe() {
  let pen: OffscreenCanvasRenderingContext2D | null = null;
  return () => {
    pen ??= penOf(createCanvas(1, 1));
    return pen;
  };
}

/**
 * Copies the worker's bitmap to a canvas, the form in which selections keep their mask. The bitmap
 * can be closed only after it is drawn.
 */
function received(sent: SentSelection | null): Selection | null {
  if (!sent) return null;
  const { mask: bitmap, ...selection } = sent;
  const mask = createCanvas(bitmap.width, bitmap.height);
  penOf(mask).drawImage(bitmap, 0, 0);
  bitmap.close();
  return { kind: 'pixels', ...selection, mask };
}

/** Removes all other fields, because documents contain more than their size. */
function sizeOf({ width, height }: Size): Size {
  return { width, height };
}
