import { useEffect, useState } from 'react';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { pictureKey } from '../kit/page/toolState.ts';
import { useRestoredMarks } from '../kit/page/useRestoredMarks.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { photoOfNode, type SourcePicture } from '../kit/source/sourcePicture.ts';
import { readSaved } from './visualizerSettings.ts';
import { openWork, type VisualizerWork } from './visualizerWork.ts';

/**
 * Returns null until the picture, its board and the saved selections are loaded. Changes that are made before would be
 * overwritten.
 */
export function useVisualizerWork(session: ToolSession): VisualizerWork | null {
  const { source, picture, assets, board, boardId, settings, restoreId } = session;
  const [opened, setOpened] = useState<{ id: string; work: VisualizerWork } | null>(null);
  const image = picture instanceof HTMLImageElement ? picture : null;
  const isWaiting = board.status === 'opening';
  // Two copies of a photo on a board have the same asset.
  const id = source ? `${pictureKey(source)} ${source.assetId}` : '';

  // biome-ignore lint/correctness/useExhaustiveDependencies: the other values only change together with these
  useEffect(() => {
    let isCurrent = true;
    if (!source || !image || isWaiting) return;
    const size = { width: image.naturalWidth, height: image.naturalHeight };
    const work = openWork({ ...photoOf(source, board.session), assetId: source.assetId, assets, size });
    void work.loaded.then(() => isCurrent && setOpened({ id, work }));
    return () => {
      isCurrent = false;
    };
  }, [id, image, isWaiting]);

  const work = opened?.id === id ? opened.work : null;
  useRestoredMarks(work && restoreId, async () => {
    const saved = await readSaved(settings, assetsOfBoard(boardId));
    if (saved) work?.restore(saved);
  });
  return work;
}

/**
 * Returns the photo without its layers. If the board shows it rotated, a rotated copy is used, which includes the
 * layers.
 */
export function photoOf(source: SourcePicture, session: BoardSession | null) {
  const { assetId, nodeId, boardId, photo: known } = source;
  const nodes = session?.boardId === boardId ? session.board.store.getState().content.nodes : [];
  const node = nodes.find(({ id }) => id === nodeId);
  const photo = known ?? (node && photoOfNode(node)) ?? { assetId, turns: 0 };
  const shown = photo.turns ? `${photo.assetId}:turned-${photo.turns}` : photo.assetId;
  return { key: `${pictureKey(source)} ${shown}`, photoId: photo.turns ? assetId : photo.assetId };
}
