// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { type LoadedPicture, usePicture } from './usePicture.ts';

vi.mock('../../board/pictureFacts.ts', () => ({
  loadImage: async (src: string) => (src ? { src } : Promise.reject(new Error('missing'))),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const loadAsset = vi.fn(async (): Promise<string | null> => null);
const assets = { loadAsset } as unknown as ReadableAssets;
let picture: LoadedPicture = null;

function Picture() {
  picture = usePicture(assets, 'id');
  return null;
}

test('loads a missing picture again when the connection is back', async () => {
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Picture />));
  expect(picture).toBe('missing');
  loadAsset.mockResolvedValue('data:');
  await act(async () => void dispatchEvent(new Event('online')));
  expect(picture).toEqual({ src: 'data:' });
  act(() => root.unmount());
});
