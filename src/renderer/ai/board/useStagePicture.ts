import { useEffect, useState } from 'react';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { loadImage } from './pictureFacts.ts';

export type StagePicture = HTMLImageElement | 'missing' | null;

/** Null until it is there. */
export function useStagePicture(assetId: string): StagePicture {
  const { assets } = useCanvas();
  const [picture, setPicture] = useState<StagePicture>(null);
  useEffect(() => {
    let isCurrent = true;
    void assets
      .loadAsset(assetId, 4096)
      .then((address) => loadImage(address ?? ''))
      .catch(() => 'missing' as const)
      .then((loaded) => isCurrent && setPicture(loaded));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId]);
  return picture;
}
