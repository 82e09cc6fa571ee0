/** Reads stored values of tours. Invalid values are replaced by defaults, and no function throws. */
import type { LooseRecord } from '../records/looseValues.ts';
import { cutText } from '../records/texts.ts';

/** Far more than real tours need. Deeper values couldn't be serialized again. */
const MAX_DEPTH = 100;
const MAX_TEXT_DEPTH = 8;

/** Also returns true for arrays, because some tools store records with the keys 0, 1, 2 as arrays. */
export function isObject(value: unknown): value is LooseRecord {
  return typeof value === 'object' && value !== null;
}

export function objectOf(value: unknown): LooseRecord {
  return isObject(value) ? value : {};
}

/** Changes all values of a record. Null removes a value. */
export function mapMembers<Value, Result>(
  record: Readonly<Record<string, Value>>,
  change: (value: Value, key: string) => Result | null,
): Record<string, Result> {
  const entries = Object.entries(record).flatMap(([key, value]) => {
    const result = change(value, key);
    return result === null ? [] : [[key, result] as const];
  });
  return Object.fromEntries(entries);
}

export function recordByKeys<Key extends string, Value>(
  keys: readonly Key[],
  read: (key: Key) => Value,
): Record<Key, Value> {
  return Object.fromEntries(keys.map((key) => [key, read(key)])) as Record<Key, Value>;
}

/** Converts the value to a string without trimming it. Null, false and 0 become an empty string. */
export function stringOf(value: unknown): string {
  return textOfLevels(value, MAX_TEXT_DEPTH);
}

export function cleanString<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  return stringOf(value).trim() || fallback;
}

export function cleanNullableString(value: unknown): string | null {
  return cleanString(value, null);
}

/** Shortens a text that is too long, without splitting a character, because the back end would reject that. */
export function limitText(text: string, maxLength: number): string {
  return text.length > maxLength ? cutText(text, maxLength) : text;
}

export function toSixDecimals(value: number): number {
  return Number(value.toFixed(6)) + 0;
}

/** Strings such as "true" aren't accepted. */
export function normalizeStrictBoolean(value: unknown, fallback: boolean): boolean {
  return typeof value === 'boolean' ? value : fallback;
}

export function nowIso(): string {
  return new Date().toISOString();
}

export function createId(prefix: string): string {
  // `randomUUID` isn't available on pages without HTTPS.
  if (typeof globalThis.crypto?.randomUUID === 'function') return `${prefix}_${crypto.randomUUID()}`;
  return `${prefix}_${Date.now()}_${Math.random().toString(36).slice(2)}`;
}

/** Returns the stored id, or a new one if it is missing or already used. */
export function claimId(stored: string | null, prefix: string, usedIds: Set<string>): string {
  let id = stored ?? createId(prefix);
  while (usedIds.has(id)) id = createId(prefix);
  usedIds.add(id);
  return id;
}

/**
 * Returns a copy that can always be serialized as JSON, without circular references, NaN or extremely nested values.
 */
export function storableCopy(value: unknown): unknown {
  return copyOf(value, []);
}

function textOfLevels(value: unknown, levels: number): string {
  if (!value || levels === 0) return '';
  if (typeof value !== 'object') return String(value);
  return Array.isArray(value) ? value.map((item) => textOfLevels(item, levels - 1)).join(',') : '{}';
}

function copyOf(value: unknown, path: readonly object[]): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? value + 0 : null;
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (typeof value !== 'object') return undefined;
  if (path.length === MAX_DEPTH || path.includes(value)) return null;
  const inner = [...path, value];
  if (Array.isArray(value)) return value.map((item) => copyOf(item, inner) ?? null);
  const members = Object.entries(value).map(([key, member]) => [key, copyOf(member, inner)] as const);
  return Object.fromEntries(members.filter(([, member]) => member !== undefined));
}
