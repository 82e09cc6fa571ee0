import { expect, test, vi } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { type Selection, selectionOutlinePath } from '../document/selection.ts';
import { cropDocument } from '../editor/layerEdits.ts';
import { IDENTITY, multiply } from '../editor/transformLayer.ts';
import { fixArea, isCroppedOff, selectionOfArea } from './aiPanelState.ts';

class FakeCanvas {
  getContext = () => ({ save() {}, restore() {}, setTransform() {}, drawImage() {} });
}
vi.stubGlobal('OffscreenCanvas', FakeCanvas);

const box = { x: 20, y: 10, width: 4, height: 2 };
const mask = new FakeCanvas() as unknown as OffscreenCanvas;

test.each<[Selection, string]>([
  [{ kind: 'rect', ...box }, 'M38 10L40 10L40 14L38 14Z'],
  [{ kind: 'pixels', ...box, mask, outline: 'M20 10h4v2h-4v-2z' }, 'M40 10l0 4l-2 0l0 -4l2 0z'],
])('moves the area of a request with a document that is cropped and rotated: %o', (selection, outline) => {
  const doc = { width: 100, height: 50, layers: [] } as Partial<ImageDocument> as ImageDocument;
  const area = fixArea(selection, doc);
  const cropped = cropDocument(doc, { x: 10, y: 0, width: 80, height: 50 });
  const rotated = { ...cropped, matrix: multiply([0, 1, -1, 0, 50, 0], cropped.matrix ?? IDENTITY) };
  const now = selectionOfArea(area, rotated);
  expect(now && selectionOutlinePath(now)).toBe(outline);
});

test.each([
  [0, false],
  [30, true],
])('finds areas that were cropped off (left edge: %i)', (x, expected) => {
  const doc = { width: 100, height: 50, layers: [] } as Partial<ImageDocument> as ImageDocument;
  const cropped = cropDocument(doc, { x, y: 0, width: 50, height: 50 });
  const area = selectionOfArea(fixArea({ kind: 'rect', ...box }, doc), cropped);
  expect(area && isCroppedOff(area, cropped)).toBe(expected);
});
