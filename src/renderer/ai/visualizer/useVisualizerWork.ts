import { useEffect, useState } from 'react';
import type { BoardSession } from '../../project/session/boardSession.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { photoOfNode, type SourcePicture } from '../kit/source/sourcePicture.ts';
import { readSaved } from './visualizerSettings.ts';
import { openWork, type VisualizerWork } from './visualizerWork.ts';

/** Results that were opened. Each is only read once, because the user may have changed its surfaces since. */
const openedResults = new Set<string>();

/**
 * Returns null until the picture, its board and the saved selections are loaded. Changes that are made before would be
 * overwritten.
 */
export function useVisualizerWork(session: ToolSession): VisualizerWork | null {
  const { source, picture, assets, board, boardId, settings, version } = session;
  const [work, setWork] = useState<{ assetId: string; work: VisualizerWork } | null>(null);
  const image = picture instanceof HTMLImageElement ? picture : null;
  const isWaiting = board.status === 'opening';

  // biome-ignore lint/correctness/useExhaustiveDependencies: other changes of the settings come from this page
  useEffect(() => {
    let isCurrent = true;
    if (!source || !image || isWaiting) return;
    const open = async () => {
      const isNew = version !== undefined && !openedResults.has(version);
      const restored = isNew ? await readSaved(settings, assetsOfBoard(boardId)) : null;
      if (!isCurrent) return;
      if (version) openedResults.add(version);
      const size = { width: image.naturalWidth, height: image.naturalHeight };
      const { assetId } = source;
      const opened = openWork({ ...photoOf(source, board.session), assetId, assets, size, restored, version });
      await opened.loaded;
      if (isCurrent) setWork({ assetId, work: opened });
    };
    void open();
    return () => {
      isCurrent = false;
    };
  }, [source?.assetId, image, isWaiting, version]);
  return work?.assetId === source?.assetId ? (work?.work ?? null) : null;
}

/**
 * Returns the photo without its layers. If the board shows it rotated, a rotated copy is used, which includes the
 * layers.
 */
export function photoOf({ assetId, nodeId, boardId, photo: known }: SourcePicture, session: BoardSession | null) {
  const nodes = session?.boardId === boardId ? session.board.store.getState().content.nodes : [];
  const node = nodes.find(({ id }) => id === nodeId);
  const photo = known ?? (node && photoOfNode(node));
  if (!photo) return { key: assetId, photoId: assetId };
  const { assetId: photoId, turns } = photo;
  return turns ? { key: `${photoId}:turned-${turns}`, photoId: assetId } : { key: photoId, photoId };
}
