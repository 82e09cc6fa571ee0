/** Remembers for a short time that something is missing, so that many simultaneous readers cause only one request. */
export interface NegativeResults<Result> {
  get(key: string): Result | undefined;
  /** Stores a result for this time, and replaces an existing one. */
  set(key: string, result: Result, lifeMs: number): void;
  delete(key: string): void;
}

/** When the maximum is reached, the oldest entry is removed. */
export function createNegativeResults<Result>(maxEntries: number, nowMs: () => number): NegativeResults<Result> {
  const entries = new Map<string, { expiresAt: number; result: Result }>();

  function dropExpired(): void {
    const now = nowMs();
    for (const [key, { expiresAt }] of entries) if (expiresAt <= now) entries.delete(key);
  }

  return {
    get(key) {
      dropExpired();
      return entries.get(key)?.result;
    },
    set(key, result, lifeMs) {
      dropExpired();
      entries.delete(key);
      for (const oldest of entries.keys()) {
        if (entries.size < maxEntries) break;
        entries.delete(oldest);
      }
      entries.set(key, { expiresAt: nowMs() + lifeMs, result });
    },
    delete: (key) => void entries.delete(key),
  };
}
