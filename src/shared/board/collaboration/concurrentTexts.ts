/**
 * Merges texts that several people change at the same time. Yjs keeps only one of two simultaneous values, so the other
 * person's words would be lost. The same is true for tables, layers and the lists of the planning. Therefore the window whose value was
 * replaced merges its own words into the value that was kept.
 */
import * as Y from 'yjs';
import { isSameValue } from '../content/plainValues.ts';
import type { ChangePath } from '../editing/changes.ts';
import type { BoardContent, PlainValue } from '../model.ts';
import type { DocumentTypes, RecordMap } from './documentLayout.ts';
import { canMergeField, commonBaseOf, MERGED_DATA_KEYS, MERGED_MAPS, mergeBaseOf, mergeField } from './mergeFields.ts';
import { baseWithOwnEdits, type ListEdit, PLANNING_LISTS } from './mergePlanning.ts';

/** Used instead of a node id for fields that don't belong to a node: the planning, and the other fields of the board. */
const PLANNING = '';
const BOARD = ' ';

/** Others base their next change on one of the most recent writes, so older ones aren't needed. */
const MOST_WRITES = 50;
const MOST_TEXTS = 100;

interface OwnText {
  nodeId: string;
  key: string;
  /** Ordered from oldest to newest. A stretch ends when somebody else changes the text. */
  stretches: readonly Stretch[];
}

/** Consecutive writes of this window. */
interface Stretch {
  /** The text before the first write. */
  before: PlainValue;
  /** The id that Yjs assigned to that text. Null if it is unknown. */
  beforeId: string | null;
  /** The text after each write. The keys are the ids that Yjs assigned to the writes. */
  writes: ReadonlyMap<string, PlainValue>;
}

export interface TextMerge extends OwnText {
  value: PlainValue;
}

export type ConcurrentTexts = ReturnType<typeof createConcurrentTexts>;

export function createConcurrentTexts() {
  const texts = new Map<string, OwnText>();

  function keep(text: OwnText): void {
    const place = placeOf(text);
    texts.delete(place);
    if (text.stretches.length) texts.set(place, { ...text, stretches: text.stretches.slice(-MOST_WRITES) });
    const [oldest] = texts.keys();
    if (texts.size > MOST_TEXTS && oldest !== undefined) texts.delete(oldest);
  }

  /** `isLastBase` is false if there may have been other writes since the given value. */
  function noteWrite(
    types: DocumentTypes,
    nodeId: string,
    key: string,
    value: PlainValue | undefined,
    isLastBase = true,
  ): void {
    const item = itemOf(types, nodeId, key);
    const before = mergeBaseOf(key, value);
    if (!item || before === undefined) return;
    const { stretches = [] } = texts.get(placeOf({ nodeId, key })) ?? {};
    const last = stretches.at(-1);
    const isContinued = last && item.origin && idOf(item.origin) === [...last.writes.keys()].at(-1);
    const beforeId = isLastBase && item.origin ? idOf(item.origin) : null;
    const stretch = { before, beforeId, writes: new Map() };
    const text = { nodeId, key, stretches: isContinued ? stretches : [...stretches, stretch] };
    continueWith(item, text);
  }

  function continueWith(item: Y.Item, { stretches, ...text }: OwnText): void {
    const { before = null, beforeId = null, writes = [] } = stretches.at(-1) ?? {};
    const recent = new Map([...writes].slice(1 - MOST_WRITES)).set(idOf(item.lastId), contentOf(item));
    keep({ ...text, stretches: [...stretches.slice(0, -1), { before, beforeId, writes: recent }] });
  }

  /** Returns null if nothing has to be written again. */
  function mergeFor(
    types: DocumentTypes,
    text: OwnText,
    { beforeState }: Y.Transaction,
    isReconnected: boolean,
  ): TextMerge | null {
    const current = itemOf(types, text.nodeId, text.key);
    if (!current) {
      texts.delete(placeOf(text));
      return null;
    }
    const isNew = ({ id }: Y.Item) => id.clock >= (beforeState.get(id.client) ?? 0);
    const isOwn = text.stretches.at(-1)?.writes.has(idOf(current.lastId));
    // If the author of a replaced value has left, no other window would restore that text, so this one does.
    let replaced = isOwn && isReconnected ? current.left : null;
    // Earlier values of this window can be between the two.
    while (replaced && !isNew(replaced)) replaced = replaced.left;
    const theirs = isOwn ? replaced : current;
    if (!theirs || !isNew(theirs)) return null;
    // The server has already deleted the replaced value. Merging it would empty the text; its author restores it.
    if (theirs.content instanceof Y.ContentDeleted) return null;
    const { value, kept, again } = mergeWrites(types, text, theirs, isOwn === true);
    if (!isSameValue(value, contentOf(current))) {
      return { ...text, value, stretches: isOwn ? text.stretches : [...kept, again] };
    }
    // Somebody has already merged the two. Merging them again later could restore deleted words.
    if (!isOwn) keep({ ...text, stretches: kept });
    return null;
  }

  return {
    /** Call this after every edit of this window, with the content before the edit. */
    noteEdits(types: DocumentTypes, paths: readonly ChangePath[], content: BoardContent): void {
      const { nodes, planning } = content;
      for (const [collection, key = ''] of paths) {
        if (collection === 'planning' && canMergeField(key)) noteWrite(types, PLANNING, key, planning[key] ?? []);
        const map = collection === 'metadata' && MERGED_MAPS.find((field) => field === key);
        if (map) noteWrite(types, BOARD, map, content[map]);
      }
      const keysOf = new Map<string, readonly string[]>();
      for (const [collection, nodeId = '', field, key = ''] of paths) {
        if (collection !== 'nodes') continue;
        if (field === undefined) keysOf.set(nodeId, MERGED_DATA_KEYS);
        else if (field === 'data' && canMergeField(key)) keysOf.set(nodeId, [...(keysOf.get(nodeId) ?? []), key]);
      }
      for (const { id, data } of keysOf.size ? nodes : []) {
        for (const key of keysOf.get(id) ?? []) noteWrite(types, id, key, data[key]);
      }
    },

    /** Records edits from an earlier session that the server doesn't have yet. */
    noteUnsaved(types: DocumentTypes, content: BoardContent, stored: BoardContent): void {
      const { nodes, planning } = content;
      for (const key of PLANNING_LISTS) {
        const before = stored.planning[key] ?? [];
        if (!isSameValue(planning[key] ?? [], before)) noteWrite(types, PLANNING, key, before, false);
      }
      for (const map of MERGED_MAPS) {
        if (!isSameValue(content[map], stored[map])) noteWrite(types, BOARD, map, stored[map]);
      }
      const storedData = new Map(stored.nodes.map(({ id, data }) => [id, data]));
      for (const { id, data } of nodes) {
        const before = storedData.get(id);
        if (!before || before === data) continue;
        for (const key of MERGED_DATA_KEYS) {
          if (!isSameValue(data[key], before[key])) noteWrite(types, id, key, before[key]);
        }
      }
    },

    /** Call this before the transaction of an update ends, because Yjs then deletes the replaced values. */
    mergesFor: (types: DocumentTypes, transaction: Y.Transaction, isReconnected: boolean): TextMerge[] =>
      [...texts.values()].flatMap((text) => mergeFor(types, text, transaction, isReconnected) ?? []),

    /** Must be called inside a transaction. */
    writeMerges(types: DocumentTypes, merges: readonly TextMerge[]): void {
      for (const { value, ...text } of merges) {
        dataOf(types, text.nodeId)?.set(text.key, value);
        const item = itemOf(types, text.nodeId, text.key);
        if (item) continueWith(item, text);
      }
    },
  };
}

