/*
 * Checks that the matrix made from two boxes carries the old box onto the new one.
 */
import { expect, test } from 'vitest';
import { boxAfter, IDENTITY } from '../editor/transformLayer.ts';
import { changeOfSource } from './movedSource.ts';

const sent = { x: 10, y: 20, width: 100, height: 50 };

test.each([
  ['moved', { ...sent, x: 300 }],
  ['scaled', { x: 0, y: 5, width: 200, height: 100 }],
])('places a result on its layer that was %s meanwhile', (_, now) => {
  expect(boxAfter(changeOfSource(sent, now), sent)).toEqual(now);
});

test('keeps the place of a result if its layer was painted on or deleted', () => {
  // The widths give a scale of 160 / 100 = 1.6, which needs a height of 80. It is still 50.
  expect(changeOfSource(sent, { ...sent, width: 160 })).toBe(IDENTITY);
  expect(changeOfSource(sent, null)).toBe(IDENTITY);
});
