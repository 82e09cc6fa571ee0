/*
 * Checks that `toFile` switches to WebP when a PNG would be too large, and scales down what
 * exceeds the longest WebP side. Random pixels are used because they hardly compress.
 */
import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { MAX_ASSET_BYTES } from '../../../../src/shared/limits.ts';
import { fromPicture, toFile } from './pictures.ts';

test.each([
  ['photos', { width: 2600, height: 2100 }, { width: 2600, height: 2100 }],
  ['panoramas', { width: 20_000, height: 300 }, { width: 16_383, height: 246 }],
])('keeps results of large %s small enough for team boards', async (_, size, shown) => {
  const photo = fromPicture({ pixels: randomBytes(size.width * size.height * 4), ...size });
  const { bytes, ...file } = await toFile(photo);
  expect(file).toEqual({ mime: 'image/webp', extension: 'webp', ...shown });
  expect(bytes.length).toBeLessThanOrEqual(MAX_ASSET_BYTES);
});