/** Merges into their text what this window wrote and they hadn't received yet. */
function mergeWrites(types: DocumentTypes, { key, stretches }: OwnText, theirs: Y.Item, isOwnShown: boolean) {
  const seen = latestOf(types.metadata.doc, theirs, new Set(stretches.flatMap(({ writes }) => [...writes.keys()])));
  const seenIndex = stretches.findIndex(({ writes }) => seen !== null && writes.has(seen));
  const kept: Stretch[] = stretches.slice(0, Math.max(seenIndex, 0));
  const again = new Map<string, PlainValue>();
  let value = contentOf(theirs);
  const isPlanned = PLANNING_LISTS.some((list) => list === key);
  const ownEdits = isPlanned ? stretches.flatMap(editsIn) : [];
  for (const { before, beforeId, writes } of stretches.slice(kept.length)) {
    const entries = [...writes];
    const seenCount = entries.findIndex(([id]) => id === seen) + 1;
    if (seenCount) kept.push({ before, beforeId, writes: new Map(entries.slice(0, seenCount)) });
    const target = value;
    const isKnownToThem = beforeId === null || latestOf(types.metadata.doc, theirs, new Set([beforeId])) !== null;
    const base =
      entries[seenCount - 1]?.[1] ?? (isKnownToThem ? before : commonBaseOf(key, before, target, isOwnShown));
    for (const [id, mine] of entries.slice(seenCount)) {
      const knownBase = isPlanned ? baseWithOwnEdits(base, mine, target, ownEdits) : base;
      value = mergeField(key, knownBase, mine, target);
      again.set(id, value);
    }
  }
  return { value, kept, again: { before: contentOf(theirs), beforeId: idOf(theirs.lastId), writes: again } };
}

function editsIn({ before, writes }: Stretch): ListEdit[] {
  const values = [before, ...writes.values()];
  return values.slice(1).map((after, index) => [values[index] ?? null, after]);
}

/** Returns the last known write on which the value is based, or null. */
export function latestOf(document: Y.Doc | null, value: Y.Item, known: ReadonlySet<string>): string | null {
  const store = document?.store;
  let id: Y.ID | null = value.lastId;
  while (id && store) {
    if (known.has(idOf(id))) return idOf(id);
    const item: unknown = Y.getItem(store, id);
    if (!(item instanceof Y.Item)) return null;
    // Yjs combines consecutive deleted values into one item.
    id = id.clock > item.id.clock ? Y.createID(id.client, id.clock - 1) : item.origin;
  }
  return null;
}

function dataOf({ collections, planning, metadata }: DocumentTypes, nodeId: string): RecordMap | null {
  if (nodeId === PLANNING) return planning;
  if (nodeId === BOARD) return metadata;
  const data = collections.nodes.records.get(nodeId)?.get('data');
  return data instanceof Y.Map ? data : null;
}

function itemOf(types: DocumentTypes, nodeId: string, key: string): Y.Item | null {
  const item = dataOf(types, nodeId)?._map.get(key);
  return item && !item.deleted ? item : null;
}

function contentOf(item: Y.Item): PlainValue {
  return (item.content.getContent().at(-1) as PlainValue | undefined) ?? null;
}

export function idOf(id: Y.ID): string {
  return `${id.client}:${id.clock}`;
}

function placeOf({ nodeId, key }: Pick<OwnText, 'nodeId' | 'key'>): string {
  return `${nodeId} ${key}`;
}
