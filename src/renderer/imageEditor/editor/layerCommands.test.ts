// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { Canvas } from '../document/surfaces.ts';
import type { ImageEditor } from './imageEditor.ts';

/**
 * `vi.mock` is moved above the imports, so the mock that its factory uses has to be hoisted as
 * well. By default the user answers no.
 */
const confirm = vi.hoisted(() => vi.fn(async () => false));
// Everything else in the module stays real, because the commands may import more than the dialog.
vi.mock('../../ui/index.ts', async (original) => ({ ...(await original<object>()), confirm }));

/**
 * Merging gets an empty object instead of a composed picture. The tests below therefore check
 * positions, sizes and blend modes, but no pixels.
 */
const composeDocument = vi.hoisted(() => vi.fn((..._: unknown[]) => ({})));
vi.mock('../document/compositing/composeDocument.ts', () => ({ composeDocument }));

import { createLayerCommands } from './layerCommands.ts';

test('keeps the text open and active in which the user is writing when a picture arrives', () => {
  let doc = { width: 100, height: 100, layers: [{ id: 'title', type: 'text' }], activeLayerId: 'title' } as never;
  const document = {
    change(edit: (before: ImageDocument) => never) {
      // The edit runs at once on the current document, so `doc()` returns the result directly
      // after a command.
      doc = edit(doc);
    },
  };
  const ui = { getState: () => ({ textId: 'title' }) };
  const { addPicture } = createLayerCommands({ document, ui, doc: () => doc } as unknown as ImageEditor);
  addPicture({ width: 50, height: 50 } as Canvas, 'Oak', { center: { x: 30, y: 40 } });
  // The picture is centered on the given point: x = 30 - 50 / 2 = 5 and y = 40 - 50 / 2 = 15. It
  // is added above the text, but must not become active.
  expect(doc).toMatchObject({ layers: [{ id: 'title' }, { name: 'Oak', x: 5, y: 15 }], activeLayerId: 'title' });
});

test('keeps merged pixels outside of the document, but not when it is flattened', async () => {
  const canvas = {
    width: 80,
    height: 40,
    // All pixels are opaque, so the visible bounds of each layer are its full box.
    getContext: () => ({
      getImageData: (_x: number, _y: number, width: number, height: number) => ({
        data: new Uint8ClampedArray(width * height * 4).fill(255),
      }),
    }),
  };
  const layers = ['room', 'sofa'].map((id) => ({ id, type: 'raster', visible: true, y: 0, width: 80, height: 40 }));
  // The layers cover x from 0 to 80 and from 60 to 140, so the second one extends 40 pixels beyond
  // the document.
  const before = { width: 100, height: 50, layers: layers.map((layer, index) => ({ ...layer, x: 60 * index })) };
  // Merging keeps the full width of 140, while flattening cuts it to the 100 of the document. The
  // height is 50 in each case, although the layers are only 40 high, because the result also
  // covers the document.
  for (const [command, width] of [
    ['mergeDown', 140],
    ['mergeVisible', 140],
    ['flatten', 100],
  ] as const) {
    // Each command starts again from the same two layers.
    let doc = before as never;
    const document = {
      surfaces: { get: () => ({ canvas }) },
      change(edit: (before: ImageDocument) => never) {
        doc = edit(doc);
      },
    };
    const ui = { getState: () => ({ selectedIds: new Set(['room', 'sofa']) }) };
    const editor = { document, ui, doc: () => doc, chooseLayer() {} } as unknown as ImageEditor;
    await createLayerCommands(editor)[command]();
    await vi.waitFor(() => expect(doc).toMatchObject({ layers: [{ x: 0, y: 0, width, height: 50 }] }));
  }
});

test('keeps an AI result that arrives while the user is asked about hidden layers', async () => {
  const layer = { type: 'raster', visible: true, x: 0, y: 0, width: 0, height: 0 };
  const hidden = { ...layer, id: 'hidden', visible: false };
  let doc = { width: 100, height: 50, layers: [hidden] };
  const document = { surfaces: { get: () => undefined }, change: vi.fn() };
  // The new layer is added before the promise resolves, as if it arrived while the dialog was
  // open. This answer is used once, and later calls get the default again.
  confirm.mockImplementationOnce(async () => {
    doc = { ...doc, layers: [hidden, { ...layer, id: 'AI' }] };
    return true;
  });
  const editor = { document, ui: { getState: () => ({}) }, doc: () => doc, chooseLayer() {} } as unknown as ImageEditor;
  await createLayerCommands(editor).flatten();
  // The user only agreed to lose the layers that existed when the question was asked, so the
  // command has to give up.
  expect(document.change).not.toHaveBeenCalled();
});

test('changes the opacity and the blend mode of all selected layers', () => {
  const room = { id: 'room', type: 'raster', opacity: 1, blend: 'normal' };
  let doc = { layers: [{ ...room, id: 'sofa' }, { ...room, id: 'lamp' }, room] } as never;
  const document = {
    change(edit: (before: ImageDocument) => never) {
      doc = edit(doc);
    },
  };
  const ui = { getState: () => ({ selectedIds: new Set(['sofa', 'lamp']) }) };
  const commands = createLayerCommands({ document, ui, doc: () => doc } as unknown as ImageEditor);
  commands.setOpacity(0.5);
  commands.setBlend('multiply');
  // Only groups support this mode.
  commands.setBlend('pass-through');
  const changed = { opacity: 0.5, blend: 'multiply' };
  // The selected layers still have "multiply", so the last call had no effect on them. `room` was
  // not selected and keeps its values.
  expect(doc).toEqual({ layers: [expect.objectContaining(changed), expect.objectContaining(changed), room] });
});

