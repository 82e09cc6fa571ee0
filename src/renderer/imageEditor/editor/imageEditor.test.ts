// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import type { Canvas } from '../document/surfaces.ts';
import { newTextLayer } from '../tools/layerTools.ts';
import { toolOptions } from '../tools/toolOptions.ts';
import { createDocumentCommands } from './documentCommands.ts';
import { createImageEditor } from './imageEditor.ts';
import { createLayerCommands } from './layerCommands.ts';
import { COMMON_FIELDS } from './newLayers.ts';

// With `textStart` null, the subscription in `createImageEditor` closes the text once its layer is
// gone. With a point it leaves `textId` alone, so that case depends on the remove command closing
// the text.
test.each([null, { x: 10, y: 10 }])('closes a text that is deleted while it is written: started at %o', (textStart) => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const title = newTextLayer('title', { x: 10, y: 10 }, toolOptions.getState().text, '#000000');
  // The active layer also becomes the first entry of `selectedIds`, so the text is both active and
  // selected.
  const editor = createImageEditor(createEditorDocument({ ...doc, layers: [title], activeLayerId: 'title' }));
  editor.ui.setState({ textId: 'title', textStart });
  createLayerCommands(editor).remove();
  expect(editor.doc().layers).toEqual([]);
  expect(editor.ui.getState().textId).toBeNull();
});

test.each([
  ['rotate', 'title'],
  ['selectAll', null],
] as const)('the next keys after "%s" are for the open text or the selection', (command, textId) => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const editor = createImageEditor(createEditorDocument(doc));
  // A set `textStart` stands for a text whose layer does not exist yet. The subscription therefore
  // does not close it when a command changes the document, although no layer has the id "title".
  editor.ui.setState({ textId: 'title', textStart: { x: 10, y: 10 } });
  createDocumentCommands(editor)[command](1);
  expect(editor.ui.getState().textId).toBe(textId);
});

// "sofa" is inside the group, so the selection has to move to the group that hides it. "lamp" is
// outside of it and stays selected.
test.each([
  ['sofa', 'room'],
  ['lamp', 'lamp'],
])('selects no layer that is hidden in a collapsed group: %s', (selected, expected) => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const textLayer = (id: string) => newTextLayer(id, { x: 10, y: 10 }, toolOptions.getState().text, '#000000');
  const room = { ...COMMON_FIELDS, id: 'room', name: 'Room', type: 'group', collapsed: false } as const;
  const layers = [{ ...room, children: [textLayer('sofa')] }, textLayer('lamp')];
  const editor = createImageEditor(createEditorDocument({ ...doc, layers, activeLayerId: selected }));
  createLayerCommands(editor).setCollapsed('room', true);
  expect(editor.doc()).toMatchObject({ layers: [{ collapsed: true }, {}], activeLayerId: expected });
  // `selectedIds` has to follow the active layer. If the new active layer is not in the set, the
  // subscription replaces the set with that one id.
  expect([...editor.ui.getState().selectedIds]).toEqual([expected]);
});

test('fits a large photo to the document, and clears the selection', () => {
  const frame = { width: 100, height: 50 };
  const editor = createImageEditor(createEditorDocument(createNewImageDocument(frame, 'transparent').doc));
  const { addPicture } = createLayerCommands(editor);
  // A size is enough here, since the test never looks at pixels.
  const photo = { width: 400, height: 400 } as Canvas;
  const selection = { kind: 'rect', x: 0, y: 0, width: 10, height: 10 } as const;
  editor.document.select(selection);
  addPicture(photo, 'Photo', { center: { x: 5, y: 5 } });
  // The height limits the size: 400 × 50 / 400 = 50. The photo is then centered in the document,
  // with x = (100 - 50) / 2 = 25. Around the requested center, x and y would both be -20.
  expect(editor.activeLayer()).toMatchObject({ x: 25, y: 0, width: 50, height: 50 });
  // `toBe` compares identity: the layer is shown at 50 × 50, but its surface is still the canvas
  // of 400 × 400 that was passed in.
  expect(editor.document.surfaces.get(editor.activeLayer()?.id ?? '')?.canvas).toBe(photo);
  expect(editor.document.state.getState().selection).toBeNull();
});

test('adds a layer to the selection and removes it again', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const [wall, sofa] = [createRasterLayer('Wall'), createRasterLayer('Sofa')];
  const editor = createImageEditor(createEditorDocument({ ...doc, layers: [wall, sofa], activeLayerId: wall.id }));
  // Activating "Sofa" triggers the subscription, which can reduce the selection to that layer.
  // `chooseLayer` reads the old set before this and writes the combined set afterwards, so "Wall"
  // is kept.
  editor.chooseLayer(sofa.id, { adds: true });
  expect([...editor.ui.getState().selectedIds]).toEqual([wall.id, sofa.id]);
  // "Sofa" is now the active layer, so removing it has to activate another one. The last of the
  // remaining layers is taken, here "Wall".
  editor.chooseLayer(sofa.id, { adds: true });
  expect([...editor.ui.getState().selectedIds]).toEqual([wall.id]);
});
