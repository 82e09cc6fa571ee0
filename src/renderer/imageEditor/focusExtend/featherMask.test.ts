import { expect, test } from 'vitest';
import { featherMask } from './featherMask.ts';

const side = 9;
const square = Uint8Array.from({ length: side * side }, (_, index) => {
  const [x, y] = [index % side, Math.floor(index / side)];
  return x >= 3 && x <= 5 && y >= 3 && y <= 5 ? 255 : 0;
});
const row = (mask: Uint8Array | null) => [...(mask?.subarray(4 * side, 5 * side) ?? [])];

test('extends the edge outwards and keeps the solid part', () => {
  const [, , before = 0, first, middle, last, after] = row(featherMask(square, side, side, 2));
  expect([first, middle, last]).toEqual([255, 255, 255]);
  expect(before).toBeGreaterThan(0);
  expect(before).toBe(after);
});

test('can also blur the solid part', () => {
  expect(row(featherMask(square, side, side, 2, true))[3]).toBeLessThan(255);
});

test('returns a copy for a radius below half a pixel, and null without a mask', () => {
  const copy = featherMask(square, side, side, 0.4);
  expect(copy).toEqual(square);
  expect(copy).not.toBe(square);
  expect(featherMask(null, side, side, 2)).toBeNull();
});
