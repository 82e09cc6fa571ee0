/** Reads the records that windows, servers and old history entries fill in loosely: what cannot be read is empty. */

export type LooseRecord = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is LooseRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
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

/** The first that holds more than white space, trimmed. */
export function firstText(...values: readonly unknown[]): string | null {
  return values.map(textOf).find(Boolean) ?? null;
}

/** Those of the fields that hold more than white space, trimmed. */
export function filledTextsOf<Key extends string>(record: object, ...keys: Key[]): Partial<Record<Key, string>> {
  const given = recordOf(record);
  const filled = keys.map((key) => [key, textOf(given[key])]).filter(([, text]) => text);
  return Object.fromEntries(filled);
}

/** One spelling for "Detail_Editor", "detail-editor" and "detail editor". */
export function compactTextOf(value: unknown): string {
  return textOf(value)
    .toLowerCase()
    .replace(/[\s_-]+/g, '');
}

/** The first value that says something: null, an empty text, 0 and false do not. */
export function firstPresent(...values: readonly unknown[]): unknown {
  return values.find(Boolean);
}

/** Numeric texts count, as fields of a form hand them over; flags and blank texts are no numbers. */
export function finiteNumberOf(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

/** Undefined for a text that is no JSON. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // Callers take it as what they take for nothing.
  }
}
