const WINDOW_MS = 1_000;

/**
 * Limits calls to `limit` per second. Returns false if the limit is reached. `times` contains the times of recent calls
 * and is updated.
 */
export function consumeRate(times: number[], limit: number, now: number): boolean {
  const firstInside = times.findIndex((time) => time > now - WINDOW_MS);
  times.splice(0, firstInside < 0 ? times.length : firstInside);
  if (times.length >= limit) return false;
  times.push(now);
  return true;
}
