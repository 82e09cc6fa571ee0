/**
 * Merges changes of two people to the same planning. Its lists are stored as single values, so without merging one
 * person's changes would be lost.
 */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { mergeRecordLists } from './mergeRecordLists.ts';

type Item = PlainRecord & { id: string | number };

/** The fields of the planning whose entries are merged individually. */
export const PLANNING_LISTS = ['ganttTasks', 'ganttLinks', 'calendarEvents'] as const;

export function mergePlanningLists(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  // Entries that can't be merged are only in these lists.
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  return mergeRecordLists(itemsOf(base), itemsOf(mine), itemsOf(theirs), ({ id }) => String(id));
}

function itemsOf(list: PlainValue): Item[] {
  return Array.isArray(list) ? list.filter(isItem) : [];
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is Item {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
