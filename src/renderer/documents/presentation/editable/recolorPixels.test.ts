/*
 * Runs single pixels through each color effect and compares all four channels, including alpha.
 */
import { expect, test } from 'vitest';
import type { PictureAdjustments } from '../model/appearance.ts';
import { recolorPixels } from './recolorPixels.ts';

const WHITE = [255, 255, 255, 255];
const BLACK = [0, 0, 0, 255];
const GRAY = [128, 128, 128, 255];

// Half values round to the even neighbor in a clamped array, so 127.5 is stored as 128. The
// threshold 0.4 means 102, which gray 128 exceeds.
test.each<[PictureAdjustments, number[], number[]]>([
  [{ duotone: ['#491B00', '#FFEEDD'] }, WHITE, [255, 238, 221, 255]],
  [{ duotone: ['#491B00', '#FFEEDD'] }, BLACK, [73, 27, 0, 255]],
  [{ clrChange: { from: '#FFFFFF', to: '#FFFFFF00' } }, [252, 255, 255, 255], [255, 255, 255, 0]],
  [{ clrChange: { from: '#FFFFFF', to: '#FFFFFF00' } }, GRAY, GRAY],
  [{ biLevel: { thresh: 0.4 } }, GRAY, WHITE],
  [{ lum: { bright: 0.5, contrast: 0 } }, BLACK, [128, 128, 128, 255]],
  [{ lum: { bright: 0, contrast: -1 } }, WHITE, [128, 128, 128, 255]],
])('%j changes %j to %j', (adjustments, pixel, changed) => {
  // The pixels are changed in place, so every case needs its own copy of the shared constants.
  const pixels = Uint8ClampedArray.from(pixel);
  recolorPixels(pixels, adjustments);
  expect([...pixels]).toEqual(changed);
});
