/** Merges changes of two people to the same field, such as a text or a table, which is stored as a single value. */
import type { PlainValue } from '../model.ts';
import { mergeTables } from '../table/mergeTables.ts';
import { normalizeTable } from '../table/tableModel.ts';
import { mergeTexts } from '../text/mergeTexts.ts';
import { mergePlanningLists, PLANNING_LISTS } from './mergePlanning.ts';

type Merge = (base: PlainValue, mine: PlainValue, theirs: PlainValue) => PlainValue;

const MERGES: Readonly<Record<string, Merge>> = {
  textHtml: (base, mine, theirs) => mergeTexts(textOf(base), textOf(mine), textOf(theirs)),
  table: (base, mine, theirs) => mergeTables(normalizeTable(base), normalizeTable(mine), normalizeTable(theirs)),
  ...Object.fromEntries(PLANNING_LISTS.map((key) => [key, mergePlanningLists])),
};

/** Returns true for fields of the node data or the planning that can be merged. */
export function canMergeField(key: string): boolean {
  return Object.hasOwn(MERGES, key);
}

export function mergeField(key: string, base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  try {
    return MERGES[key]?.(base, mine, theirs) ?? theirs;
  } catch {
    // The table may have been created by a newer version. Keep it, because normalizing it could delete data.
    return theirs;
  }
}

function textOf(value: PlainValue): string {
  return typeof value === 'string' ? value : '';
}
