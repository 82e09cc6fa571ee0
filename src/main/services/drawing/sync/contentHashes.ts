/**
 * Hashes by which the same content is recognized on two computers, whatever their revisions, times and key order. They are
 * compared with stored ones and never sent.
 */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import { cleanJsonText, cleanText } from '../../../../shared/records/cleanText.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';

const SLICE_MS = 8;
/** A page holds an overlay, that a list, and that the drawn objects. */
const DRAWN_OBJECTS_DEPTH = 3;

/** What the server gets of a head: when this computer opened the document is nobody else's business. */
export function serverManifest({
  lastOpenedAt: _,
  ...manifest
}: DrawingManifest): Omit<DrawingManifest, 'lastOpenedAt'> {
  return manifest;
}

/** Without the pen: a document in which somebody only chose another color must not end in a conflict copy. */
export function manifestHash(manifest: DrawingManifest): string {
  const { revision, updatedAt, lastOpenedAt, masterPage, unsaved, editorState, pages, ...content } = manifest;
  return hashOf({ ...content, pages: pages.map(withoutVersion) });
}

/**
 * Of a page or the master page, without its zoom. Thousands of strokes are hashed in slices, so that the program goes on
 * meanwhile.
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

/** Of a whole document: its head and every page by the page's id. */
export function contentHash(manifest: string, pages: ReadonlyMap<string, string>): string {
  return hashOf({ manifest, pages: Object.fromEntries(pages) });
}

/** The same text for the same content: keys in order, and none for an absent value. */
export function stableJson(value: unknown): string {
  if (typeof value === 'string') return JSON.stringify(cleanText(value));
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  return `{${presentKeys(value)
    .map((key) => `${JSON.stringify(key)}:${stableJson(value[key])}`)
    .join(',')}}`;
}

/** The text of `stableJson`, cut between the members of the outer levels. */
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

/** The content as the server can keep it, and its length as JSON. */
export function storable<Content>(content: Content): { content: Content; chars: number } {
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
