// @vitest-environment jsdom
import { Group, Rect } from 'fabric';
import { expect, test } from 'vitest';
import { clipPathOf } from './imageMask.ts';
import { createStoredObjects, storedGroup, storedObject } from './storedObjects.ts';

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

test('keeps the places of grouped objects', async () => {
  const members = [
    {
      type: 'path',
      path: [['M', 40, 30], ['L', 60, 70], ['L', 40, 70], ['Z']],
      left: 50,
      top: 50,
      originX: 'center',
      originY: 'center',
    },
    { type: 'i-text', text: 'March', left: 300, top: 90, originX: 'center', originY: 'top' },
  ];
  const placesOf = (objects: Awaited<ReturnType<typeof createStoredObjects>>) =>
    objects.map((object) => object.getCenterPoint()).map(({ x, y }) => [expect.closeTo(x), expect.closeTo(y)]);
  const expected = placesOf(await createStoredObjects(members, async () => null));
  const record = await storedGroup(members, { id: 'chart' });
  expect(record).toMatchObject({ type: 'group', id: 'chart', sornTool: 'object-group' });
  const [group] = await createStoredObjects([record ?? {}], async () => null);
  const objects = group instanceof Group ? group.removeAll() : [];
  expect(objects.map((object) => object.getCenterPoint()).map(({ x, y }) => [x, y])).toEqual(expected);
});
