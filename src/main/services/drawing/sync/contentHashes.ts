/**
 * Hashes by which the same content is recognized on two computers, whatever their revisions, times and key order. They are
 * compared with stored ones and never sent.
 */
import { createHash } from 'node:crypto';
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { withoutHalfCharacters } from '../../../../shared/records/texts.ts';

/** What the server gets of a head: when this computer opened the document is nobody else's business. */
export function serverManifest({
  lastOpenedAt: _,
  ...manifest
}: DrawingManifest): Omit<DrawingManifest, 'lastOpenedAt'> {
  return manifest;
}

export function manifestHash(manifest: DrawingManifest): string {
  const { revision, updatedAt, lastOpenedAt, masterPage, unsaved, pages, ...content } = manifest;
  return hashOf({ ...content, pages: pages.map(withoutVersion) });
}

/** Of a page or the master page. */
export function pageHash(body: object): string {
  return hashOf(withoutVersion(body));
}

/** Of a whole document: its head and every page by the page's id. */
export function contentHash(manifest: string, pages: ReadonlyMap<string, string>): string {
  return hashOf({ manifest, pages: Object.fromEntries(pages) });
}

/** The same text for the same content: keys in order, and none for an absent value. */
export function stableJson(value: unknown): string {
  if (typeof value === 'string') return JSON.stringify(storableText(value));
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableJson(value[key])}`);
  return `{${members.join(',')}}`;
}

/** Postgres refuses JSON with one of these: the document that holds it could never be sent. */
const UNSTORABLE = /\\u(?:0000|d[89a-f][0-9a-f]{2})/i;

/** The content without characters that the server cannot store. */
export function storable<Content>(content: Content): Content {
  const json = JSON.stringify(content);
  if (!UNSTORABLE.test(json)) return content;
  return JSON.parse(json, (_key, value) => (typeof value === 'string' ? storableText(value) : value));
}

function storableText(text: string): string {
  return withoutHalfCharacters(text).replaceAll('\0', '');
}

function withoutVersion(record: object): LooseRecord {
  const { revision, updatedAt, ...content } = record as LooseRecord;
  return content;
}

function hashOf(value: unknown): string {
  return createHash('sha256').update(stableJson(value)).digest('hex');
}
