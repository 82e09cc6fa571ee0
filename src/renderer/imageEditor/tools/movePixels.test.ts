// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { createImageEditor } from '../editor/imageEditor.ts';
import { startMovingPixels } from './movePixels.ts';

test('starts no stroke on an empty layer, because undo and saving would wait for its end', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const layer = createRasterLayer('Empty');
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id });
  document.select({ kind: 'rect', x: 10, y: 10, width: 20, height: 20 });
  const start = { x: 15, y: 15, pressure: 1, shift: false, alt: false, mod: false };
  expect(startMovingPixels(createImageEditor(document), start)).toBeNull();
  expect(document.isPainting()).toBe(false);
});
