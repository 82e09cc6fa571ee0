/*
 * Turns a 300 by 200 document with one text and one guide by a quarter turn, then turns the result
 * back. The later calls take the output of the first one, so the stored `turns` value has to be
 * right for them to work. The canvas list is empty, so only the document's data is compared.
 */
import { expect, test } from 'vitest';
import type { ImageDocument, TextLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { isImageDocument } from '../../../shared/imageEditor/imageDocumentShape.ts';
import { turnDocument } from './turnDocument.ts';

const text = {
  ...{
    id: 'title',
    name: 'Title',
    type: 'text',
    visible: true,
    opacity: 1,
    blend: 'normal',
    text: 'Oak',
    x: 10,
    y: 20,
  },
  ...{ size: 12, leading: 120, align: 'left', color: '#000000', font: 'Arial' },
  ...{ bold: false, italic: false, underline: false, strike: false },
} as TextLayer;
const saved: ImageDocument = {
  ...{ docId: 'doc', width: 300, height: 200, layers: [text], activeLayerId: null },
  ...{ foreground: '#000000', background: '#ffffff', guides: [{ axis: 'x', at: 30 }] },
};

test('opens a document in the rotation of its node, and turns it back with the node', () => {
  const turned = turnDocument(saved, [], 1)?.doc;
  expect(turned).toMatchObject({ width: 200, height: 300, turns: 1, guides: [{ axis: 'y', at: 30 }] });
  // A clockwise quarter turn maps (x, y) to (200 - y, x), so the text at (10, 20) moves to (180,
  // 10).
  expect(turned?.layers).toMatchObject([{ x: 180, y: 10 }]);
  expect(isImageDocument(turned)).toBe(true);
  // It was saved in this rotation.
  expect(turned && turnDocument(turned, [], 1)).toBeNull();
  const { turns, ...back } = (turned && turnDocument(turned, [], 0)?.doc) ?? saved;
  expect(turns).toBeUndefined();
  expect(back).toMatchObject({ width: 300, height: 200, guides: saved.guides, layers: [{ x: 10, y: 20 }] });
});
