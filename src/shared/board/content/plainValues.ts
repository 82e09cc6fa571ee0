/** What may be stored: null, texts, booleans, finite numbers, and lists and records of them. */
import { cleanText } from '../../records/cleanText.ts';
import type { PlainRecord, PlainValue } from '../model.ts';

/** Copies made here. They cannot change any more, so nobody has to copy or check them again. */
const settled = new WeakSet<object>();

/**
 * A copy that nobody can change. What cannot be stored (functions, class instances, numbers without a value) is left
 * out of records and becomes null in lists. A copy of a copy is the same object.
 */
export function cloneBoardValue(value: unknown): PlainValue {
  return copyOf(value, new Set()) ?? null;
}

export function cloneBoardRecord(value: unknown): PlainRecord {
  return isPlainRecord(value) ? (cloneBoardValue(value) as PlainRecord) : EMPTY_RECORD;
}

export function cloneBoardList(value: unknown): PlainValue[] {
  return Array.isArray(value) ? (cloneBoardValue(value) as PlainValue[]) : EMPTY_LIST;
}

/** True for a value that came out of `cloneBoardValue`. */
export function isSettled(value: unknown): boolean {
  return typeof value === 'object' && value !== null && settled.has(value);
}

/** Equality of plain data: the order of keys means nothing, an absent key is not the same as one without a value. */
export function isSameValue(first: unknown, second: unknown): boolean {
  if (Object.is(first, second)) return true;
  if (Array.isArray(first)) {
    return (
      Array.isArray(second) &&
      first.length === second.length &&
      first.every((item, index) => isSameValue(item, second[index]))
    );
  }
  if (!isPlainRecord(first) || !isPlainRecord(second)) return first === second;
  const keys = Object.keys(first);
  return (
    keys.length === Object.keys(second).length &&
    keys.every((key) => Object.hasOwn(second, key) && isSameValue(first[key], second[key]))
  );
}

/** A record of data, with or without the base type; no list and no instance of anything else. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const type = Object.getPrototypeOf(value);
  return type === Object.prototype || type === null;
}

/** For values that come from elsewhere: getters and proxies may throw, and then they are no plain data. */
export function isPlainDataValue(value: unknown): boolean {
  return isPlainData(value, { frozen: false });
}

export function isDeepFrozenPlainValue(value: unknown): boolean {
  return isPlainData(value, { frozen: true });
}

/** Exactly these keys, and none of them can be changed. */
export function isFrozenExactRecord(value: unknown, keys: readonly string[]): boolean {
  try {
    if (!isPlainRecord(value) || Object.getPrototypeOf(value) === null || !Object.isFrozen(value)) return false;
    const own = Reflect.ownKeys(value);
    return own.length === keys.length && keys.every((key) => own.includes(key) && isFixedData(value, key));
  } catch {
    return false;
  }
}

const EMPTY_RECORD: PlainRecord = Object.freeze({});
const EMPTY_LIST = Object.freeze([]) as unknown as PlainValue[];
settled.add(EMPTY_RECORD).add(EMPTY_LIST);

function copyOf(value: unknown, path: Set<object>): PlainValue | undefined {
  if (value === null || typeof value === 'boolean') return value;
  // One null character that somebody pasted would keep the whole board from being saved.
  if (typeof value === 'string') return cleanText(value);
  // Minus zero is written as 0, and would differ from what is read back.
  if (typeof value === 'number') return Number.isFinite(value) ? value + 0 : undefined;
  if (typeof value !== 'object') return undefined;
  if (settled.has(value)) return value as PlainValue;
  if (path.has(value)) return undefined;
  path.add(value);
  const copy = Array.isArray(value) ? value.map((item) => copyOf(item, path) ?? null) : copyOfRecord(value, path);
  path.delete(value);
  if (copy) settled.add(Object.freeze(copy));
  return copy;
}

function copyOfRecord(value: object, path: Set<object>): PlainRecord | undefined {
  if (!isPlainRecord(value)) return undefined;
  const copy: PlainRecord = {};
  for (const key of Object.keys(value)) {
    const item = copyOf(value[key], path);
    // Setting this key would change what the copy is.
    const name = cleanText(key);
    if (item !== undefined && name !== '__proto__') copy[name] = item;
  }
  return copy;
}

function isPlainData(value: unknown, { frozen }: { frozen: boolean }): boolean {
  const path = new Set<unknown>();
  const check = (item: unknown): boolean => {
    if (item === undefined) return !frozen;
    if (item === null || ['string', 'number', 'boolean'].includes(typeof item)) return true;
    if (!(Array.isArray(item) || isPlainRecord(item)) || path.has(item)) return false;
    if (frozen && !Object.isFrozen(item)) return false;
    path.add(item);
    const plain = Reflect.ownKeys(item).every((key) => {
      const property = Object.getOwnPropertyDescriptor(item, key);
      return property !== undefined && 'value' in property && check(property.value);
    });
    path.delete(item);
    return plain;
  };
  try {
    return check(value);
  } catch {
    return false;
  }
}

function isFixedData(value: object, key: string): boolean {
  const property = Object.getOwnPropertyDescriptor(value, key);
  return (
    property !== undefined &&
    'value' in property &&
    property.enumerable === true &&
    property.writable === false &&
    property.configurable === false
  );
}
