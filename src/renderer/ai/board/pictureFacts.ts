/** Determines the real size of a stored picture. */
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';

export function storedSizeOf({ data }: BoardNode): Size | null {
  const { width, height } = data;
  return typeof width === 'number' && typeof height === 'number' && width > 0 && height > 0 ? { width, height } : null;
}

/** Rejects if the picture doesn't exist. */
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

/** `loadAsset` scales down pictures that are larger than this. */
const LOADED_SIDE = 4096;

export async function measureStoredPicture(
  assets: ReadableAssets,
  assetId: string,
  measure: (address: string) => Promise<Size> = measurePicture,
): Promise<Size> {
  const loaded = await measure((await assets.loadAsset(assetId, LOADED_SIDE)) ?? '');
  if (Math.max(loaded.width, loaded.height) < LOADED_SIDE) return loaded;
  const address = URL.createObjectURL(await readPictureFile(assets, assetId));
  return measure(address).finally(() => URL.revokeObjectURL(address));
}
