import { useEffect, useState } from 'react';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { pictureKey } from '../kit/page/toolState.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { photoOfNode, type SourcePicture } from '../kit/source/sourcePicture.ts';
import { readSaved } from './visualizerSettings.ts';
import { openWork, type VisualizerWork } from './visualizerWork.ts';

/** Results that were opened. Each is only read once, because the user may have changed its surfaces since. */
const openedResults = new Set<string>();

interface ShownWork {
  /**
   * Null until the picture, its board and the saved selections are loaded. Changes that are made before would be
   * overwritten.
   */
  work: VisualizerWork | null;
  /** True while another version of the same picture is being loaded, for example a reopened result. */
  isOutdated: boolean;
}

export function useVisualizerWork(session: ToolSession): ShownWork {
  const { source, picture, assets, board, boardId, settings, version } = session;
  const [opened, setOpened] = useState<{ id: string; version: string | undefined; work: VisualizerWork } | null>(null);
  const image = picture instanceof HTMLImageElement ? picture : null;
  const isWaiting = board.status === 'opening';
  // Two copies of a photo on a board have the same asset.
  const id = source ? `${pictureKey(source)} ${source.assetId}` : '';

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
      const work = openWork({ ...photoOf(source, board.session), assetId, assets, size, restored, version });
      await work.loaded;
      if (isCurrent) setOpened({ id, version, work });
    };
    void open();
    return () => {
      isCurrent = false;
    };
  }, [id, image, isWaiting, version]);
  return { work: opened?.id === id ? opened.work : null, isOutdated: opened?.version !== version };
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
  const formerKey = photo.turns ? `${photo.assetId}:turned-${photo.turns}` : photo.assetId;
  return {
    key: `${pictureKey(source)} ${formerKey}`,
    formerKey,
    photoId: photo.turns ? assetId : photo.assetId,
  };
}
