import { expect, test } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { extendForResult } from './extendDocument.ts';
import type { DocumentRun } from './sentRuns.ts';

const box = { x: -100, y: 0, width: 500, height: 200 };

test.each([
  ['enlarges a document that was closed during the upload', 400, { extendedFrom: { width: 400, height: 200 } }, 500],
  ['keeps the size that the user has chosen since', 450, { extendedFrom: { width: 400, height: 200 } }, 450],
  ['keeps the size for other results', 400, {}, 400],
])('%s', (_, width, change, expected) => {
  const document = createEditorDocument({ width, height: 200, layers: [] } as unknown as ImageDocument);
  const run = { run: { box }, place: { change } } as unknown as DocumentRun;
  extendForResult(document, run);
  extendForResult(document, run);
  expect(document.state.getState().doc).toMatchObject({ width: expected, height: 200 });
});

test('leaves an extension undone, so that it can be redone', () => {
  const document = createEditorDocument({ width: 400, height: 200, layers: [] } as unknown as ImageDocument);
  const run = { run: { box }, place: { change: { extendedFrom: { width: 400, height: 200 } } } };
  extendForResult(document, run as unknown as DocumentRun);
  document.undo();
  extendForResult(document, run as unknown as DocumentRun);
  expect(document.state.getState()).toMatchObject({ canRedo: true, doc: { width: 400 } });
});
