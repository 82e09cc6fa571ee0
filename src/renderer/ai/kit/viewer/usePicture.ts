import type { NodePicture } from '../../../board/nodes/picture/pictureOf.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { loadImage } from '../../board/pictureFacts.ts';
import { readTurnedPicture } from './readTurnedPicture.ts';
import { useLoadedAsset } from './useLoadedAsset.ts';

/** The decoded picture; null while it is loading. */
export type LoadedPicture = HTMLImageElement | 'missing' | null;

/**
 * Loads the picture at a size that is sharp on every screen. Tools that need all pixels read the file instead. `turns` is its
 * rotation on the board.
 */
export function usePicture(
  assets: ReadableAssets,
  assetId: string | null,
  turns: NodePicture['turns'] = 0,
): LoadedPicture {
  return useLoadedAsset(assets, assetId, async (id) =>
    loadImage((await readTurnedPicture(assets, id, 4096, turns)) ?? ''),
  );
}
