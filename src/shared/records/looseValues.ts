/**
 * Reads records from windows, servers and old history entries, in which fields may be missing or invalid. Invalid
 * values are treated as empty.
 */

export type LooseRecord = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is LooseRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function hasExactKeys(value: unknown, keys: readonly string[]): value is LooseRecord {
  return isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}

export function recordOf(value: unknown): LooseRecord {
  return isRecord(value) ? value : {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Returns the first non-blank string, trimmed, or null. */
export function firstText(...values: readonly unknown[]): string | null {
  return values.map(textOf).find(Boolean) ?? null;
}

/** Returns the given fields that contain non-blank strings, trimmed. */
export function filledTextsOf<Key extends string>(record: object, ...keys: Key[]): Partial<Record<Key, string>> {
  const given = recordOf(record);
  const filled = keys.map((key) => [key, textOf(given[key])]).filter(([, text]) => text);
  return Object.fromEntries(filled);
}

/** Returns the same text for "Detail_Editor", "detail-editor" and "detail editor". */
export function compactTextOf(value: unknown): string {
  return textOf(value)
    .toLowerCase()
    .replace(/[\s_-]+/g, '');
}

/** Returns the first truthy value. Null, empty strings, 0 and false are skipped. */
export function firstPresent(...values: readonly unknown[]): unknown {
  return values.find(Boolean);
}

/** Returns the number or null. Accepts numeric strings, as they come from forms, but not booleans or blank strings. */
export function finiteNumberOf(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

/** Returns undefined if the text isn't valid JSON. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // Callers treat undefined as a missing value.
  }
}
