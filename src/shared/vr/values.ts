/**
 * How every rule of a tour reads what is stored: a value of the wrong kind becomes the default, and nothing fails,
 * whatever a file, a backup or a server holds.
 */
import type { LooseRecord } from '../records/looseValues.ts';
import { cutText } from '../records/texts.ts';

/** Far more than tours are nested. Deeper values could not be written again. */
const MAX_DEPTH = 100;
const MAX_TEXT_DEPTH = 8;

/** Lists count, too: their members are named by position, as some tools write a record with the keys 0, 1, 2. */
export function isRecord(value: unknown): value is LooseRecord {
  return typeof value === 'object' && value !== null;
}

export function recordOf(value: unknown): LooseRecord {
  return isRecord(value) ? value : {};
}

/** For keys that a document chooses: "constructor" is no scene unless the document has one. */
export function memberOf<Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}

/** What becomes null is left out. */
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

/** Untrimmed. Null, false and 0 say nothing; a record gives one fixed text. */
export function textOf(value: unknown): string {
  return textOfLevels(value, MAX_TEXT_DEPTH);
}

export function cleanString<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  return textOf(value).trim() || fallback;
}

export function cleanNullableString(value: unknown): string | null {
  return cleanString(value, null);
}

/** What is short enough stays as it is; a cut leaves no half character, which the back end would refuse. */
export function limitText(text: string, maxLength: number): string {
  return text.length > maxLength ? cutText(text, maxLength) : text;
}

export function toSixDecimals(value: number): number {
  return Number(value.toFixed(6)) + 0;
}

/** Texts such as "true" are no flags. */
export function normalizeStrictBoolean(value: unknown, fallback: boolean): boolean {
  return typeof value === 'boolean' ? value : fallback;
}

export function nowIso(): string {
  return new Date().toISOString();
}

export function createId(prefix: string): string {
  // A page of a server without encryption has no UUIDs.
  if (typeof globalThis.crypto?.randomUUID === 'function') return `${prefix}_${crypto.randomUUID()}`;
  return `${prefix}_${Date.now()}_${Math.random().toString(36).slice(2)}`;
}

/** The stored id, or a new one when there is none or an earlier record has taken it. */
export function claimId(stored: string | null, prefix: string, usedIds: Set<string>): string {
  let id = stored ?? createId(prefix);
  while (usedIds.has(id)) id = createId(prefix);
  usedIds.add(id);
  return id;
}

/**
 * What a file can hold of a value that nobody here interprets, so that a document can always be written again: no
 * reference to itself, no number without a value, nothing too deep.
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
