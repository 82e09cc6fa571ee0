/** Remembers for a moment that something is missing, so that a burst of readers costs one question. */
export interface NegativeResults<Result> {
  get(key: string): Result | undefined;
  /** For so long; what is there already is replaced. */
  set(key: string, result: Result, lifeMs: number): void;
  delete(key: string): void;
}

/** Holds at most so many; the oldest makes room. */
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
