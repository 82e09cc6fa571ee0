import { useEffect, useState } from 'react';
import { layersOf } from '../../../shared/layers/layerStack.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { readSaved } from './visualizerSettings.ts';
import { openWork, type VisualizerWork } from './visualizerWork.ts';

/** The last restored result. It is only restored once, because the user may have changed its surfaces since. */
let restoredId: string | undefined;

/** Returns null until the picture and its board are loaded. */
export function useVisualizerWork(session: ToolSession): VisualizerWork | null {
  const { source, picture, assets, board, boardId, settings, restoreId } = session;
  const [work, setWork] = useState<{ assetId: string; work: VisualizerWork } | null>(null);
  const image = picture instanceof HTMLImageElement ? picture : null;
  const isWaiting = board.status === 'opening';

  // biome-ignore lint/correctness/useExhaustiveDependencies: other changes of the settings come from this page
  useEffect(() => {
    let isCurrent = true;
    if (!source || !image || isWaiting) return;
    const open = async () => {
      const isNew = textOf(settings.savedId) !== '' && restoreId !== restoredId;
      const restored = isNew ? await readSaved(settings, assetsOfBoard(boardId)) : null;
      if (!isCurrent) return;
      restoredId = restoreId;
      const size = { width: image.naturalWidth, height: image.naturalHeight };
      const { assetId } = source;
      setWork({
        assetId,
        work: openWork({ ...photoOf(source, board.session), assetId, assets, size, restored, version: restoreId }),
      });
    };
    void open();
    return () => {
      isCurrent = false;
    };
  }, [source?.assetId, image, isWaiting, restoreId]);
  return work?.assetId === source?.assetId ? (work?.work ?? null) : null;
}

/**
 * Returns the photo without its layers. If the board shows it rotated, a rotated copy is used, which includes the
 * layers.
 */
function photoOf({ assetId, nodeId, boardId }: SourcePicture, session: BoardSession | null) {
  const nodes = session?.boardId === boardId ? session.board.store.getState().content.nodes : [];
  const node = nodes.find(({ id }) => id === nodeId);
  if (!node) return { key: assetId, photoId: assetId };
  const { turns, assetId: shownId } = pictureOf(node);
  const photoId = layersOf(node)?.base.sourceAssetId ?? shownId ?? assetId;
  return turns ? { key: `${photoId}:turned-${turns}`, photoId: assetId } : { key: photoId, photoId };
}
