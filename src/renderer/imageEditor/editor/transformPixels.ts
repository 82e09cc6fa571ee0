/** Moves, scales and rotates the selected pixels of a layer. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { findLayer, type Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import type { Painting } from '../document/painting.ts';
import {
  type CoveredPixels,
  drawTransformedPixels,
  removePixels,
  type SelectedPixels,
} from '../document/selectedPixels.ts';
import { type Selection, selectionOutlinePath } from '../document/selection.ts';
import { type Canvas, createCanvas, drawOn } from '../document/surfaces.ts';
import { boundsOfSelection, transformSelection } from '../selection/selections.ts';
import type { ImageEditor } from './imageEditor.ts';
import { shiftLayer } from './layerEdits.ts';
import { boxAfter, cornersOf, roundedOut, transformCanvas, withinCanvasLimit } from './transformLayer.ts';

/**
 * The pixels of the last drops, by the selection that each drop has created. Users often correct the position afterwards.
 * Without this, the correction would also take away what the pixels have covered, and leave a hole. Undo restores the
 * selection, and so also finds the pixels of the earlier drop.
 */
const dropped = new WeakMap<Selection, { pixels: SelectedPixels; state: LayerState }>();

interface LayerState {
  step: symbol | undefined;
  x: number | undefined;
  y: number | undefined;
}

/** Returns the selected pixels of the active layer for a transform, or null if it has none. */
export function liftPixels(editor: ImageEditor, selection: Selection): SelectedPixels | null {
  const layerId = editor.doc().activeLayerId;
  const last = dropped.get(selection);
  if (last && last.pixels.layerId === layerId) {
    const { step, x, y } = stateOf(editor.document, layerId);
    if (step && step === last.state.step && x === last.state.x && y === last.state.y) return last.pixels;
  }
  const piece = selectedPixels(editor, selection);
  return layerId && piece ? { ...piece, layerId, selection } : null;
}

/** Shows the pixels at another place during a drag. `last` is the matrix that was shown before. */
export function showPixels(painting: Painting, pixels: SelectedPixels, matrix: Matrix, last: Matrix): void {
  const area = areaOf(pixels, matrix, last);
  painting.restore(area);
  painting.draw(area, (pen) => drawTransformedPixels(pen, pixels, matrix));
}

/** Transforms the selected pixels of a layer in one undo step. The selection follows them. */
export function transformPixels(document: EditorDocument, pixels: SelectedPixels, matrix: Matrix): void {
  const painting = document.startPainting(pixels.layerId, 'canvas', { isClipped: false });
  if (painting) dropPixels(document, painting, pixels, matrix);
}

/** Finishes a drag or a transform. */
export function dropPixels(document: EditorDocument, painting: Painting, pixels: SelectedPixels, matrix: Matrix): void {
  const { layerId } = pixels;
  const frame = document.state.getState().doc;
  const { canvas, box } = transformCanvas(pixels.canvas, pixels.box, matrix, frame);
  const area = areaOf(pixels, matrix);
  painting.restore(area);
  painting.draw(area, (pen) => removePixels(pen, pixels));
  const covered = pixelsIn(document, layerId, box);
  painting.draw(box, (pen) => pen.drawImage(canvas, box.x, box.y));
  const selection = selectionAfter(pixels.selection, matrix, frame);
  painting.commit({ selection, kept: selection ? [canvas, covered.canvas] : [] });
  if (!selection) return;
  dropped.set(selection, { pixels: { layerId, selection, canvas, box, covered }, state: stateOf(document, layerId) });
}

/** Changes with the pixels and the position of a layer. After undo, it is the same as before the change. */
function stateOf(document: EditorDocument, layerId: string): LayerState {
  const layer = findLayer(document.state.getState().doc.layers, layerId) as Partial<Rect> | undefined;
  return { step: document.lastPainted(layerId), x: layer?.x, y: layer?.y };
}

function areaOf({ selection, box }: SelectedPixels, ...matrices: readonly Matrix[]): Rect {
  return unionOf([boundsOfSelection(selection), box, ...matrices.map((matrix) => boxAfter(matrix, box))]) ?? box;
}

/** The number of pixels around the covered area. They hide the edge of the canvas while the document is zoomed out. */
const MARGIN = 16;

function pixelsIn({ state, surfaces }: EditorDocument, layerId: string, area: Rect): CoveredPixels {
  const layer = findLayer(state.getState().doc.layers, layerId);
  const source = surfaces.get(layerId)?.canvas;
  const [x, y] = [area.x - MARGIN, area.y - MARGIN];
  const canvas = drawOn(createCanvas(area.width + 2 * MARGIN, area.height + 2 * MARGIN), (pen) => {
    if (layer?.type === 'raster' && source) pen.drawImage(source, layer.x - x, layer.y - y, layer.width, layer.height);
  });
  return { canvas, x, y, area };
}

/** Returns the selected pixels of the active layer. */
export function selectedPixels(editor: ImageEditor, selection: Selection): { canvas: Canvas; box: Rect } | null {
  const layer = editor.activeLayer();
  const source = layer && editor.document.surfaces.get(layer.id)?.canvas;
  if (layer?.type !== 'raster' || !source) return null;
  // At a small zoom, a selection can extend far beyond the document. On a canvas of that size, the pixels would be lost.
  const box = withinCanvasLimit(roundedOut(boundsOfSelection(selection)), editor.doc());
  return { canvas: cutOut(source, layer, selection, box), box };
}

/** Returns the selected pixels of the active layer without those that its mask hides. */
export function visiblePixels(editor: ImageEditor, selection: Selection): ReturnType<typeof selectedPixels> {
  const layer = editor.activeLayer();
  const piece = selectedPixels(editor, selection);
  if (!piece || !layer?.mask?.enabled) return piece;
  const { box } = piece;
  const { clipped: _, ...own } = shiftLayer(layer, { x: -box.x, y: -box.y });
  const layers = [{ ...own, visible: true, opacity: 1, blend: 'normal' as const }];
  const size = { width: box.width, height: box.height };
  const shown = composeDocument({ ...editor.doc(), ...size }, editor.document.surfaces, { layers });
  return { canvas: cutOut(shown, box, selection, box), box };
}

/** Draws the selected part of a picture that lies at `place`, on a canvas for `box`. */
function cutOut(picture: Canvas, place: Rect, selection: Selection, box: Rect): Canvas {
  return drawOn(createCanvas(box.width, box.height), (pen) => {
    pen.translate(-box.x, -box.y);
    pen.clip(new Path2D(selectionOutlinePath(selection)));
    pen.drawImage(picture, place.x, place.y, place.width, place.height);
  });
}

/** Returns null for selections that can't be rotated by any angle. */
export function selectionAfter(selection: Selection, matrix: Matrix, frame: Size): Selection | null {
  const [a, b, c, d] = matrix;
  const isUpright = (b === 0 && c === 0) || (a === 0 && d === 0);
  if (isUpright || selection.kind === 'polygon') return transformSelection(selection, matrix, frame);
  if (selection.kind !== 'rect') return null;
  return transformSelection({ kind: 'polygon', points: cornersOf(selection) }, matrix, frame);
}
