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

/** Returns the entries of the first list that the second one contains, too. */
export function commonItems(list: PlainValue, other: PlainValue): PlainValue {
  const ids = new Set(itemsOf(other).map(({ id }) => String(id)));
  return itemsOf(list).filter(({ id }) => ids.has(String(id)));
}

function itemsOf(list: PlainValue): Item[] {
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is Item {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
