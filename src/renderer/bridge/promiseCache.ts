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

/**
 * Caches what was found and evicts the oldest entry first. Failed loads and loads that found nothing are not cached.
 */
export function createPromiseCache<Value>({ maxEntries = DEFAULT_MAX_ENTRIES } = {}): PromiseCache<Value> {
  const entries = new Map<string, Promise<Value | null>>();

  return {
    resolve(rawKey, loader) {
      const key = rawKey.trim();
      if (!key || typeof loader !== 'function') return Promise.resolve(null);
      const held = entries.get(key);
      if (held) return held;

      for (const oldest of entries.keys()) {
        if (entries.size < maxEntries) break;
        entries.delete(oldest);
      }
      // The key may have a newer entry by now, which must stay.
      const forget = () => {
        if (entries.get(key) === loading) entries.delete(key);
      };
      const loading: Promise<Value | null> = Promise.resolve()
        .then(loader)
        .then(
          (value) => {
            if (value) return value;
            forget();
            return null;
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
      entries.delete(key.trim());
    },
    clear() {
      entries.clear();
    },
  };
}
