/** Merges two changes to the same list of the schedule, for example an undo and the edits that others have made since. */
import { addDaysToKey } from '../../pages/planning/planningDates.ts';
import { isDateKey } from '../../records/dateKeys.ts';
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { TIME_FIELDS } from '../content/planningFields.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { changedFields, mergeRecordLists, mergeRecords } from './mergeRecordLists.ts';

export type PlanningItem = PlainRecord & { id: string | number };

/** The fields that an edit of a task's start or duration replaces. A milestone always has one day. */
export const START_FIELDS: readonly string[] = ['start', 'end', 'ownStart'];
const DURATION_FIELDS: readonly string[] = ['duration', 'end', 'type'];

/** If both changed the same field, `theirs` wins. */
export function mergePlanningLists(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  // Entries that can't be merged are only in these lists.
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  return mergeRecordLists(itemsOf(base), itemsOf(mine), itemsOf(theirs), ({ id }) => String(id), mergeItems);
}

function mergeItems(base: PlanningItem, mine: PlanningItem, theirs: PlanningItem): PlanningItem {
  const merged = mergeRecords(base, mine, theirs, changedItemFields);
  const isMixed = [mine, theirs].every(({ start, duration }) => start !== merged.start || duration !== merged.duration);
  return isMixed ? withCalculatedEnd(merged) : merged;
}

/** Also returns the fields that must come from the same edit as the changed ones. */
export function changedItemFields(before: PlanningItem, after: PlanningItem): string[] {
  const changed = changedFields(before, after).map(String);
  const times = changed.filter((field) => TIME_FIELDS.includes(field));
  if (!times.length) return changed;
  if (hasDays(after)) {
    // One person can move a task while another changes its duration, because its end is calculated after the merge.
    if (times.every((field) => START_FIELDS.includes(field))) return changed;
    if (times.every((field) => DURATION_FIELDS.includes(field))) return [...new Set([...changed, ...DURATION_FIELDS])];
  }
  return [...new Set([...changed, ...TIME_FIELDS])];
}

/** If the start and the duration of a task are from different edits, neither of the two ends fits. */
export function withCalculatedEnd(item: PlanningItem): PlanningItem {
  return hasDays(item) ? { ...item, end: addDaysToKey(item.start, Math.max(1, Math.ceil(item.duration))) } : item;
}

/** Returns true for tasks, whose end follows from the other two fields. Events and some imported tasks have times. */
function hasDays(item: PlanningItem): item is PlanningItem & { start: string; duration: number } {
  return isDateKey(item.start) && typeof item.duration === 'number';
}

export function itemsOf(list: PlainValue): PlanningItem[] {
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is PlanningItem {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
