/**
 * The time of the server. Compare it, not `Date.now()`, with times that come from the server: the clock of this computer
 * may be hours off, and every new lease would seem to have expired.
 */

/** The header has no fractions of a second, and a response can take a moment to arrive. */
const TOLERANCE_MS = 5_000;

let offsetMs = 0;

export function serverNow(): number {
  return Date.now() + offsetMs;
}

/** Converts a time of the server into the time that the clock of this computer will show then. */
export function toLocalTime(serverTimeMs: number): number {
  return serverTimeMs - offsetMs;
}

/** Call this with the responses of our own servers. Other servers may send the time of a cached response. */
export function noteServerTime({ headers }: Pick<Response, 'headers'>): void {
  const time = Date.parse(headers.get('date') ?? '');
  if (Number.isNaN(time)) return;
  const difference = time - Date.now();
  offsetMs = Math.abs(difference) < TOLERANCE_MS ? 0 : difference;
}
