/**
 * Merges changes of two people to the same planning. Its lists are stored as single values, so without merging one
 * person's changes would be lost.
 */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { mergeRecordLists, mergeRecords } from './mergeRecordLists.ts';

type Item = PlainRecord & { id: string | number };

/** The fields of the planning whose entries are merged individually. */
export const PLANNING_LISTS = ['ganttTasks', 'ganttLinks', 'calendarEvents'] as const;

/** If both changed the same field, `theirs` wins. */
export function mergePlanning(base: PlainRecord, mine: PlainRecord, theirs: PlainRecord): PlainRecord {
  const lists = PLANNING_LISTS.filter((key) => mine[key]).map((key) => {
    return [key, mergePlanningLists(base[key] ?? [], mine[key] ?? [], theirs[key] ?? [])];
  });
  return { ...mergeRecords(base, mine, theirs), ...Object.fromEntries(lists) };
}

export function mergePlanningLists(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  // Entries that can't be merged are only in these lists.
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  return mergeRecordLists(itemsOf(base), itemsOf(mine), itemsOf(theirs), ({ id }) => String(id));
}

/** A list before and after an edit of this window. */
export type ListEdit = readonly [before: PlainValue, after: PlainValue];

/**
 * Returns the base for a merge, updated with what this window has edited itself. The schedule is in two documents, so an
 * earlier value of an entry can arrive again after a newer edit. It must not look like an edit by somebody else.
 */
export function baseWithOwnEdits(
  base: PlainValue,
  mine: PlainValue,
  theirs: PlainValue,
  edits: readonly ListEdit[],
): PlainValue {
  const [known, other] = [byId(base), byId(theirs)];
  const versions = edits.map(([before, after]) => [byId(before), byId(after)] as const);
  // If this window's list lacks an entry, somebody else may have removed it. With a base, it would look deleted here.
  for (const id of byId(mine).keys()) {
    const item = other.get(id);
    const own = versions.map(([before, after]) => [before.get(id), after.get(id)] as const);
    const isOwn = ([field, value]: [string, PlainValue]) =>
      own.some(([was, is]) => {
        const isEdit = !isSameValue(was?.[field], is?.[field]);
        return isEdit && (isSameValue(value, was?.[field]) || isSameValue(value, is?.[field]));
      });
    const fields = Object.entries(item ?? {}).filter(isOwn);
    if (item && fields.length) known.set(id, { ...known.get(id), ...Object.fromEntries(fields), id: item.id });
  }
  return [...known.values()];
}

/**
 * Returns the list before an edit, updated with what the edit has taken over from somebody else's list. Returns the same list
 * if that is nothing.
 */
export function withTakenOver(before: PlainValue, after: PlainValue, theirs: PlainValue): PlainValue {
  if (!Array.isArray(before) || !Array.isArray(after)) return isSameValue(after, theirs) ? after : before;
  const [old, next, other] = [byId(before), byId(after), byId(theirs)];
  const known = new Map(old);
  // New entries are never skipped, because the project may still lack them.
  for (const [id, was] of old) {
    const [is, there] = [next.get(id), other.get(id)];
    if (!is && !there) known.delete(id);
    if (!is || !there) continue;
    const isTaken = ([field, value]: [string, PlainValue]) =>
      !isSameValue(value, was[field]) && isSameValue(value, there[field]);
    const fields = Object.entries(is).filter(isTaken);
    if (fields.length) known.set(id, { ...was, ...Object.fromEntries(fields), id: is.id });
  }
  const isChanged = known.size !== old.size || [...known].some(([id, item]) => item !== old.get(id));
  return isChanged ? [...known.values()] : before;
}

/** Returns the entries of the first list that the second one contains, too. */
export function commonItems(list: PlainValue, other: PlainValue): PlainValue {
  const ids = new Set(itemsOf(other).map(({ id }) => String(id)));
  return itemsOf(list).filter(({ id }) => ids.has(String(id)));
}

function byId(list: PlainValue): Map<string, Item> {
  return new Map(itemsOf(list).map((item) => [String(item.id), item]));
}

function itemsOf(list: PlainValue): Item[] {
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is Item {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
