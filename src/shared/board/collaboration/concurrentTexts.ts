/**
 * Merges texts that several people change at the same time. Yjs keeps only one of two simultaneous values, so the other
 * person's words would be lost. The same is true for tables and layers. Therefore the window whose value was replaced merges
 * its own words into the value that was kept.
 */
import * as Y from 'yjs';
import { isSameValue } from '../content/plainValues.ts';
import type { ChangePath } from '../editing/changes.ts';
import type { BoardContent, BoardNode, PlainValue } from '../model.ts';
import type { DocumentTypes, RecordMap } from './documentLayout.ts';
import { canBeMissing, canMergeField, MERGED_DATA_KEYS, MERGED_MAPS, mergeBaseOf, mergeField } from './mergeFields.ts';
import {
  isVersionOf,
  rewind,
  startHistory,
  type ValueHistory,
  versionsOf,
  withChange,
  withVersion,
} from './valueHistory.ts';

/** Used instead of a node id for the fields of the board. */
const BOARD = ' ';

/** After a merge, others may still know only one of the last writes before it. Merging each of thousands would take too long. */
const MOST_MERGED_WRITES = 50;
const MOST_TEXTS = 300;

interface OwnText {
  nodeId: string;
  key: string;
  history: ValueHistory;
  /** The id of the map that contains the text. A deleted node gets a new one when it is restored. */
  mapId?: string | undefined;
  /** What others have done since the last write of this window. */
  since?: 'edited' | 'deleted';
  /** This window has restored the deleted text. Others may restore it with their own words at the same time. */
  isRestored?: boolean | undefined;
}

export interface TextMerge extends OwnText {
  value: PlainValue;
  /** The value to which this window has added its own words, if Yjs doesn't keep it. */
  replaced?: Y.Item | undefined;
}

export interface Reconnection {
  /** Others may have edited the board while there was no connection. */
  isReconnected?: boolean;
  /** The edits that this window has made without a connection. */
  unsynced?: { base: BoardContent | null; mine: BoardContent } | null;
}

export type ConcurrentTexts = ReturnType<typeof createConcurrentTexts>;

