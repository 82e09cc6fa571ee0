import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { type LoadedPicture, usePicture } from '../kit/viewer/usePicture.ts';

/** A picture of the board that is shown. */
export function useStagePicture(assetId: string): LoadedPicture {
  return usePicture(useCanvas().assets, assetId);
}
