import { expect, test } from 'vitest';
import { normalizedBoxToPixels } from './pictureAnalysis.ts';

test.each([
  ['the whole picture', [0, 0, 1000, 1000], { x: 0, y: 0, width: 640, height: 480 }],
  ['a box without a width', [100, 500, 200, 500], { x: 320, y: 48, width: 1, height: 48 }],
  [
    'a box beyond the picture, with its corners swapped',
    [1200, 750, 500, -3],
    { x: 0, y: 240, width: 480, height: 240 },
  ],
] as const)('places %s', (_, box, expected) => {
  expect(normalizedBoxToPixels(box, { width: 640, height: 480 })).toEqual(expected);
});
