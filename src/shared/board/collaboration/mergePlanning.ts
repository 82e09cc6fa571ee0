/** Merges two changes to the same list of the schedule, for example an undo and the edits that others have made since. */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { changedFields, mergeRecordLists, mergeRecords } from './mergeRecordLists.ts';

export type PlanningItem = PlainRecord & { id: string | number };

/** With the start of one edit and the end of another, an event could end before it starts. */
const TIME_FIELDS = ['start', 'end', 'duration', 'type', 'allDay'];

/** If both changed the same field of an entry, `theirs` wins. */
export function mergePlanningLists(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  // Entries that can't be merged are only in these lists.
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  const merge = (before: PlanningItem, own: PlanningItem, other: PlanningItem) =>
    mergeRecords(before, own, other, changedItemFields);
  return mergeRecordLists(itemsOf(base), itemsOf(mine), itemsOf(theirs), ({ id }) => String(id), merge);
}

/** Returns all fields of the time if one of them has changed, because they must come from the same edit. */
export function changedItemFields(before: PlanningItem, after: PlanningItem): string[] {
  const changed = changedFields(before, after).map(String);
  return changed.some((field) => TIME_FIELDS.includes(field)) ? [...new Set([...changed, ...TIME_FIELDS])] : changed;
}

export function itemsOf(list: PlainValue): PlanningItem[] {
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is PlanningItem {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
