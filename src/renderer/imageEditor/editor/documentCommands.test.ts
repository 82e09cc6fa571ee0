// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { pause } from '../../../shared/async/pause.ts';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { createDocumentCommands, type DocumentCommands } from './documentCommands.ts';
import { createImageEditor, type ImageEditor } from './imageEditor.ts';
import { createLayerCommands } from './layerCommands.ts';

test('does not enlarge a document beyond the size that can be saved', () => {
  const { doc } = createNewImageDocument({ width: 9_000, height: 8_000 }, 'transparent');
  const editor = createImageEditor(createEditorDocument(doc));
  // This crop would give 10,500 × 8,000 = 84 million pixels, so the width stays at 9,000. The next
  // one gives 80 million and is accepted.
  editor.crop({ x: -500, y: 0, width: 10_500, height: 8_000 });
  expect(editor.doc().width).toBe(9_000);
  editor.crop({ x: -500, y: 0, width: 10_000, height: 8_000 });
  expect(editor.doc().width).toBe(10_000);
});

// Otherwise, the commands would change the whole layer, or a cleared selection would appear again.
test('changes nothing while an area is being selected', async () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const layer = createRasterLayer('Sofa');
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id });
  const startPainting = vi.fn(() => null);
  // The spy replaces the document's own method and returns null, so a command that got as far as
  // painting would be recorded without drawing anything.
  const editor = createImageEditor({ ...document, startPainting });
  const [commands, layers, before] = [createDocumentCommands(editor), createLayerCommands(editor), editor.doc()];
  // The work is deliberately not awaited yet. The commands below run while its pause is still
  // pending, which is what makes the editor busy.
  const selecting = editor.work(() => pause(5));
  commands.clear();
  commands.rotate(1);
  commands.selectAll();
  layers.addMask();
  layers.copyToLayer();
  layers.nudge({ x: 1, y: 0 });
  await selecting;
  expect(startPainting).not.toHaveBeenCalled();
  expect(document.state.getState()).toMatchObject({ doc: before, selection: null });
});

// The expected places follow from a 100 by 50 picture with the area at (10, 10), 20 wide and 10
// high. Rotating maps (x, y) to (50 - y, x), so the corner lands at (40, 10) and the area becomes
// 10 by 20. Flipping maps x to 100 - x, so the area's right edge at 30 becomes its left edge at
// 70. Resizing halves every number. The larger canvas gets its 20 new columns on the left, which
// moves everything from x = 10 to x = 30.
test.each<[string, (commands: DocumentCommands) => void, object]>([
  [
    'rotated',
    ({ rotate }) => rotate(1),
    { area: { x: 30, y: 10, width: 10, height: 20 }, corner: { x: 40, y: 10 }, guide: { axis: 'y', at: 10 } },
  ],
  [
    'flipped',
    ({ flip }) => flip('x'),
    { area: { x: 70, y: 10, width: 20, height: 10 }, corner: { x: 90, y: 10 }, guide: { axis: 'x', at: 90 } },
  ],
  [
    'resized',
    ({ resizeImage }) => resizeImage({ width: 50, height: 25 }),
    { area: { x: 5, y: 5, width: 10, height: 5 }, corner: { x: 5, y: 5 }, guide: { axis: 'x', at: 5 } },
  ],
  [
    'given a larger canvas',
    ({ resizeCanvas }) => resizeCanvas({ width: 120, height: 50 }, { x: 1, y: 0 }),
    { area: { x: 30, y: 10, width: 20, height: 10 }, corner: { x: 30, y: 10 }, guide: { axis: 'x', at: 30 } },
  ],
])(
  'clears the selection, and keeps guides and unfinished edits at their place if the picture is %s',
  (_, change, expected) => {
    const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
    const document = createEditorDocument({ ...doc, guides: [{ axis: 'x', at: 10 }] });
    const editor = createImageEditor(document);
    const area = { x: 10, y: 10, width: 20, height: 10 };
    const corner = { x: 10, y: 10 };
    document.select({ kind: 'rect', ...area });
    editor.ui.setState({ crop: area, corners: [corner] });
    // Reads both stores anew at each call: the crop and corners are in the editor's interface
    // state, the selection and guides in the document's state.
    const places = () => {
      const { crop, corners } = editor.ui.getState();
      const { selection, doc } = document.state.getState();
      return { selection, crop, corner: corners[0], guide: doc.guides?.[0] };
    };
    const before = places();
    change(createDocumentCommands(editor));
    // The crop starts out equal to the selected area, so `area` is the expected crop, while the
    // selection itself must be gone.
    const { area: crop, ...rest } = expected as { area: object };
    expect(places()).toEqual({ selection: null, crop, ...rest });
    // One undo must bring back the selection, crop and corners together with the document,
    // although the crop and corners are kept outside it.
    document.undo();
    expect(places()).toEqual(before);
  },
);

// The number is the expected width afterwards: 30 if the crop was applied, 100 if the picture was
// left as it was.
test.each<[string, number, (editor: ImageEditor) => void]>([
  ['applies an open crop before the document is left', 30, (editor) => createDocumentCommands(editor).finishEdits()],
  ['applies an open crop if another tool is chosen', 30, (editor) => editor.chooseTool('brush')],
  ['keeps the frame if the crop tool is chosen again', 100, (editor) => editor.chooseTool('crop')],
])('%s', (_, width, run) => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const editor = createImageEditor(createEditorDocument(doc));
  const crop = { x: 10, y: 0, width: 30, height: 20 };
  editor.ui.setState({ crop });
  run(editor);
  // An applied crop must also close its frame, while a frame that was kept must be unchanged.
  expect([editor.doc().width, editor.ui.getState().crop]).toEqual([width, width === 30 ? null : crop]);
});

test('crops to the part of the selection that is in the picture, and selects nothing then', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const document = createEditorDocument(doc);
  const editor = createImageEditor(document);
  // The selection reaches from x = -5 to 15. Only 0 to 15 lies in the picture, so the cropped
  // width is 15 and not 20.
  document.select({ kind: 'rect', x: -5, y: 10, width: 20, height: 10 });
  createDocumentCommands(editor).cropToSelection();
  expect(document.state.getState()).toMatchObject({ doc: { width: 15, height: 10 }, selection: null });
});
