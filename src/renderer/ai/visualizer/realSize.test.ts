/*
 * Checks that `scaleForWidth` and `repeatSizeOf` are inverse to each other for the width.
 */
import { expect, it } from 'vitest';
import { normalizeTilePatternSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { repeatSizeOf, scaleForWidth } from './realSize.ts';
import { LAYING_DEFAULTS } from './surfaces.ts';

// For the picture, the scale is 0.6 / 1.2 = 0.5, so the height is 0.4 * 0.5 = 0.2. A pattern
// ignores the material's size: 0.6 / 2.4 = 0.25.
it.each([
  ['a picture', null, 0.2],
  ['a tile pattern', normalizeTilePatternSettings({}), 0.6],
])('gives %s the width that the user enters, and keeps its proportions', (_, pattern, height) => {
  const material = { widthM: 1.2, heightM: 0.4 };
  const laying = { ...LAYING_DEFAULTS, scale: scaleForWidth(material, { pattern }, 600) };
  const size = repeatSizeOf(material, { laying, pattern });
  expect([size.width, size.height]).toEqual([expect.closeTo(0.6), expect.closeTo(height)]);
});
