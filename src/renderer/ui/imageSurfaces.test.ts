import { expect, test } from 'vitest';
import { clampImageRect, dataUrlByteLength } from './imageSurfaces.ts';

test.each([
  ['data:image/png;base64,AAAA', 3],
  ['data:image/png;BASE64,AA\nA=', 2],
  ['data:,%EA%B0%80', 3],
  ['data:,100%', 4],
  ['no comma', 0],
])('%j contains %i bytes', (dataUrl, bytes) => {
  expect(dataUrlByteLength(dataUrl)).toBe(bytes);
});

test.each([
  [
    { x: 500, y: -5, width: 50, height: 900 },
    { x: 400, y: 0, width: 1, height: 300 },
  ],
  [
    { x: Number.NaN, y: 100, width: 0, height: 250 },
    { x: 0, y: 100, width: 1, height: 200 },
  ],
])('clips %j to the image', (rect, inside) => {
  expect(clampImageRect(rect, { width: 400, height: 300 })).toEqual(inside);
});
