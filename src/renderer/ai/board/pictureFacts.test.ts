import { expect, it } from 'vitest';
import { measureStoredPicture } from './pictureFacts.ts';

const STORED = { width: 9000, height: 6000 };

it.each([
  ['a picture that was loaded smaller', { width: 4096, height: 2731 }, STORED],
  ['a picture that was loaded as it is', { width: 1200, height: 800 }, { width: 1200, height: 800 }],
])('measures the stored size of %s', async (_, loaded, expected) => {
  const assets = { loadAsset: async () => 'data:loaded', readFile: async () => new Blob(['stored']) };
  const measure = async (address: string) => (address === 'data:loaded' ? loaded : STORED);
  expect(await measureStoredPicture(assets, 'photo', measure)).toEqual(expected);
});
