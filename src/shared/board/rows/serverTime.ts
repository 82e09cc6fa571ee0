/** Times as rows and records carry them: ISO-8601 text, or milliseconds in older records. */

const BEGINS_WITH_DATE_AND_TIME = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}:\d{2}/;

/** A lenient parser reads "board-1" as a date; only a text that begins with a date and a time is one. */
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
