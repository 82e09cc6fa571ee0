import { unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import { drawTransformedPixels, type SelectedPixels } from '../document/selectedPixels.ts';
import type { Selection } from '../document/selection.ts';
import { boundsOfSelection, transformSelection } from '../selection/selections.ts';
import { boxAfter, cornersOf } from './transformLayer.ts';

/** Transforms the selected pixels of a layer in one undo step. The selection follows them. */
export function transformPixels(document: EditorDocument, pixels: SelectedPixels, matrix: Matrix): void {
  const { selection, box, layerId } = pixels;
  const painting = document.startPainting(layerId, 'canvas', { isClipped: false });
  const home = boundsOfSelection(selection);
  painting?.draw(unionOf([home, boxAfter(matrix, box)]) ?? home, (pen) => drawTransformedPixels(pen, pixels, matrix));
  painting?.commit({ selection: selectionAfter(selection, matrix, document.state.getState().doc) });
}

/** Returns null for selections that can't be rotated by any angle. */
export function selectionAfter(selection: Selection, matrix: Matrix, frame: Size): Selection | null {
  const [a, b, c, d] = matrix;
  const isUpright = (b === 0 && c === 0) || (a === 0 && d === 0);
  if (isUpright || selection.kind === 'polygon') return transformSelection(selection, matrix, frame);
  if (selection.kind !== 'rect') return null;
  return transformSelection({ kind: 'polygon', points: cornersOf(selection) }, matrix, frame);
}
