import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { contentOverflow } from '../document/documentActions.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import { textBox } from '../editor/hitLayers.ts';
import { cropDocument } from '../editor/layerEdits.ts';
import { checkDocumentSize } from '../editor/notices.ts';
import { boxAfter, changeSince, IDENTITY } from '../editor/transformLayer.ts';
import { roundedFrame } from '../focusExtend/frame.ts';
import { sizeOf } from './imageEditSettings.ts';
import type { DocumentRun } from './sentRuns.ts';

/** Enlarges the document to an area that was chosen when the document had the given matrix. */
export function extendDocument({ state, change }: EditorDocument, matrix: Matrix, chosen: Rect): void {
  // The user may have cropped or rotated the document since.
  const area = roundedFrame(boxAfter(changeSince(matrix, state.getState().doc), chosen));
  if (checkDocumentSize(area)) change((doc) => cropDocument(doc, area));
}

/**
 * If the user left the document while the picture was being uploaded, it could not be enlarged then. The margins of the
 * result would be hidden.
 */
export function extendForResult(document: EditorDocument, { run, place }: DocumentRun): void {
  const sent = sizeOf(place.change?.extendedFrom);
  const { doc, canRedo } = document.state.getState();
  const { width, height } = doc;
  // The user may have undone the extension. Repeating it would discard all steps that can be redone.
  if (canRedo) return;
  // With another size, the document was enlarged, and the user may have cropped it again.
  if (sent?.width === width && sent.height === height) extendDocument(document, run.matrix ?? IDENTITY, run.box);
}

/** Removes the margins of a failed run. They are empty, unless the user has added something there. */
export function undoExtension({ state, change }: EditorDocument, { run, place }: DocumentRun): void {
  const sent = sizeOf(place.change?.extendedFrom);
  const { doc, canRedo } = state.getState();
  // A run can fail at any time. Cropping the document would discard all steps that can be redone.
  if (canRedo) return;
  const since = changeSince(run.matrix ?? IDENTITY, doc);
  const whole = { x: 0, y: 0, width: doc.width, height: doc.height };
  // With another size, the user has cropped the document or has undone the extension.
  if (!sent || !isSameValue(roundedFrame(boxAfter(since, run.box)), whole)) return;
  const shrunk = cropDocument(doc, roundedFrame(boxAfter(since, { x: 0, y: 0, ...sent })));
  if (!contentOverflow(shrunk, textBox)) change(() => shrunk);
}
