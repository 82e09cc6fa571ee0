/** Merges two changes to the same list of the schedule, for example an undo and the edits that others have made since. */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { mergeRecordLists } from './mergeRecordLists.ts';

export type PlanningItem = PlainRecord & { id: string | number };

/** If both changed the same entry, `theirs` wins. */
export function mergePlanningLists(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  // Entries that can't be merged are only in these lists.
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  const merge = (before: PlanningItem, own: PlanningItem, other: PlanningItem) =>
    isSameValue(other, before) ? own : other;
  return mergeRecordLists(itemsOf(base), itemsOf(mine), itemsOf(theirs), ({ id }) => String(id), merge);
}

export function itemsOf(list: PlainValue): PlanningItem[] {
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is PlanningItem {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
