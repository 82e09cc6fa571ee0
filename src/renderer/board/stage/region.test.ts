import { expect, it } from 'vitest';
import { clampRegion, firstRegion, movedRegion, pixelsOf, readRegion, stretchedRegion } from './region.ts';

const PICTURE = { width: 400, height: 200 };

it.each([
  [
    { x: -10, y: 150, width: 60, height: 100 },
    { x: 0, y: 150, width: 50, height: 50 },
  ],
  [{ x: 400, y: 0, width: 50, height: 50 }, null],
  [{ x: 10, y: 10, width: 0, height: 50 }, null],
])('clips a region to its image: %o', (rect, expected) => {
  expect(clampRegion(rect, PICTURE)).toEqual(expected);
  expect(clampRegion(rect, { width: 0, height: 0 })).toBeNull();
});

it('stays inside the image and never flips over', () => {
  const region = firstRegion(PICTURE);
  expect(pixelsOf(region, PICTURE)).toEqual({ x: 150, y: 50, width: 100, height: 100 });
  expect(movedRegion(region, { x: 2, y: -2 })).toMatchObject({ x: 0.75, y: 0, width: 0.25, height: 0.5 });
  expect(stretchedRegion(region, 'nw', { x: 1, y: -1 })).toMatchObject({ x: 0.585, y: 0, height: 0.75 });
  expect(stretchedRegion(region, 'se', { x: -1, y: 1 })).toMatchObject({
    x: 0.375,
    width: expect.closeTo(0.04),
    height: 0.75,
  });
});

it('validates stored regions', () => {
  expect(readRegion({ x: 0.5, y: 0, width: 3, height: 1 })).toEqual({ x: 0.5, y: 0, width: 0.5, height: 1 });
  expect(readRegion({ x: 0.5 })).toBeNull();
});
