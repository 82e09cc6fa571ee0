/** Helpers to find asset ids in records of any version. A field may contain its value directly or as JSON text. */
import { isRecord, type LooseRecord } from '../records/looseValues.ts';

export type FieldVisitor = (key: string, value: unknown, path: string) => void;

/**
 * Visits every field of all nested records, outermost first. `path` contains the keys and array indexes, joined by
 * dots.
 */
export function visitFields(value: unknown, visit: FieldVisitor, path = ''): void {
  if (typeof value !== 'object' || value === null) return;
  const isList = Array.isArray(value);
  for (const [key, inner] of Object.entries(value)) {
    const innerPath = path ? `${path}.${key}` : key;
    if (!isList) visit(key, inner, innerPath);
    visitFields(inner, visit, innerPath);
  }
}

export function listFrom(value: unknown): readonly unknown[] {
  const list = fromText(value);
  return Array.isArray(list) ? list : [];
}

export function recordFrom(value: unknown): LooseRecord {
  const record = fromText(value);
  return isRecord(record) ? record : {};
}

/** Replaces characters that reference ids can't contain. */
export function referencePath(path: string): string {
  return path.replace(/[^A-Za-z0-9_.-]/g, '_');
}

function fromText(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return null; // Unreadable fields contain no assets.
  }
}
