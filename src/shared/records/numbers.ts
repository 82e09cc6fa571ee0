/** Reads numbers out of loosely typed settings: null, flags and blank texts count as forms count them. */

/** NaN for what is no number, as is a text in another notation than the decimal one. */
export function numberOf(value: unknown): number {
  // Minus zero is written as 0 and would differ from what is read back.
  if (typeof value === 'string') return /^\s*0[box]/i.test(value) ? Number.NaN : Number(value) + 0;
  return value === null || typeof value === 'number' || typeof value === 'boolean' ? Number(value) + 0 : Number.NaN;
}

export function finiteNumber<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const number = numberOf(value);
  return Number.isFinite(number) ? number : fallback;
}

export function clampNumber(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}
