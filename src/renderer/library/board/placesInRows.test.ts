/*
 * Checks that media added together get separate places, centred on the given point or to the right
 * of files already there.
 */
import { expect, it } from 'vitest';
import { placesOfMedia } from './placesInRows.ts';

const at = { x: 0, y: 0 };

it('puts videos side by side instead of on top of each other', () => {
  expect(placesOfMedia(1, { at, files: 0 })).toEqual([at]);
  // Two columns start at (1 - 2) / 2 = -0.5 steps of 384 pixels, which is -192.
  expect(placesOfMedia(2, { at, files: 0 }).map(({ x }) => x)).toEqual([-192, 192]);
  expect(new Set(placesOfMedia(6, { at, files: 0 }).map(({ x, y }) => `${x} ${y}`)).size).toBe(6);
  // Two pictures extend 384 pixels to the right.
  expect(placesOfMedia(1, { at, files: 2 })).toEqual([{ x: 576, y: 0 }]);
});
