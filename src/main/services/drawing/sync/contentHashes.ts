/**
 * Hashes that recognize the same content on two computers, whatever its revisions, times and key order. They are
 * compared with stored hashes and never sent.
 */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import { cleanJsonText, cleanText } from '../../../../shared/records/cleanText.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';

const SLICE_MS = 8;
/** A page contains an overlay, which contains a list, which contains the drawn objects. */
const DRAWN_OBJECTS_DEPTH = 3;

/** Returns the manifest for the server, without the time at which the document was last opened on this computer. */
export function serverManifest({
  lastOpenedAt: _,
  ...manifest
}: DrawingManifest): Omit<DrawingManifest, 'lastOpenedAt'> {
  return manifest;
}

/** Ignores the selected pen, so that choosing another color does not cause a conflict copy. */
export function manifestHash(manifest: DrawingManifest): string {
  const { revision, updatedAt, lastOpenedAt, masterPage, unsaved, editorState, pages, ...content } = manifest;
  return hashOf({ ...content, pages: pages.map(withoutVersion) });
}

/**
 * Hashes a page or the master page without its zoom. Thousands of strokes are hashed in slices, so that the event loop
 * is not blocked.
 */
export async function pageHash(body: object): Promise<string> {
  const { viewport, ...content } = withoutVersion(body);
  const hash = createHash('sha256');
  let sliceStart = performance.now();
  for (const part of jsonParts(content, DRAWN_OBJECTS_DEPTH)) {
    hash.update(part);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    await nextTurn();
    sliceStart = performance.now();
  }
  return hash.digest('hex');
}

/** Hashes a whole document: its manifest, and every page with its id. */
export function contentHash(manifest: string, pages: ReadonlyMap<string, string>): string {
  return hashOf({ manifest, pages: Object.fromEntries(pages) });
}

/** Returns the same text for the same content: keys are sorted, and undefined values are omitted. */
export function stableJson(value: unknown): string {
  if (typeof value === 'string') return JSON.stringify(cleanText(value));
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  return `{${presentKeys(value)
    .map((key) => `${JSON.stringify(key)}:${stableJson(value[key])}`)
    .join(',')}}`;
}

/** Yields the text of `stableJson` in parts, split between the members of the outer levels. */
function* jsonParts(value: unknown, depth: number): Generator<string> {
  if (depth === 0 || typeof value !== 'object' || value === null) {
    yield stableJson(value);
  } else if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) {
      yield index === 0 ? '[' : ',';
      yield* jsonParts(item, depth - 1);
    }
    yield value.length === 0 ? '[]' : ']';
  } else {
    const record = value as LooseRecord;
    const keys = presentKeys(record);
    for (const [index, key] of keys.entries()) {
      yield `${index === 0 ? '{' : ','}${JSON.stringify(key)}:`;
      yield* jsonParts(record[key], depth - 1);
    }
    yield keys.length === 0 ? '{}' : '}';
  }
}

function presentKeys(record: LooseRecord): string[] {
  return Object.keys(record)
    .filter((key) => record[key] !== undefined)
    .sort();
}

/** Returns the content as the server can store it, and its length as JSON. */
export function toStorableContent<Content>(content: Content): { content: Content; chars: number } {
  const json = JSON.stringify(content);
  const clean = cleanJsonText(json);
  return { content: clean === json ? content : JSON.parse(clean), chars: json.length };
}

function withoutVersion(record: object): LooseRecord {
  const { revision, updatedAt, ...content } = record as LooseRecord;
  return content;
}

function hashOf(value: unknown): string {
  return createHash('sha256').update(stableJson(value)).digest('hex');
}
