/** Limits the requests per account, so that a program that repeats its requests endlessly can't slow down others. */
const WINDOW_MS = 60_000;
const MAX_REQUESTS = 240;

export function createRequestLimit() {
  const windows = new Map<string, { startedAt: number; requests: number }>();
  /** Returns false if the account has reached its limit and must wait. */
  return (userId: string, now: number): boolean => {
    const known = windows.get(userId);
    if (!known || now - known.startedAt >= WINDOW_MS) {
      windows.set(userId, { startedAt: now, requests: 1 });
      return true;
    }
    known.requests += 1;
    return known.requests <= MAX_REQUESTS;
  };
}
