import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { loadImage } from '../../board/pictureFacts.ts';
import { useLoadedAsset } from './useLoadedAsset.ts';

/** The decoded picture; null while it is loading. */
export type LoadedPicture = HTMLImageElement | 'missing' | null;

/** Loads the picture at a size that is sharp on every screen. Tools that need all pixels read the file instead. */
export function usePicture(assets: ReadableAssets, assetId: string | null): LoadedPicture {
  return useLoadedAsset(assets, assetId, async (id) => loadImage((await assets.loadAsset(id, 4096)) ?? ''));
}
