/** Creates the final picture of a layer stack. The main process draws it in full size. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { LayerStackSnapshot } from '../../../shared/layers/layerStack.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { createPromiseCache, currentExpectedUserId } from '../../bridge/index.ts';
import type { LayerEngine } from './layerEngine.ts';
import { compositeLayersOf } from './layerRules.ts';

export interface LayerPlace {
  board: OpenBoard;
  assets: BoardAssets;
}

/** The picture that the node shows. */
export interface ViewPicture extends Size {
  assetId: string;
  mimeType: 'image/png' | 'image/jpeg' | 'image/webp';
}

const IMAGE_TYPES = ['image/png', 'image/webp'] as const;

/** Caches the pictures, so that hiding and showing a layer is instant. */
const composites = createPromiseCache<ViewPicture>();

/** Returns the original file if no layer is visible. */
export async function composeView(
  place: LayerPlace,
  engine: LayerEngine,
  nodeId: string,
  stack: LayerStackSnapshot,
): Promise<ViewPicture> {
  const { boardId } = place.board;
  const layers = compositeLayersOf(stack);
  const baseAssetId = stack.base.sourceAssetId;
  if (layers.length === 0) {
    const { type } = await readPictureFile(place.assets, baseAssetId);
    const { width, height } = stack.base;
    return {
      assetId: baseAssetId,
      mimeType: IMAGE_TYPES.find((known) => known === type) ?? 'image/jpeg',
      width,
      height,
    };
  }
  const request = { baseAssetId, frame: stack.frame, layers };
  const compose = async (): Promise<ViewPicture> => {
    const { assetId, mimeType, width, height, remotePending } = await engine.compose(request);
    if (!remotePending) return { assetId, mimeType, width, height };
    // When offline, the picture is added to the uploads of the board, which also continue after a restart.
    const file = await readPictureFile(place.assets, assetId);
    const saved = await place.assets.saveImage(file, { id: nodeId, x: 0, y: 0, width: 1, height: 1 });
    return { assetId: saved.assetId, mimeType, width, height };
  };
  // Not cached, because a team's server deletes pictures that no board uses.
  if (namesTeamBoard(boardId)) return compose();
  const composite = await composites.resolve(JSON.stringify([currentExpectedUserId(), boardId, request]), compose);
  if (!composite) throw codedError('layer_composite_failed');
  return composite;
}
