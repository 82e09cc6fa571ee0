/** How large a stored picture really is. */
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';

export function storedSizeOf({ data }: BoardNode): Size | null {
  const { width, height } = data;
  return typeof width === 'number' && typeof height === 'number' && width > 0 && height > 0 ? { width, height } : null;
}

/** Fails for a picture that is not there. */
export async function loadImage(address: string): Promise<HTMLImageElement> {
  if (!address) throw codedError('picture_unreadable');
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const image = new Image();
  image.onload = () => resolve();
  image.onerror = () => reject(codedError('picture_unreadable'));
  image.src = address;
  await promise;
  return image;
}

export async function measurePicture(address: string): Promise<Size> {
  const { naturalWidth: width, naturalHeight: height } = await loadImage(address);
  return { width, height };
}
