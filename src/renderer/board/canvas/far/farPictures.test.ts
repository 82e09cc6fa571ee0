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

it('requests only URLs of the program itself', async () => {
  const fetch = vi.fn().mockResolvedValue(new Response());
  vi.stubGlobal('fetch', fetch);
  vi.stubGlobal('createImageBitmap', vi.fn().mockResolvedValue({}));
  vi.stubGlobal('location', { origin: 'http://app.localhost' });
  const loadAsset = vi.fn().mockResolvedValue(null);
  const pictures = createFarPictures({ loadAsset });
  for (const host of ['app.localhost', '127.0.0.1:8080', 'app.localhost.example.com'])
    pictures.get(`http://${host}/a.png`);
  await vi.waitFor(() => expect(loadAsset).toHaveBeenCalledTimes(2));
  expect(fetch.mock.calls).toEqual([['http://app.localhost/a.png']]);
});

it('shows images that have to be drawn first', async () => {
  vi.stubGlobal('createImageBitmap', vi.fn().mockResolvedValue('bitmap'));
  vi.stubGlobal('location', { origin: 'http://app.localhost' });
  const pictures = createFarPictures({ loadAsset: async () => null });
  const draw = vi.fn(async () => 'data:image/png;base64,AAAA');
  expect(pictures.get('slides', draw)).toBeNull();
  await vi.waitFor(() => expect(pictures.get('slides', draw)).toBe('bitmap'));
  expect(draw).toHaveBeenCalledOnce();
});
