/*
 * Checks that an untouched bare card grows to hold an image, while a card with another size gives
 * null.
 */
import { expect, test } from 'vitest';
import { fittingSize } from './linkSizes.ts';

test('grows a card with its content unless the user has resized it', () => {
  const data = { description: 'Oak floors', previewAssetId: 'a'.repeat(64) };
  expect(fittingSize({ width: 320, height: 72 }, data)).toEqual({ width: 320, height: 272 });
  expect(fittingSize({ width: 640, height: 500 }, data)).toBeNull();
});
