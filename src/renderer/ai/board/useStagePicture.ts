import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { type LoadedPicture, usePicture } from '../kit/viewer/usePicture.ts';

/** Loads a picture of the current board. */
export function useStagePicture(assetId: string): LoadedPicture {
  return usePicture(useCanvas().assets, assetId);
}
