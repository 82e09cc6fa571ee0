/*
 * Checks how undo and redo get along with changes that arrive from elsewhere: AI results, photos
 * still being read and newer versions of the document. The documents are opened without canvases,
 * so the history steps here hold document versions and selections, but no pixels. Edits go through
 * the editor document, and the results are read from its state store. The order of calls matters,
 * because a late change acts differently depending on which steps are done or undone at that
 * moment.
 */
import { expect, test } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { addLayerAbove, changeLayer, cropDocument } from '../editor/layerEdits.ts';
import { quarterTurns, transformDocument } from '../editor/transformLayer.ts';
import { createNewImageDocument, createRasterLayer } from './documentActions.ts';
import { createEditorDocument } from './editorDocument.ts';

test('lets the user redo what was undone before an AI result arrived, except for a crop', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const photo = createRasterLayer('Photo');
  const document = createEditorDocument({ ...doc, layers: [photo], activeLayerId: photo.id });
  const names = () => document.state.getState().doc.layers.map(({ name }) => name);
  // With `keepsRedo`, the callback runs on the current document and again on both versions stored
  // in an undone step. That is why redoing the name 'Wall' does not lose the sofa.
  const receive = (name: string) =>
    document.change((each) => addLayerAbove(each, photo.id, createRasterLayer(name)), { keepsRedo: true });

  document.change((each) => changeLayer(each, photo.id, (layer) => ({ ...layer, name: 'Wall' })));
  document.undo();
  receive('Sofa');
  document.redo();
  expect(names()).toEqual(['Wall', 'Sofa']);
  document.undo();
  document.undo();
  expect(names()).toEqual(['Photo']);

  document.change((each) => cropDocument(each, { x: 10, y: 0, width: 50, height: 50 }));
  document.undo();
  // The crop starts at x = 10, so the undone step has another matrix than the current document. A
  // layer placed for one would be misplaced in the other, so the step is discarded.
  receive('Lamp');
  expect(document.state.getState().canRedo).toBe(false);
});

test('undo cancels a photo that is still being read, also after a later edit was undone', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const photo = createRasterLayer('Photo');
  const document = createEditorDocument({ ...doc, layers: [photo], activeLayerId: photo.id });
  const rename = (name: string) =>
    document.change((each) => changeLayer(each, photo.id, (layer) => ({ ...layer, name })));
  let reading: AbortSignal | undefined;
  rename('Wall');
  void document.inserts.run(({ signal }) => {
    reading = signal;
    // The promise never settles, so the photo is still being read at both undos.
    return new Promise(() => {});
  });
  rename('Sofa');
  document.undo();
  expect(reading?.aborted).toBe(false);
  // 'Wall' is the latest step again, as it was when the reading began. This undo is used up by the
  // cancellation, so the name stays.
  document.undo();
  expect([reading?.aborted, document.state.getState().doc.layers[0]?.name]).toEqual([true, 'Wall']);
});

test('does not count a selection as an edit, also when it is undone', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const photo = createRasterLayer('Photo');
  const document = createEditorDocument({ ...doc, layers: [photo] });
  const { revision } = document.state.getState();
  document.select({ kind: 'rect', x: 0, y: 0, width: 10, height: 10 });
  // This also rewrites the selection step in the history. Its two document versions must remain
  // the same object, or undoing it would count as an edit.
  document.annotate((each) => ({ ...each, activeLayerId: photo.id }));
  document.undo();
  document.redo();
  expect(document.state.getState().revision).toBe(revision);
  document.change((each) => addLayerAbove(each, null, createRasterLayer('Sofa')));
  expect(document.state.getState().revision).toBeGreaterThan(revision);
});

test('keeps the selection if a newer version arrives, unless it was rotated', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 100 }, 'transparent');
  const document = createEditorDocument({ ...doc, matrix: [1, 0, 0, 1, 0, 0] });
  const selectedAfter = (newer: ImageDocument) => {
    document.replace(structuredClone(newer), []);
    return document.state.getState().selection;
  };
  const everything = { kind: 'rect', x: 0, y: 0, width: 100, height: 100 } as const;
  document.select(everything);
  expect(selectedAfter(document.state.getState().doc)).toEqual(everything);
  // The document is square, so a quarter turn keeps its width and height, and only the matrix
  // reveals the rotation.
  const turned = transformDocument(doc, quarterTurns(1, doc), document.surfaces, []);
  expect(selectedAfter(turned)).toBeNull();
});
