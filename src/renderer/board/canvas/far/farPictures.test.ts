import { afterEach, expect, it, vi } from 'vitest';
import { createFarPictures } from './farPictures.ts';

afterEach(() => vi.unstubAllGlobals());

it('requests a new preview when the cached one is damaged', async () => {
  vi.stubGlobal('createImageBitmap', vi.fn().mockRejectedValue(new Error('damaged')));
  const discardPreview = vi.fn();
  const pictures = createFarPictures({ loadAsset: async () => 'data:image/webp;base64,AAAA', discardPreview });
  expect(pictures.get('asset')).toBeNull();
  await vi.waitFor(() => expect(discardPreview).toHaveBeenCalledExactlyOnceWith('asset'));
});
