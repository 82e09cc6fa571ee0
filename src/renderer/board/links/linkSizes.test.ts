import { expect, test } from 'vitest';
import { fittingSize } from './linkSizes.ts';

test('a card grows with what its page says, unless somebody has given it a size', () => {
  const data = { description: 'Oak floors', previewAssetId: 'a'.repeat(64) };
  expect(fittingSize({ width: 320, height: 72 }, data)).toEqual({ width: 320, height: 272 });
  expect(fittingSize({ width: 640, height: 500 }, data)).toBeNull();
});
