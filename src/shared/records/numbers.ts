/** Converts loosely typed settings to numbers, in the same way as forms do. */

/** Returns NaN for values that aren't numbers, including strings in hexadecimal, octal or binary notation. */
export function numberOf(value: unknown): number {
  // Adding 0 converts -0 to 0, because -0 is saved as 0 and would differ after loading.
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