test.each([
  ['of the lowest one', ['multiply', 'normal'], 'multiply'],
  ['of a group without one of its own', ['pass-through', 'multiply'], 'normal'],
])('merges layers with the blend mode %s', async (_, blends, expected) => {
  const layer = { type: 'raster', visible: true, x: 0, y: 0, width: 0, height: 0 };
  // The first blend mode belongs to the lowest layer, since layers are stored from bottom to top.
  let doc = { width: 100, height: 50, layers: blends.map((blend, id) => ({ ...layer, id: `${id}`, blend })) } as never;
  const change = vi.fn((edit: (before: ImageDocument) => never) => {
    doc = edit(doc);
  });
  const document = { surfaces: { get: () => undefined }, change };
  const ui = { getState: () => ({ selectedIds: new Set(['0', '1']) }) };
  createLayerCommands({ document, ui, doc: () => doc, chooseLayer() {} } as unknown as ImageEditor).mergeDown();
  // The command is not awaited above, so the test waits until the change has been made.
  await vi.waitFor(() => expect(change).toHaveBeenCalled());
  expect(doc).toMatchObject({ layers: [{ blend: expected }] });
});

test('limits a new adjustment to the selection, in the same undo step', () => {
  vi.stubGlobal('Path2D', class {});
  // The selection is drawn into a mask canvas, which the test environment cannot create. The
  // drawing methods can be empty, because only the presence of the canvas is checked.
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({ fillRect() {}, fill() {} });
    },
  );
  const change = vi.fn();
  const selection = { kind: 'rect', x: 0, y: 0, width: 20, height: 20 };
  const document = { change, state: { getState: () => ({ selection }) } };
  const doc = { width: 100, height: 50, layers: [], activeLayerId: null };
  const ui = { getState: () => ({}) };
  const editor = { document, ui, doc: () => doc, chooseLayer() {} } as unknown as ImageEditor;
  createLayerCommands(editor).addAdjustment('levels');
  // This comes before the expectations, so that a failing one does not leave the stubs in place
  // for later tests.
  vi.unstubAllGlobals();
  const [[edit, options]] = change.mock.calls as [[(before: object) => ImageDocument, { surfaces: unknown }]];
  // The mocked `change` only records the edit, so the test has to run it to get the new layer.
  const [layer] = edit(doc).layers;
  // The mask covers the whole document, not just the 20 × 20 pixels of the selection.
  expect(layer).toMatchObject({ type: 'adjustment', mask: { fill: 0, width: 100, height: 50 } });
  // The canvas is stored under the id of the new layer, and the selection is cleared in the same
  // call. Separate calls could become separate undo steps.
  expect(options).toMatchObject({ surfaces: [[layer?.id, 'maskCanvas', expect.anything()]], selection: null });
});

test('flips the mask of an adjustment', () => {
  const pen = { save() {}, restore() {}, fillRect() {}, setTransform: vi.fn(), drawImage() {} };
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => pen;
    },
  );
  const frame = { x: 0, y: 0, width: 100, height: 50 };
  const doc = { ...frame, layers: [{ id: 'levels', type: 'adjustment', mask: { ...frame, fill: 0 } }] };
  // An adjustment has no pixels of its own, so its surface only has a mask canvas. The frame
  // serves as one because it has a width and a height.
  const surfaces = { get: () => ({ maskCanvas: frame }) };
  const document = {
    surfaces,
    state: { getState: () => ({ doc }) },
    change: (edit: (before: object) => void) => edit(doc),
  };
  const ui = { getState: () => ({ selectedIds: new Set(['levels']) }) };
  createLayerCommands({ document, ui, doc: () => doc } as unknown as ImageEditor).flip('x');
  vi.unstubAllGlobals();
  // The matrix maps x to 100 - x, so 30 becomes 70. Without the shift by 100, the mirrored mask
  // would be drawn left of the canvas.
  expect(pen.setTransform).toHaveBeenCalledWith(-1, 0, 0, 1, 100, 0);
});

test('undoes the moves of two layers separately', () => {
  const change = vi.fn();
  // The selection is read through `getState` at each call, so assigning a new set is enough to
  // switch layers.
  let selectedIds = new Set(['sofa']);
  const ui = { getState: () => ({ transform: null, selectedIds }) };
  const document = { change, state: { getState: () => ({ selection: null }) } };
  const { nudge } = createLayerCommands({ document, ui } as unknown as ImageEditor);
  nudge({ x: 1, y: 0 });
  selectedIds = new Set(['lamp']);
  nudge({ x: 1, y: 0 });
  const [first, second] = change.mock.calls.map(([, options]) => options.mergeKey);
  // With a shared key, both moves could be merged into one undo step.
  expect(first).not.toBe(second);
});

test.each(['flatten', 'mergeVisible', 'mergeDown'] as const)(
  'asks before %s deletes a hidden layer in a group',
  (command) => {
    // Earlier tests also opened the dialog, and their calls would break the count below. The
    // default answer is kept.
    confirm.mockClear();
    const change = vi.fn();
    // The group around this layer is visible, so a check of the top level alone would not find the
    // hidden layer.
    const sofa = { id: 'sofa', type: 'raster', visible: false };
    const room = { id: 'room', type: 'group', visible: true, children: [sofa] };
    const layers = [{ id: 'wall', type: 'raster', visible: true }, room];
    const ui = { getState: () => ({ selectedIds: new Set(['wall', 'room']) }) };
    // The call is not awaited: the question has to be asked before the command first waits for
    // anything.
    void createLayerCommands({ document: { change }, ui, doc: () => ({ layers }) } as unknown as ImageEditor)[
      command
    ]();
    expect(confirm).toHaveBeenCalledOnce();
    expect(change).not.toHaveBeenCalled();
  },
);
