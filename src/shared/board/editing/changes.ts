/** Calculates the smallest set of writes that turns one list of records into another. */
import { codedError } from '../../errors/codedError.ts';
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { BoardNode, CommitRefusal, PlainRecord, PlainValue } from '../model.ts';
import { NESTED_FIELDS } from '../nodes/nodeKinds.ts';

export type StoredRecord = { id: string; [field: string]: PlainValue | undefined };

/** Patches can only set fields. If a field is removed, the whole record is written. */
export interface ChangeSet<Item extends StoredRecord = StoredRecord> {
  upsert: readonly Item[];
  patches: readonly { id: string; patch: PlainRecord }[];
  deleteIds: readonly string[];
  /** For new records that are not added at the end: the id of the record before it, or null for the first position. */
  placeAfter?: ReadonlyMap<string, string | null>;
}

/** The collection (or "planning"), the record's id or the field, then the field and the key in it. */
export type ChangePath = readonly string[];

export type CollectionKey = 'nodes' | 'edges' | 'flowStrokes';
export type CollectionLabel = 'node' | 'edge' | 'stroke';

export type ListDiff<Item extends StoredRecord> =
  { ok: true; change: ChangeSet<Item> } | { ok: false; reason: CommitRefusal };

/** Existing records must keep their relative order. Only new ones can be inserted anywhere. */
export function diffCollectionList<Item extends StoredRecord>(
  current: readonly Item[],
  next: readonly Item[],
  label: CollectionLabel,
): ListDiff<Item> {
  if (!keepsOrder(idsOf(current), idsOf(next))) return { ok: false, reason: `unsupported-${label}-reorder` };
  const stored = new Map(current.map((record) => [record.id, record]));
  const nextIds = new Set(next.map(({ id }) => id));
  const lastStaying = next.findLastIndex(({ id }) => stored.has(id));
  const upsert: Item[] = [];
  const patches: { id: string; patch: PlainRecord }[] = [];
  const placeAfter = new Map<string, string | null>();
  for (const [index, record] of next.entries()) {
    const before = stored.get(record.id);
    if (before === record) continue;
    const patch = before && diffRecordPatch(before, record);
    if (!patch) upsert.push(record);
    else if (Object.keys(patch).length) patches.push({ id: record.id, patch });
    if (!before && index < lastStaying) placeAfter.set(record.id, next[index - 1]?.id ?? null);
  }
  const deleteIds = current.filter(({ id }) => !nextIds.has(id)).map(({ id }) => id);
  return { ok: true, change: { upsert, patches, deleteIds, ...(placeAfter.size && { placeAfter }) } };
}

/** Returns whether the ids that are in both lists have the same order. */
export function keepsOrder(current: readonly string[], next: readonly string[]): boolean {
  if (current.length === next.length && current.every((id, index) => id === next[index])) return true;
  const [currentIds, nextIds] = [new Set(current), new Set(next)];
  const staying = current.filter((id) => nextIds.has(id));
  return next.filter((id) => currentIds.has(id)).every((id, index) => id === staying[index]);
}

export function idsOf(records: readonly { id: string }[]): string[] {
  return records.map(({ id }) => id);
}

/** Returns the changed fields, or null if a field was removed, because patches can't express that. */
export function diffRecordPatch(stored: StoredRecord, next: StoredRecord): PlainRecord | null {
  const { id: _, ...fields } = next;
  return takesAway(stored, next) ? null : reducePatch(stored, fields as PlainRecord);
}

/**
 * Removes values from a change that the stored records already contain, because writing an equal value still counts as
 * a change.
 */
export function reduceCollectionChange<Item extends StoredRecord>(
  { label, read }: { label: CollectionLabel; read: (id: string) => StoredRecord | null },
  change: ChangeSet<Item>,
): ChangeSet<Item> {
  const patches = change.patches.flatMap(({ id, patch }) => {
    const stored = read(id);
    if (!stored) throw codedError(`missing-${label}-patch-target`);
    const reduced = reducePatch(stored, patch);
    return Object.keys(reduced).length ? [{ id, patch: reduced }] : [];
  });
  return {
    ...change,
    upsert: change.upsert.filter((record) => !isSameValue(read(record.id), record)),
    patches,
    deleteIds: change.deleteIds.filter((id) => read(id) !== null),
  };
}

export function collectChangePaths(changes: Partial<Record<CollectionKey, ChangeSet>>): ChangePath[] {
  return Object.entries(changes).flatMap(([collection, { upsert, patches, deleteIds }]) => [
    ...upsert.map(({ id }) => [collection, id]),
    ...deleteIds.map((id) => [collection, id]),
    ...patches.flatMap(({ id, patch }) =>
      Object.entries(patch).flatMap(([field, value]) =>
        NESTED_FIELDS.has(field) && isPlainRecord(value)
          ? Object.keys(value).map((key) => [collection, id, field, key])
          : [[collection, id, field]],
      ),
    ),
  ]);
}

/**
 * Transfers the selection to the new nodes, because it isn't stored. Returns the same list if there is nothing to
 * transfer.
 */
export function carryNodeSelection<Node extends Pick<BoardNode, 'id'> & { selected?: unknown }>(
  nodes: readonly Node[],
  previousNodes: readonly Node[],
): readonly Node[] {
  const selected = new Set(previousNodes.filter((node) => node.selected).map(({ id }) => id));
  const needsChange = (node: Node) => 'selected' in node || selected.has(node.id);
  if (!nodes.some(needsChange)) return nodes;
  return nodes.map((node) => {
    if (!needsChange(node)) return node;
    const { selected: _, ...fields } = node;
    return (selected.has(node.id) ? { ...fields, selected: true } : fields) as Node;
  });
}

function takesAway(stored: StoredRecord, next: StoredRecord): boolean {
  return Object.entries(stored).some(([field, before]) => {
    const value = next[field];
    if (value === undefined) return true;
    const nested = NESTED_FIELDS.has(field) && isPlainRecord(before) && isPlainRecord(value) && before !== value;
    return nested && Object.keys(before).some((key) => !Object.hasOwn(value, key));
  });
}

function reducePatch(stored: StoredRecord, patch: PlainRecord): PlainRecord {
  const reduced: PlainRecord = {};
  for (const [field, value] of Object.entries(patch)) {
    const before = stored[field];
    if (isSameValue(value, before)) continue;
    if (!NESTED_FIELDS.has(field) || !isPlainRecord(value) || !isPlainRecord(before)) {
      reduced[field] = value;
      continue;
    }
    const differing = Object.entries(value).filter(([key, item]) => !isSameValue(item, before[key]));
    if (differing.length) reduced[field] = Object.fromEntries(differing);
  }
  return reduced;
}
