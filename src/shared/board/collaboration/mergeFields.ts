/** Merges changes of two people to the same field, such as a text or a table, which is stored as a single value. */
import { mergeLayerStacks } from '../../layers/mergeLayerStacks.ts';
import { memberOf } from '../../records/memberOf.ts';
import { isPlainRecord } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { mergeTables } from '../table/mergeTables.ts';
import { normalizeTable } from '../table/tableModel.ts';
import { mergeTexts } from '../text/mergeTexts.ts';
import { mergeRecords } from './mergeRecordLists.ts';

type Merge = (base: PlainValue, mine: PlainValue, theirs: PlainValue, earlier: PlainValue) => PlainValue;

/** The fields of the node data that can be merged. */
export const MERGED_DATA_KEYS = ['textHtml', 'textStyle', 'table', 'layerStack'] as const;
/** Those that contain words. */
export const TEXT_FIELDS = ['textHtml', 'table'] as const;
/** The fields of the board with an entry for each image or drawing. */
export const MERGED_MAPS = ['objectAnalysis', 'drawStrokesMap'] as const;

const MERGES: Readonly<Record<string, Merge>> = {
  textHtml: (base, mine, theirs, earlier) => mergeTexts(textOf(base), textOf(mine), textOf(theirs), textOf(earlier)),
  textStyle: mergeMaps,
  table: (base, mine, theirs) => mergeTables(normalizeTable(base), normalizeTable(mine), normalizeTable(theirs)),
  layerStack: mergeLayerStacks,
  ...Object.fromEntries(MERGED_MAPS.map((key) => [key, mergeMaps])),
};

/** Returns true for fields of the node data or the board that can be merged. */
export function canMergeField(key: string): boolean {
  return Object.hasOwn(MERGES, key);
}

/** An image has no `layerStack` before its first layer, and a text without changes has no `textStyle`. */
export function canBeMissing(key: string): boolean {
  return key === 'layerStack' || key === 'textStyle';
}

/** Other fields can't be merged if they were missing. */
export function mergeBaseOf(key: string, value: PlainValue | undefined): PlainValue | undefined {
  return canBeMissing(key) ? (value ?? null) : value;
}

export function mergeField(
  key: string,
  base: PlainValue,
  mine: PlainValue,
  theirs: PlainValue,
  earlier: PlainValue = base,
): PlainValue {
  try {
    return memberOf(MERGES, key)?.(base, mine, theirs, earlier) ?? theirs;
  } catch {
    // The table may have been created by a newer version. Keep it, because normalizing it could delete data.
    return theirs;
  }
}

function mergeMaps(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  const merged = mergeRecords(recordOf(base), recordOf(mine), recordOf(theirs));
  return theirs === null && Object.keys(merged).length === 0 ? null : merged;
}

function recordOf(value: PlainValue): PlainRecord {
  return isPlainRecord(value) ? (value as PlainRecord) : {};
}

function textOf(value: PlainValue): string {
  return typeof value === 'string' ? value : '';
}
