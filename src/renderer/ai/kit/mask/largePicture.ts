import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';

/**
 * Loads the picture at a size that is sharp enough to find its edges, and much smaller than a photo of 24 megapixels.
 */
export async function readLargePicture(assets: ReadableAssets, assetId: string): Promise<Blob> {
  const address = await assets.loadAsset(assetId, 2048);
  if (!address) throw codedError('picture_missing');
  return (await fetch(address)).blob();
}
