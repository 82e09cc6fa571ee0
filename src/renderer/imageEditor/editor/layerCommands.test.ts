// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { Canvas } from '../document/surfaces.ts';
import type { ImageEditor } from './imageEditor.ts';
import { createLayerCommands } from './layerCommands.ts';

test('keeps the text open and active in which the user is writing when a picture arrives', () => {
  let doc = { width: 100, height: 100, layers: [{ id: 'title', type: 'text' }], activeLayerId: 'title' } as never;
  const document = {
    change(edit: (before: ImageDocument) => never) {
      doc = edit(doc);
    },
  };
  const ui = { getState: () => ({ textId: 'title' }) };
  const { addPicture } = createLayerCommands({ document, ui, doc: () => doc } as unknown as ImageEditor);
  addPicture({ width: 50, height: 50 } as Canvas, 'Oak');
  expect(doc).toMatchObject({ layers: [{ id: 'title' }, { name: 'Oak' }], activeLayerId: 'title' });
});

test.each([
  [
    'a hidden layer',
    [
      { id: 'room', type: 'raster', visible: true },
      { id: 'sofa', type: 'raster', visible: false },
    ],
  ],
  ['a hidden group', [{ id: 'sofas', type: 'group', visible: false, children: [] }]],
])('keeps %s that is selected for a merge', (_, layers) => {
  const change = vi.fn();
  const ui = { getState: () => ({ selectedIds: new Set(layers.map(({ id }) => id)) }) };
  createLayerCommands({ document: { change }, ui, doc: () => ({ layers }) } as unknown as ImageEditor).mergeDown();
  expect(change).not.toHaveBeenCalled();
});
