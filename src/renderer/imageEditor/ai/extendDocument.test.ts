import { expect, test } from 'vitest';
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { extendForResult, undoExtension } from './extendDocument.ts';
import { buildPlacementRecord, readDocumentTarget } from './sentRuns.ts';

const box = { x: -100, y: 0, width: 500, height: 200 };

/** Returns the run as it is read after it was saved. */
function savedRun(change: PlainRecord) {
  const place = cloneBoardRecord({ ...buildPlacementRecord({ at: box, change }) }) as PlainRecord;
  const run = { tool: 'focusExtend', sourceId: null, width: 500, height: 200, box };
  const saved = readDocumentTarget({ docId: 'document', run, place });
  if (!saved) throw new Error('The run could not be read.');
  return saved;
}

test.each([
  ['enlarges a document that was closed during the upload', 400, { extendedFrom: { width: 400, height: 200 } }, 500],
  ['keeps the size that the user has chosen since', 450, { extendedFrom: { width: 400, height: 200 } }, 450],
  ['keeps the size for other results', 400, {}, 400],
])('%s', (_, width, change, expected) => {
  const document = createEditorDocument({ width, height: 200, layers: [] } as unknown as ImageDocument);
  const run = savedRun(change);
  extendForResult(document, run);
  extendForResult(document, run);
  expect(document.state.getState().doc).toMatchObject({ width: expected, height: 200 });
});

test('leaves an extension undone, so that it can be redone', () => {
  const document = createEditorDocument({ width: 400, height: 200, layers: [] } as unknown as ImageDocument);
  const run = savedRun({ extendedFrom: { width: 400, height: 200 } });
  extendForResult(document, run);
  document.undo();
  extendForResult(document, run);
  expect(document.state.getState()).toMatchObject({ canRedo: true, doc: { width: 400 } });
});

test.each([
  ['removes the empty margins if the AI could not fill them', [], 400],
  ['keeps margins in which the user has added something', [{ type: 'raster', x: 0, y: 0, width: 50, height: 50 }], 500],
])('%s', (_, added, expected) => {
  const document = createEditorDocument({ width: 400, height: 200, layers: [] } as unknown as ImageDocument);
  const run = savedRun({ extendedFrom: { width: 400, height: 200 } });
  extendForResult(document, run);
  document.change((doc) => ({ ...doc, layers: added as never }));
  undoExtension(document, run);
  expect(document.state.getState().doc).toMatchObject({ width: expected, height: 200 });
});

test('keeps the margins of a failed run while the user can redo a step', () => {
  const document = createEditorDocument({ width: 400, height: 200, layers: [] } as unknown as ImageDocument);
  const run = savedRun({ extendedFrom: { width: 400, height: 200 } });
  extendForResult(document, run);
  document.change((doc) => ({ ...doc, foreground: '#ff0000' }));
  document.undo();
  undoExtension(document, run);
  expect(document.state.getState()).toMatchObject({ canRedo: true, doc: { width: 500 } });
});
