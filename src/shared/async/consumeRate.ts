const WINDOW_MS = 1_000;

/** Takes one place in the rolling second, if there is one left. The times are those of the places taken. */
export function consumeRate(times: number[], limit: number, now: number): boolean {
  const firstInside = times.findIndex((time) => time > now - WINDOW_MS);
  times.splice(0, firstInside < 0 ? times.length : firstInside);
  if (times.length >= limit) return false;
  times.push(now);
  return true;
}
