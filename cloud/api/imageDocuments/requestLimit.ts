/** Keeps a program that repeats its requests without end from slowing down everybody else. */
const WINDOW_MS = 60_000;
const MAX_REQUESTS = 240;

export function createRequestLimit() {
  const windows = new Map<string, { startedAt: number; requests: number }>();
  /** False if the account must wait. */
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
