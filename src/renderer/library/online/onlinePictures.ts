import { invokeMain } from '../../bridge/index.ts';
import { usePictureAddress } from '../window/thumbnails.ts';

/** The main process caches every picture that was shown once. */
export async function readOnlinePicture(url: string, updatedAt: string | null): Promise<string | null> {
  const { buffer, contentType } = await invokeMain('online-library:cache-media', { url, updatedAt });
  return buffer ? `data:${contentType ?? 'image/png'};base64,${Uint8Array.from(buffer).toBase64()}` : null;
}

/** Returns undefined while the picture is loading, and null if it is not available. */
export function useOnlinePicture(url: string, updatedAt: string | null): string | null | undefined {
  return usePictureAddress(`${url} ${updatedAt}`, () => readOnlinePicture(url, updatedAt));
}
