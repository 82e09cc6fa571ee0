import type { Size } from '../../../shared/board/model.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { useLoadedAsset } from '../kit/viewer/useLoadedAsset.ts';
import { measureStoredPicture } from './pictureFacts.ts';

/** Returns the size of the stored picture, or null while it is being measured or if there is no picture. */
export function useStoredSize(assets: ReadableAssets, assetId: string | null): Size | 'missing' | null {
  return useLoadedAsset(assets, assetId, (id) => measureStoredPicture(assets, id));
}
