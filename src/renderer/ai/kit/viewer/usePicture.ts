import { useEffect, useState } from 'react';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { useOnlineRetry } from '../../../platform/useOnlineRetry.ts';
import { loadImage } from '../../board/pictureFacts.ts';

/** The decoded picture; null while it is loading. */
export type LoadedPicture = HTMLImageElement | 'missing' | null;

/** Loads the picture at a size that is sharp on every screen. Tools that need all pixels read the file instead. */
export function usePicture(assets: ReadableAssets, assetId: string | null): LoadedPicture {
  const [loaded, setLoaded] = useState<{ assetId: string; picture: LoadedPicture } | null>(null);
  const attempt = useOnlineRetry(loaded?.picture === 'missing');
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    let isCurrent = true;
    if (!assetId) return;
    void assets
      .loadAsset(assetId, 4096)
      .then((address) => loadImage(address ?? ''))
      .catch(() => 'missing' as const)
      .then((picture) => isCurrent && setLoaded({ assetId, picture }));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, attempt]);
  // Returns null instead of the previous picture while the next one is loading.
  return loaded?.assetId === assetId ? loaded.picture : null;
}
