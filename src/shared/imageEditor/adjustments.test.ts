/*
 * Checks the limits of adjustment parameters and the exact pixel values that adjustments produce.
 * The pixel tests pass small RGBA arrays, which are changed in place, and compare every channel,
 * so a change to alpha would fail too. The expected numbers include the rounding of
 * `Uint8ClampedArray`.
 */
import { expect, it } from 'vitest';
import {
  type AdjustmentKind,
  applyAdjustment,
  defaultAdjustmentParams,
  isValidAdjustmentParams,
  setAdjustmentParam,
} from './adjustments.ts';

/**
 * The narrowest valid levels: 102 − 100 is exactly the minimum width of 2.
 */
const levels = { inBlack: 100, inWhite: 102, gamma: 1, outBlack: 0, outWhite: 255 };

it.each<[string, AdjustmentKind, object, boolean]>([
  ['a width of two levels', 'levels', levels, true],
  ['a width of one level', 'levels', { ...levels, inWhite: 101 }, false],
  ['an unknown parameter', 'levels', { ...levels, more: 1 }, false],
  ['a missing parameter', 'brightnessContrast', { brightness: 1 }, false],
  ['a fraction', 'hueSaturation', { hue: 1.5, saturation: 0, lightness: 0 }, false],
  ['a value that is not a number', 'hueSaturation', { hue: Number.NaN, saturation: 0, lightness: 0 }, false],
])('checks parameters with %s', (_case, kind, params, isValid) => {
  expect(isValidAdjustmentParams(kind, params)).toBe(isValid);
});

// White is at 50, so black stops at 50 − 2 = 48 although 200 was requested.
it('keeps the black level below the white level while a slider moves', () => {
  const moved = setAdjustmentParam('levels', { ...defaultAdjustmentParams('levels'), inWhite: 50 }, 'inBlack', 200);
  expect(moved.inBlack).toBe(48);
});

// With a lightness of 50, a channel of 0 becomes 127.5, which is stored as 128.
it.each<[string, AdjustmentKind, object, number[]]>([
  ['turns red to green', 'hueSaturation', { hue: 120, saturation: 0, lightness: 0 }, [0, 255, 0, 128]],
  ['only makes colors lighter', 'hueSaturation', { hue: 0, saturation: 0, lightness: 50 }, [255, 128, 128, 128]],
  ['inverts', 'levels', { ...defaultAdjustmentParams('levels'), outBlack: 255, outWhite: 0 }, [0, 255, 255, 128]],
  ['changes nothing', 'brightnessContrast', { brightness: 0, contrast: 0 }, [255, 0, 0, 128]],
])('%s and keeps the transparency', (_case, kind, params, expected) => {
  const pixels = new Uint8ClampedArray([255, 0, 0, 128]);
  expect([...applyAdjustment(pixels, kind, params as never)]).toEqual(expected);
});

// The full change is from 100 to 150, and half the strength gives 125. The second pixel has a
// weight of 0 and stays the same.
it('applies a mask as weights', () => {
  const pixels = new Uint8ClampedArray([100, 100, 100, 255, 100, 100, 100, 255]);
  const weights = new Uint8ClampedArray([0, 0, 0, 255, 0, 0, 0, 0]);
  const params = { brightness: 50, contrast: 0 };
  expect([...applyAdjustment(pixels, 'brightnessContrast', params, { weights, strength: 0.5 })]).toEqual([
    ...[125, 125, 125, 255],
    ...[100, 100, 100, 255],
  ]);
});