export function createConcurrentTexts() {
  const texts = new Map<string, OwnText>();

  function keep(text: OwnText): void {
    const place = placeOf(text);
    texts.delete(place);
    if (text.history.changes.length) texts.set(place, text);
    const [oldest] = texts.keys();
    if (texts.size > MOST_TEXTS && oldest !== undefined) texts.delete(oldest);
  }

  function noteWrite(types: DocumentTypes, nodeId: string, key: string, value: PlainValue | undefined): void {
    const item = itemOf(types, nodeId, key);
    const before = mergeBaseOf(key, value);
    if (!item || before === undefined) return;
    // If a field is removed, the whole node counts as edited. The words of others must not become own ones.
    if (isSameValue(contentOf(item), before)) return;
    const text = texts.get(placeOf({ nodeId, key }));
    // The writes before a deletion belong to another value. Merging them again could restore deleted words.
    const earlier = text?.since !== 'deleted' && text?.mapId === mapIdOf(item) ? text : undefined;
    const history = earlier ? withVersion(earlier.history, null, before) : startHistory(before);
    continueWith(item, { nodeId, key, isRestored: earlier?.isRestored, history });
  }

  function noteNodes(types: DocumentTypes, nodes: readonly BoardNode[], stored: readonly BoardNode[]): void {
    const storedData = new Map(stored.map(({ id, data }) => [id, data]));
    for (const { id, data } of nodes) {
      const before = storedData.get(id);
      if (!before || before === data) continue;
      for (const key of MERGED_DATA_KEYS) {
        if (!isSameValue(data[key], before[key])) noteWrite(types, id, key, before[key]);
      }
    }
  }

  function continueWith(item: Y.Item, { nodeId, key, isRestored, history }: OwnText): void {
    const next = withVersion(history, idOf(item.lastId), contentOf(item));
    keep({ nodeId, key, isRestored, mapId: mapIdOf(item), history: next });
  }

  /** Returns null if nothing has to be written again. */
  function mergeFor(
    types: DocumentTypes,
    text: OwnText,
    { beforeState }: Y.Transaction,
    { isReconnected = false, unsynced = null }: Reconnection,
  ): TextMerge | null {
    const current = itemOf(types, text.nodeId, text.key);
    if (!current) {
      if (text.since === 'edited') texts.delete(placeOf(text));
      // Not with `keep`: that would make the deleted text the newest one, and existing texts would be dropped before it.
      else if (!text.since) texts.set(placeOf(text), { ...text, since: 'deleted' });
      return null;
    }
    // The deletion and the restored text can arrive together.
    if (text.since === 'deleted' || text.mapId !== mapIdOf(current)) {
      texts.delete(placeOf(text));
      return mergeRestored(text, contentOf(current), unsynced);
    }
    const isNew = ({ id }: Y.Item) => id.clock >= (beforeState.get(id.client) ?? 0);
    const isOwn = text.history.changes.at(-1)?.id === idOf(current.lastId);
    // If the author of a replaced value has left, no other window would restore that text, so this one does.
    let replaced = isOwn && isReconnected ? current.left : null;
    // Earlier values of this window can be between the two.
    while (replaced && !isNew(replaced)) replaced = replaced.left;
    const theirs = isOwn ? replaced : current;
    if (!theirs || !isNew(theirs)) return null;
    // The server has already deleted the replaced value. Merging it would empty the text; its author restores it.
    if (isOwn && theirs.content instanceof Y.ContentDeleted) return null;
    const shown = current.deleted ? null : contentOf(current);
    const { value, known, merged } = mergeWrites(types, text, theirs, isOwn ? contentOf(theirs) : shown);
    if (!isSameValue(value, shown)) {
      return { ...text, value, history: merged, replaced: isOwn ? theirs : undefined };
    }
    // Somebody has already merged the two. Merging them again later could restore deleted words.
    if (!isOwn) keep({ ...text, history: known, since: 'edited' });
    return null;
  }

  return {
    /** Call this after every edit of this window, with the content before the edit. */
    noteEdits(types: DocumentTypes, paths: readonly ChangePath[], content: BoardContent): void {
      const { nodes } = content;
      for (const [collection, key = ''] of paths) {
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
      const { nodes } = content;
      for (const map of MERGED_MAPS) {
        if (!isSameValue(content[map], stored[map])) noteWrite(types, BOARD, map, stored[map]);
      }
      noteNodes(types, nodes, stored.nodes);
    },

    /** Call this after this window has restored texts with its own words. `stored` are the texts without them. */
    noteRestored(types: DocumentTypes, nodes: readonly BoardNode[], stored: readonly BoardNode[]): void {
      noteNodes(types, nodes, stored);
      for (const { id } of nodes) {
        for (const key of MERGED_DATA_KEYS) {
          const text = texts.get(placeOf({ nodeId: id, key }));
          if (text) text.isRestored = true;
        }
      }
    },

    /** Returns whether this window has written exactly this value, so that it contains no words that the user hasn't seen. */
    hasWritten(nodeId: string, key: string, value: PlainValue | undefined): boolean {
      const text = texts.get(placeOf({ nodeId, key }));
      if (!text || value === undefined) return false;
      const isWritten = isVersionOf(value);
      return versionsOf(text.history).some((version) => version.id !== null && isWritten(version.text));
    },

    /** Call this before the transaction of an update ends, because Yjs then deletes the replaced values. */
    mergesFor: (types: DocumentTypes, transaction: Y.Transaction, reconnection: Reconnection): TextMerge[] =>
      [...texts.values()].flatMap((text) => mergeFor(types, text, transaction, reconnection) ?? []),

    /** Must be called inside a transaction. */
    writeMerges(types: DocumentTypes, merges: readonly TextMerge[]): void {
      for (const { value, replaced, ...text } of merges) {
        const data = dataOf(types, text.nodeId);
        if (data && replaced) noteSource(data, replaced);
        data?.set(text.key, value);
        const item = itemOf(types, text.nodeId, text.key);
        if (item) continueWith(item, text);
      }
    },
  };
}

/**
 * Whoever deletes a text may not have received the last words of this window. Their undo restores the text without these
 * words. Somebody else who also wrote in it without a connection restores it with other words. Returns null if nothing is
 * missing.
 */
function mergeRestored(text: OwnText, restored: PlainValue, unsynced: Reconnection['unsynced']): TextMerge | null {
  const { nodeId, key, history } = text;
  const latest: PlainValue = JSON.parse(history.latest);
  const first: PlainValue = JSON.parse(rewind(history, 0).latest);
  const [base, mine] = text.isRestored && !text.since ? [first, latest] : unsyncedEdit(text, unsynced);
  const merged = base === undefined || mine === undefined ? restored : mergeField(key, base, mine, restored);
  const value = isRecentVersion(history, restored) ? latest : merged;
  if (isSameValue(value, restored)) return null;
  return { nodeId, key, value, history: startHistory(restored) };
}

/** Returns whether nobody else has changed the value since it was like this. */
function isRecentVersion(history: ValueHistory, value: PlainValue): boolean {
  const isSame = isVersionOf(value);
  for (const { id, text } of versionsOf(history)) {
    if (isSame(text)) return true;
    if (id === null) break;
  }
  return false;
}

function unsyncedEdit({ nodeId, key }: OwnText, unsynced: Reconnection['unsynced']) {
  return [unsynced?.base, unsynced?.mine].map((content) => content?.nodes.find(({ id }) => id === nodeId)?.data[key]);
}

/** Merges into their value what this window wrote and they hadn't received yet. */
function mergeWrites(types: DocumentTypes, { key, history }: OwnText, theirs: Y.Item, target: PlainValue) {
  const { changes } = history;
  const ids = new Set(changes.flatMap(({ id }) => id ?? []));
  const seen = latestOf(types.metadata.doc, theirs, ids);
  const seenCount = seen === null ? 0 : changes.findIndex(({ id }) => id === seen) + 1;
  const known = rewind(history, seenCount);
  // An edit and its undo cancel each other. Both are kept, because others may have received only the edit.
  if (known.latest === history.latest && changes.slice(seenCount).every(({ id }) => id !== null)) {
    return { value: target, known: history, merged: withVersion(history, null, target) };
  }
  const previous = versionsOf(known).find(({ id, text }) => id === null || text !== known.latest);
  /** What this window would show without the writes that they lack. The changes of others between these writes are part of it. */
  let base: PlainValue = JSON.parse(known.latest);
  /** The same without the last write that they know. */
  let earlier: PlainValue = JSON.parse(previous?.text ?? known.latest);
  let value = target;
  let merged = withVersion(known, null, target);
  let text = known.latest;
  for (const [index, change] of changes.entries()) {
    if (index < seenCount) continue;
    const before = text;
    text = withChange(text, change);
    if (change.id === null) {
      const [was, is]: [PlainValue, PlainValue] = [JSON.parse(before), JSON.parse(text)];
      [base, earlier] = [mergeField(key, was, base, is), mergeField(key, was, earlier, is)];
    } else if (index >= changes.length - MOST_MERGED_WRITES) {
      value = mergeField(key, base, JSON.parse(text), target, earlier);
      merged = withVersion(merged, change.id, value);
    }
  }
  return { value, known, merged };
}

/** Returns the last known write on which the value is based, or null. */
function latestOf(document: Y.Doc | null, value: Y.Item, known: ReadonlySet<string>): string | null {
  const store = document?.store;
  let id: Y.ID | null = value.lastId;
  while (id && store) {
    if (known.has(idOf(id))) return idOf(id);
    const item: unknown = Y.getItem(store, id);
    if (!(item instanceof Y.Item)) return null;
    // Yjs combines consecutive deleted values into one item.
    id = id.clock > item.id.clock ? Y.createID(id.client, id.clock - 1) : (sourceOf(store, item) ?? item.origin);
  }
  return null;
}

const SOURCE = 'merged-into ';

/**
 * Yjs always names the previous value as the origin of a new one. But a window that was offline may have merged its words
 * into a value that Yjs had dropped. Without this note, the authors of that value would add their words again. The note is
 * deleted at once, so that it isn't part of the content; Yjs keeps the names of deleted entries. Must be called immediately
 * before the merged value is written.
 */
function noteSource(data: RecordMap, { lastId }: Y.Item): void {
  const note = SOURCE + idOf(lastId);
  data.set(note, true);
  data.delete(note);
}

function sourceOf(store: Y.Doc['store'], { id: { client, clock } }: Y.Item): Y.ID | null {
  const note: unknown = clock > 0 ? Y.getItem(store, Y.createID(client, clock - 1)) : null;
  const name = note instanceof Y.Item ? note.parentSub : null;
  if (!name?.startsWith(SOURCE)) return null;
  const [source = 0, time = 0] = name.slice(SOURCE.length).split(':').map(Number);
  // After a crash, the saved edits of this window are opened before those of others have arrived again.
  return time < Y.getState(store, source) ? Y.createID(source, time) : null;
}

function dataOf({ collections, metadata }: DocumentTypes, nodeId: string): RecordMap | null {
  if (nodeId === BOARD) return metadata;
  const data = collections.nodes.records.get(nodeId)?.get('data');
  return data instanceof Y.Map ? data : null;
}

/**
 * Returns null if the node or the field doesn't exist. The removal of layers and styles counts as a change to an empty value,
 * so it also returns their deleted items.
 */
export function itemOf(types: DocumentTypes, nodeId: string, key: string): Y.Item | null {
  const item = dataOf(types, nodeId)?._map.get(key);
  return item && (!item.deleted || canBeMissing(key)) ? item : null;
}

function mapIdOf({ parent }: Y.Item): string | undefined {
  const item = parent instanceof Y.Map ? parent._item : null;
  return item ? idOf(item.id) : undefined;
}

function contentOf(item: Y.Item): PlainValue {
  return (item.content.getContent().at(-1) as PlainValue | undefined) ?? null;
}

function idOf(id: Y.ID): string {
  return `${id.client}:${id.clock}`;
}

function placeOf({ nodeId, key }: Pick<OwnText, 'nodeId' | 'key'>): string {
  return `${nodeId} ${key}`;
}
