/** Times in rows and records are ISO 8601 strings. Older records contain milliseconds. */

const BEGINS_WITH_DATE_AND_TIME = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}:\d{2}/;

/**
 * Returns null unless the text starts with a date and time. The check is needed because `Date.parse` accepts even
 * "board-1".
 */
export function normalizeServerTimestamp(value: unknown): string | null {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : value.toISOString();
  if (typeof value !== 'string' || !BEGINS_WITH_DATE_AND_TIME.test(value)) return null;
  return Number.isNaN(Date.parse(value)) ? null : value;
}

export function isoOrFallback<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  if (value === null || value === undefined) return fallback;
  return typeof value === 'number' ? (isoOfMilliseconds(value) ?? fallback) : String(value);
}

export function isoOfMilliseconds(value: number): string | null {
  const time = new Date(value);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}
