/** Reads a shared document as plain board content. After changes, only the changed records are read again. */
import * as Y from 'yjs';
import { codedError } from '../../errors/codedError.ts';
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { normalizeBoardEdge, normalizeBoardNode, normalizeFlowStroke, toBoardContent } from '../content/storedForm.ts';
import type { CollectionKey } from '../editing/changes.ts';
import type { BoardContent, PlainRecord } from '../model.ts';
import { COLLECTIONS, type CollectionTypes, type DocumentTypes, orderedRecordIds } from './documentLayout.ts';
import { assertStoredValue } from './documentValidation.ts';

/**
 * The key picks the function for a collection, so rereadBoardDocument can treat all three alike.
 * With `satisfies`, a collection without an entry is a type error, while each function keeps its
 * own return type.
 */
export const RECORD_NORMALIZERS = {
  nodes: normalizeBoardNode,
  edges: normalizeBoardEdge,
  flowStrokes: normalizeFlowStroke,
} satisfies Record<CollectionKey, (record: unknown) => { id: string }>;

/**
 * The sets are live: they keep growing with each transaction until `stop` is called.
 */
export interface DocumentChanges {
  /** Ids of the records that were added, changed or removed. */
  records: Record<CollectionKey, ReadonlySet<string>>;
  /** Stops recording. */
  stop(): void;
}

export function readBoardDocument({ metadata, planning, collections }: DocumentTypes): BoardContent {
  const lists = COLLECTIONS.map(({ key }) => [key, readCollaborationCollection(collections[key])] as const);
  return toBoardContent({ ...metadata.toJSON(), planning: planning.toJSON(), ...Object.fromEntries(lists) });
}

/** Returns the content after the recorded changes. Unchanged records stay the same objects. */
export function rereadBoardDocument(
  before: BoardContent,
  { metadata, planning, collections }: DocumentTypes,
  { records: changed }: Pick<DocumentChanges, 'records'>,
): BoardContent {
  const lists = COLLECTIONS.map(({ key }) => {
    const known = new Map<string, object>(before[key].map((record) => [record.id, record]));
    const ids = orderedRecordIds(collections[key], refusal);
    const list = ids.map((id) => {
      const record = known.get(id);
      // A record that is missing from `changed` is returned without a look at the document, so the
      // changes must have been recorded since `before` was read. Otherwise old content would stay.
      if (record && !changed[key].has(id)) return record;
      const next = RECORD_NORMALIZERS[key](readRecord(collections[key], id));
      // A record can be touched and still end up equal, for example if x goes from 0 to 5 and back
      // to 0. Then the old object is kept too.
      return record && isSameValue(record, next) ? record : next;
    });
    return [key, list] as const;
  });
  const next = toBoardContent({ ...metadata.toJSON(), planning: planning.toJSON(), ...Object.fromEntries(lists) });
  // Fields that did not change get their old value back, so callers can compare them by identity.
  const unchanged = Object.entries(before).filter(([field, value]) =>
    isSameList(value, next[field as keyof BoardContent]),
  );
  return { ...next, ...Object.fromEntries(unchanged) };
}

export function watchDocument({ collections }: DocumentTypes): DocumentChanges {
  const changed = { nodes: new Set<string>(), edges: new Set<string>(), flowStrokes: new Set<string>() };
  const stops = COLLECTIONS.map(({ key }) => {
    const { records } = collections[key];
    const record = (events: Y.YEvent<Y.AbstractType<unknown>>[]) => {
      for (const event of events) {
        // The path starts at the observed map. Setting the position of record "a" gives ["a"], so
        // the id comes first. Adding "c" changes the map itself: the path is empty and the id is
        // in `keysChanged`.
        const [id] = event.path;
        const ids = id === undefined && event instanceof Y.YMapEvent ? event.keysChanged : [id];
        for (const item of ids) changed[key].add(String(item));
      }
    };
    // Only the records are observed. A pure change of order isn't recorded, but
    // rereadBoardDocument reads the order anew each time.
    records.observeDeep(record);
    return () => records.unobserveDeep(record);
  });
  return {
    records: changed,
    stop() {
      for (const stop of stops) stop();
    },
  };
}

/** Returns the records in board order. Throws if the order and the records don't match. */
export function readCollaborationCollection(collection: CollectionTypes): PlainRecord[] {
  // The records are returned as stored, without RECORD_NORMALIZERS.
  return orderedRecordIds(collection, refusal).map((id) => readRecord(collection, id));
}

function readRecord({ label, records }: CollectionTypes, id: string): PlainRecord {
  const shared: unknown = records.get(id);
  const record: unknown = shared instanceof Y.Map ? shared.toJSON() : null;
  // A plain object in place of a shared map has become null here and is refused as well. The id
  // inside the record must equal its key, because the order refers to the key.
  if (!isPlainRecord(record) || record.id !== id) throw codedError(`invalid-${label}-record-id`);
  assertStoredValue(record, `${label}_record`);
  return record as PlainRecord;
}

function refusal(words: string): Error {
  // For example, "duplicate_node_order_id" becomes "duplicate-node-order-id".
  return codedError(words.replaceAll('_', '-'));
}

function isSameList(before: unknown, next: unknown): boolean {
  // Items are compared by identity, which is enough because unchanged records stay the same
  // objects. Swapping two records already differs at index 0.
  return Array.isArray(before) && Array.isArray(next)
    ? before.length === next.length && before.every((item, index) => item === next[index])
    : isSameValue(before, next);
}
