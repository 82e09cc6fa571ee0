export interface PromiseCache<Value> {
  /** Concurrent callers of one key share one load. Returns null if the key is empty or the load found nothing. */
  resolve(
    key: string,
    loader: () => Promise<Value | null | undefined> | Value | null | undefined,
  ): Promise<Value | null>;
  delete(key: string): void;
  clear(): void;
}

const DEFAULT_MAX_ENTRIES = 80;

interface CacheLimits<Value> {
  maxEntries?: number;
  /** The limit for the sum of `sizeOf`. It also applies to the newest value, which is then not cached. */
  maxSize?: number;
  sizeOf?: (value: Value) => number;
}

/**
 * Caches what was found and evicts the oldest entry first. Failed loads and loads that found nothing are not cached.
 */
export function createPromiseCache<Value>({
  maxEntries = DEFAULT_MAX_ENTRIES,
  maxSize = Number.POSITIVE_INFINITY,
  sizeOf = () => 0,
}: CacheLimits<Value> = {}): PromiseCache<Value> {
  const entries = new Map<string, Promise<Value | null>>();
  const sizes = new Map<Promise<Value | null>, number>();
  let totalSize = 0;

  function evictUntilSmall(): void {
    for (const [key, loading] of entries) {
      if (totalSize <= maxSize) break;
      // Values that are still loading have no size yet.
      if (sizes.has(loading)) remove(key);
    }
  }

  function remove(key: string): void {
    const loading = entries.get(key);
    entries.delete(key);
    if (!loading) return;
    totalSize -= sizes.get(loading) ?? 0;
    sizes.delete(loading);
  }

  return {
    resolve(rawKey, loader) {
      const key = rawKey.trim();
      if (!key || typeof loader !== 'function') return Promise.resolve(null);
      const held = entries.get(key);
      if (held) return held;

      for (const oldest of entries.keys()) {
        if (entries.size < maxEntries) break;
        remove(oldest);
      }
      // The key may have a newer entry by now, which must stay.
      const forget = () => {
        if (entries.get(key) === loading) remove(key);
      };
      const loading: Promise<Value | null> = Promise.resolve()
        .then(loader)
        .then(
          (value) => {
            if (!value) forget();
            else if (entries.get(key) === loading) {
              sizes.set(loading, sizeOf(value));
              totalSize += sizeOf(value);
              evictUntilSmall();
            }
            return value || null;
          },
          (error) => {
            forget();
            throw error;
          },
        );
      entries.set(key, loading);
      return loading;
    },
    delete(key) {
      remove(key.trim());
    },
    clear() {
      entries.clear();
      sizes.clear();
      totalSize = 0;
    },
  };
}
