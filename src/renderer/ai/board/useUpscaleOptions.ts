import { useEffect, useState } from 'react';
import { calculateUpscaleOptions } from '../../../shared/ai/upscalePolicy.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { measurePicture, storedSizeOf } from './pictureFacts.ts';
import { shownSize } from './shownPicture.ts';

/** The sizes that make sense for a picture of the board. `size` is null while it is being measured. */
export function useUpscaleOptions(node: BoardNode) {
  const { assets } = useCanvas();
  const assetId = String(pictureOf(node).assetId);
  const [stored, setStored] = useState<Size | 'missing' | null>(() => storedSizeOf(node));
  useEffect(() => {
    let isCurrent = true;
    if (stored) return;
    void assets
      .loadAsset(assetId, 4096)
      .then((address) => measurePicture(address ?? ''))
      .catch(() => 'missing' as const)
      .then((measured) => isCurrent && setStored(measured));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, stored]);
  const size = stored && stored !== 'missing' ? shownSize(node, stored) : stored;
  return { size, ...calculateUpscaleOptions(size === 'missing' ? null : size) };
}
