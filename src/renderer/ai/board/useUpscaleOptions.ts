import { calculateUpscaleOptions } from '../../../shared/ai/upscalePolicy.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { storedSizeOf } from './pictureFacts.ts';
import { shownSize } from './shownPicture.ts';
import { useStoredSize } from './useStoredSize.ts';

/**
 * Returns the output sizes that are useful for a picture on the board. `size` is null while the picture is being
 * measured.
 */
export function useUpscaleOptions(node: BoardNode) {
  const { assets } = useCanvas();
  const known = storedSizeOf(node);
  const measured = useStoredSize(assets, known ? null : String(pictureOf(node).assetId));
  const stored = known ?? measured;
  const size = stored && stored !== 'missing' ? shownSize(node, stored) : stored;
  return { size, ...calculateUpscaleOptions(size === 'missing' ? null : size) };
}
