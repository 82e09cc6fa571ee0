// @vitest-environment jsdom
import { Rect } from 'fabric';
import { expect, test } from 'vitest';
import { clipPathOf } from './imageMask.ts';
import { createStoredObjects, storedObject } from './storedObjects.ts';

const size = { width: 400, height: 200 };

test('fits the outline of an image to its visible part', () => {
  const clipPath = clipPathOf({ ...size, sornImageMask: 'M 0.5 0 L 1 1 L 0 0.5 Z' });
  expect(clipPath?.path).toEqual([['M', 0, -100], ['L', 200, 100], ['L', -200, 0], ['Z']]);
  expect(clipPath).toMatchObject({ left: 0, top: 0, width: 400, height: 200 });
  for (const sornImageMask of ['none', undefined, { shape: 'circle' }])
    expect(clipPathOf({ ...size, sornImageMask })).toBeUndefined();
});

test('stores the outline of an image only once', () => {
  const record = { type: 'Image', sornDrawingMediaId: 'photo', sornImageMask: 'M 0 0 L 1 1 L 0 1 Z' };
  const clipPath = clipPathOf({ ...size, ...record })?.toObject();
  expect(storedObject({ ...record, clipPath })).toEqual({ ...record, type: 'sorn-drawing-image' });
  expect(storedObject(new Rect({ clipPath: new Rect() }).toObject())).toHaveProperty('clipPath');
});

test.each([
  ['an object', { type: 'rect' }],
  ['a grouped object', { type: 'group', objects: [{ type: 'rect', sornNews: 'b' }] }],
  ['a table', { type: 'table', sornTable: { rows: 1, columns: 1 } }],
])('keeps the fields of a newer version of the program in %s', async (_case, record) => {
  const [object] = await createStoredObjects([{ ...record, sornNews: 'a' }], async () => null);
  expect(object?.sornKept).toBeUndefined();
  const members = 'objects' in record && { objects: [{ sornNews: 'b' }] };
  expect(storedObject(object?.toObject())).toMatchObject({ sornNews: 'a', ...members });
});
