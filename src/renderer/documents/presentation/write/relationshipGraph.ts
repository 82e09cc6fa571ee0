/** Tracks references between parts, to remove parts that are no longer used. */
import { attributeOf, childrenOf, parseXml } from '../../../../shared/office/xmlElements.ts';
import { type PptxPackage, readRels, readText, writeText } from '../package/pptxPackage.ts';
import { type Relationships, relationshipsPathOf, resolvePartTarget } from '../package/relationships.ts';
import { applyEdits } from './xmlEdits.ts';

export interface RelationshipGraph {
  /** The empty path is the package itself. */
  outgoing: Map<string, Set<string>>;
  incoming: Map<string, Set<string>>;
}

export interface RemovalResult {
  relationshipsRemoved: number;
  partsRemoved: number;
  bytesRemoved: number;
}

/** Caches relationships by part, for callers that remove many of them. */
export type RelationshipCache = Map<string, Relationships>;

const CONTENT_TYPES = '[Content_Types].xml';

export function buildRelationshipGraph(archive: PptxPackage, cache: RelationshipCache = new Map()): RelationshipGraph {
  const graph: RelationshipGraph = { outgoing: new Map(), incoming: new Map() };
  for (const path of archive.entries.keys()) {
    const source = sourceOfRels(path);
    if (source === undefined || (source !== '' && !archive.entries.has(source))) continue;
    const relationships = cache.get(source) ?? readRels(archive, source);
    cache.set(source, relationships);
    for (const { target, targetMode } of relationships.values()) {
      if (targetMode !== 'External') connect(graph, source, resolvePartTarget(source, target));
    }
  }
  return graph;
}

function sourceOfRels(path: string): string | undefined {
  const match = /^(.*\/)?_rels\/([^/]*)\.rels$/.exec(path);
  return match ? (match[1] ?? '') + match[2] : undefined;
}

function connect({ outgoing, incoming }: RelationshipGraph, source: string, target: string): void {
  outgoing.set(source, (outgoing.get(source) ?? new Set()).add(target));
  incoming.set(target, (incoming.get(target) ?? new Set()).add(source));
}

/** Only removes content of slides. Layouts, masters and themes are kept, because the presentation lists them. */
function mayBePruned(path: string): boolean {
  return /^ppt\/(media|charts|embeddings|diagrams|drawings|ink|tags|comments|notesSlides)\//.test(path);
}

export function removeRelationships(
  archive: PptxPackage,
  source: string,
  ids: readonly string[],
  candidates: readonly string[] = [],
  cache: RelationshipCache = new Map(),
): RemovalResult {
  const relationships = readRels(archive, source);
  const removed = ids.flatMap((id) => relationships.get(id) ?? []);
  const targets = removed
    .filter(({ targetMode }) => targetMode !== 'External')
    .map(({ target }) => resolvePartTarget(source, target));
  if (removed.length > 0) {
    dropRelationships(archive, source, new Set(ids));
    cache.delete(source);
  }
  const pruned = pruneParts(archive, [...candidates, ...targets].filter(mayBePruned), cache);
  return { relationshipsRemoved: removed.length, ...pruned };
}

function dropRelationships(archive: PptxPackage, source: string, ids: ReadonlySet<string>): void {
  const path = relationshipsPathOf(source);
  const text = readText(archive, path) ?? '';
  const elements = childrenOf(parseXml(text), 'Relationship');
  const dropped = elements.filter((element) => ids.has(attributeOf(element, 'Id') ?? ''));
  writeText(
    archive,
    path,
    applyEdits(
      text,
      dropped.map(({ start, end }) => ({ start, end, text: '' })),
    ),
  );
}

/** Also removes parts that only removed parts used. */
function pruneParts(
  archive: PptxPackage,
  candidates: readonly string[],
  cache: RelationshipCache,
): Pick<RemovalResult, 'partsRemoved' | 'bytesRemoved'> {
  const { outgoing, incoming } = buildRelationshipGraph(archive, cache);
  const removed: string[] = [];
  let bytesRemoved = 0;
  for (const rest = [...candidates]; rest.length > 0; ) {
    const path = rest.pop() ?? '';
    const bytes = archive.entries.get(path);
    if (!bytes || (incoming.get(path)?.size ?? 0) > 0) continue;
    bytesRemoved += bytes.length;
    removed.push(path);
    archive.entries.delete(path);
    archive.entries.delete(relationshipsPathOf(path));
    cache.delete(path);
    for (const target of outgoing.get(path) ?? []) {
      incoming.get(target)?.delete(path);
      if (mayBePruned(target)) rest.push(target);
    }
  }
  if (removed.length > 0) dropContentTypes(archive, new Set(removed));
  return { partsRemoved: removed.length, bytesRemoved };
}

function dropContentTypes(archive: PptxPackage, paths: ReadonlySet<string>): void {
  const text = readText(archive, CONTENT_TYPES);
  if (text === null) return;
  const types = childrenOf(parseXml(text), 'Override');
  const dropped = types.filter((type) => paths.has(attributeOf(type, 'PartName')?.slice(1) ?? ''));
  writeText(
    archive,
    CONTENT_TYPES,
    applyEdits(
      text,
      dropped.map(({ start, end }) => ({ start, end, text: '' })),
    ),
  );
}
