import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../assets/boardAssets.ts';

export type ReadableAssets = Pick<BoardAssets, 'loadAsset' | 'readFile' | 'mediaAddress'>;

/** Decodes a stored image, in full size if the store can return the original file. */
export async function readPicture(assets: ReadableAssets, assetId: string | null): Promise<ImageBitmap> {
  if (!assetId) throw codedError('picture_missing');
  return createImageBitmap(await readPictureFile(assets, assetId));
}

export async function readPictureFile(assets: ReadableAssets, assetId: string): Promise<Blob> {
  if (assets.readFile) return assets.readFile(assetId);
  const address = await assets.loadAsset(assetId, 4096);
  if (!address) throw codedError('picture_missing');
  return (await fetch(address)).blob();
}
