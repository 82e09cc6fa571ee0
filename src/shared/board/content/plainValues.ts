/** Values that can be stored: null, strings, booleans, finite numbers, lists and plain records. */
import { cleanText } from '../../records/cleanText.ts';
import type { PlainRecord, PlainValue } from '../model.ts';

/** Copies created here. They are frozen, so they never have to be copied or checked again. */
const frozenCopies = new WeakSet<object>();

/**
 * Returns a frozen copy. Values that can't be stored, such as functions, class instances and NaN, are omitted from
 * records and become null in lists. A copy is returned unchanged if it is passed in again.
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

/** Returns whether the value was created by `cloneBoardValue`. */
export function isFrozenCopy(value: unknown): boolean {
  return typeof value === 'object' && value !== null && frozenCopies.has(value);
}

/** Compares plain data. The order of keys is ignored. A missing key isn't equal to one that is undefined. */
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

/** Returns whether the value is a plain object, not a list or class instance. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const type = Object.getPrototypeOf(value);
  return type === Object.prototype || type === null;
}

/** Checks a value from an untrusted source. Returns false if a getter or proxy throws. */
export function isPlainDataValue(value: unknown): boolean {
  return isPlainData(value, { frozen: false });
}

export function isDeepFrozenPlainValue(value: unknown): boolean {
  return isPlainData(value, { frozen: true });
}

/** Returns whether the record has exactly these keys and is frozen. */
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
frozenCopies.add(EMPTY_RECORD).add(EMPTY_LIST);

function copyOf(value: unknown, path: Set<object>): PlainValue | undefined {
  if (value === null || typeof value === 'boolean') return value;
  // Remove null characters: a single pasted one would prevent the whole board from being saved.
  if (typeof value === 'string') return cleanText(value);
  // Convert -0 to 0, because it is saved as 0 and would otherwise differ after loading.
  if (typeof value === 'number') return Number.isFinite(value) ? value + 0 : undefined;
  if (typeof value !== 'object') return undefined;
  if (frozenCopies.has(value)) return value as PlainValue;
  if (path.has(value)) return undefined;
  path.add(value);
  const copy = Array.isArray(value) ? value.map((item) => copyOf(item, path) ?? null) : copyOfRecord(value, path);
  path.delete(value);
  if (copy) frozenCopies.add(Object.freeze(copy));
  return copy;
}

/**
 * No program writes these keys. "__proto__" would change the prototype of the copy. The others are found in every record,
 * also in one that doesn't contain them, and "toString" is called to convert the record to text: somebody could add such a
 * node to a board, and nobody could open the board anymore.
 */
const FORBIDDEN_KEYS: ReadonlySet<string> = new Set(Object.getOwnPropertyNames(Object.prototype));

function copyOfRecord(value: object, path: Set<object>): PlainRecord | undefined {
  if (!isPlainRecord(value)) return undefined;
  const copy: PlainRecord = {};
  for (const key of Object.keys(value)) {
    const item = copyOf(value[key], path);
    const name = cleanText(key);
    if (item !== undefined && !FORBIDDEN_KEYS.has(name)) copy[name] = item;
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
