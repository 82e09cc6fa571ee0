/*
 * Checks the box corrections through their single entry point, `applyBoxCorrections`. Each case
 * lists elements and the corrected boxes expected for them, in the same order, so unchanged
 * neighbours are checked too.
 */
import { expect, test } from 'vitest';
import { applyBoxCorrections, type Box } from './boxGeometryHelper.ts';

/**
 * Takes the numbers in the order of `Box`: top, left, bottom, right.
 */
const wall = (...box_2d: Box) => ({ surface: 'wall', box_2d });
const floor = (...box_2d: Box) => ({ surface: 'floor', box_2d });
const rug = (pin_position: object | null, ...box_2d: Box) => ({ surface: 'rug', box_2d, pin_position });

// In the rug cases, the floor is 1000 wide and 400 high, so the new rug gets half of each: 500 by
// 200 around the pin at (100, 800). That gives x from -150 to 350, cut to 0 at the floor's edge,
// and y from 700 to 900.
test.each<[string, object[], (Box | null)[]]>([
  [
    'removes the parts of a wall that smaller walls at its ends cover',
    [wall(0, 0, 600, 1000), wall(0, 0, 500, 200), wall(50, 700, 600, 1000)],
    [
      [0, 200, 600, 700],
      [0, 0, 500, 200],
      [50, 700, 600, 1000],
    ],
  ],
  [
    'keeps the left side if both walls have the same width',
    [wall(0, 0, 600, 1000), wall(0, 400, 600, 600)],
    [
      [0, 0, 600, 400],
      [0, 400, 600, 600],
    ],
  ],
  [
    'ignores low walls',
    [wall(0, 0, 600, 1000), wall(0, 0, 200, 200)],
    [
      [0, 0, 600, 1000],
      [0, 0, 200, 200],
    ],
  ],
  [
    'shrinks a rug that covers the whole floor around its pin',
    [floor(600, 0, 1000, 1000), rug({ x: 100, y: 800 }, 610, 20, 990, 980)],
    [
      [600, 0, 1000, 1000],
      [700, 0, 900, 350],
    ],
  ],
  [
    'shrinks a rug whose position is not in a pin',
    [floor(600, 0, 1000, 1000), { ...rug(null, 610, 20, 990, 980), x: 100, y: 800 }],
    [
      [600, 0, 1000, 1000],
      [700, 0, 900, 350],
    ],
  ],
  [
    'keeps a rug without a pin',
    [floor(600, 0, 1000, 1000), rug(null, 610, 20, 990, 980)],
    [
      [600, 0, 1000, 1000],
      [610, 20, 990, 980],
    ],
  ],
  ['ignores invalid boxes', [{ surface: 'wall', box_2d: [5, 5, 5, 9] }], [null]],
])('%s', (_, elements, boxes) => {
  expect(applyBoxCorrections(elements).map(({ samBox_2d }) => samBox_2d)).toEqual(boxes);
});
