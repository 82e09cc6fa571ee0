import { expect, test } from 'vitest';
import { noteImageScales } from './imageScales.ts';

test('finds the largest scale of an image on all pages, also in groups', () => {
  const image = (id: string, scaleX: number, scaleY = scaleX) => ({
    type: 'sorn-drawing-image',
    sornDrawingMediaId: id,
    scaleX,
    scaleY,
  });
  const scales = new Map<string, number>();
  noteImageScales([image('plan', 0.25), image('photo', -0.5, 0.1)], scales);
  noteImageScales([{ type: 'group', scaleX: 2, objects: [image('plan', 0.5), { type: 'rect' }] }], scales);
  noteImageScales([image('plan', 0.125)], scales);
  expect(Object.fromEntries(scales)).toEqual({ plan: 1, photo: 0.5 });
});
