import { useEffect, useRef, useState } from 'react';
import { useOnlineRetry } from '../../../platform/useOnlineRetry.ts';

/**
 * Loads something from the stored file of an asset. Returns null while it is loading, and "missing" after a failure, which
 * is repeated when the connection is back. `assets` is the reader that `load` uses.
 */
export function useLoadedAsset<Value>(
  assets: unknown,
  assetId: string | null,
  load: (assetId: string) => Promise<Value>,
): Value | 'missing' | null {
  const [loaded, setLoaded] = useState<{ assetId: string; value: Value | 'missing' } | null>(null);
  const newestLoad = useRef(load);
  newestLoad.current = load;
  const attempt = useOnlineRetry(loaded?.value === 'missing');
  // biome-ignore lint/correctness/useExhaustiveDependencies: `assets` and `attempt` repeat the request
  useEffect(() => {
    let isCurrent = true;
    if (!assetId) return;
    void newestLoad
      .current(assetId)
      .catch(() => 'missing' as const)
      .then((value) => isCurrent && setLoaded({ assetId, value }));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, attempt]);
  // Returns null instead of the previous value while the next one is loading.
  return loaded?.assetId === assetId ? loaded.value : null;
}
