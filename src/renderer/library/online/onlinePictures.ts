import { invokeMain } from '../../bridge/index.ts';
import { usePictureAddress } from '../window/thumbnails.ts';

/** The main process keeps every picture that was shown once. */
export async function readOnlinePicture(url: string, updatedAt: string | null): Promise<string | null> {
  const { buffer, contentType } = await invokeMain('online-library:cache-media', { url, updatedAt });
  return buffer ? `data:${contentType ?? 'image/png'};base64,${Uint8Array.from(buffer).toBase64()}` : null;
}

/** Undefined until it is known; null for a picture that can't be had now. */
export function useOnlinePicture(url: string, updatedAt: string | null): string | null | undefined {
  return usePictureAddress(`${url} ${updatedAt}`, () => readOnlinePicture(url, updatedAt));
}
