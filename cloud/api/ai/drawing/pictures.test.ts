import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { MAX_ASSET_BYTES } from '../../../../src/shared/limits.ts';
import { fromPicture, toFile } from './pictures.ts';

test('keeps results of large photos small enough for team boards', async () => {
  const size = { width: 2600, height: 2100 };
  const photo = fromPicture({ pixels: randomBytes(size.width * size.height * 4), ...size });
  const { bytes, ...file } = await toFile(photo);
  expect(file).toEqual({ mime: 'image/webp', extension: 'webp', ...size });
  expect(bytes.length).toBeLessThanOrEqual(MAX_ASSET_BYTES);
});
