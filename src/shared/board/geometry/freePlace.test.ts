/*
 * Runs a table of wanted and taken rectangles through `nearestFreePlace` with a gap of 10.
 */
import { expect, test } from 'vitest';
import { nearestFreePlace } from './freePlace.ts';

const rect = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height });

// In the last case, 30 right or 40 left is still occupied, so 110 upwards wins.
test.each([
  ['keeps a free position', rect(0, 0), [rect(200, 0)], rect(0, 0)],
  ['uses the shortest way', rect(80, 10), [rect(0, 0)], rect(110, 10)],
  ['skips occupied positions', rect(80, 0), [rect(0, 0), rect(150, 0, 100, 300)], rect(80, -110)],
])('%s', (_name, wanted, taken, place) => {
  expect(nearestFreePlace(wanted, taken, 10)).toEqual(place);
});
