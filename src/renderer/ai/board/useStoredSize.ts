import { useEffect, useState } from 'react';
import type { Size } from '../../../shared/board/model.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { useOnlineRetry } from '../../platform/useOnlineRetry.ts';
import { measureStoredPicture } from './pictureFacts.ts';

/** Returns the size of the stored picture, or null while it is being measured or if there is no picture. */
export function useStoredSize(assets: ReadableAssets, assetId: string | null): Size | 'missing' | null {
  const [measured, setMeasured] = useState<{ assetId: string; size: Size | 'missing' } | null>(null);
  const attempt = useOnlineRetry(measured?.size === 'missing');
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    let isCurrent = true;
    if (!assetId) return;
    void measureStoredPicture(assets, assetId)
      .catch(() => 'missing' as const)
      .then((size) => isCurrent && setMeasured({ assetId, size }));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, attempt]);
  return measured?.assetId === assetId ? measured.size : null;
}
