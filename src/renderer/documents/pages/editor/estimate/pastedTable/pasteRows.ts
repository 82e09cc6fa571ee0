/** Writes the rows of a copied table into an estimate. */
import { estimateLineAmount, isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import type { PastedTable } from './readPastedTable.ts';

export interface PasteResult {
  data: EstimateDocument;
  /** The names of the earlier rows that were overwritten. */
  replaced: string[];
  /** The number of rows that didn't fit into the estimate. */
  skippedRows: number;
}

/** Returns null if the user must see the rows first. */
export function pasteAtOnce(data: EstimateDocument, start: number, table: PastedTable): EstimateDocument | null {
  const items = table.rows.filter(({ kind }) => kind === 'item').map(({ item }) => item);
  const result = pasteRows(data, start, items, table.fields);
  const isComplete = result.replaced.length === 0 && result.skippedRows + table.skippedLines === 0;
  return table.isCertain && isComplete ? result.data : null;
}

/**
 * Writes the fields of the items, beginning at the row `start`, and adds rows if necessary. Null keeps the row of the estimate. If the
 * user pastes into an empty row, for example to add a section, the filled rows below it are kept.
 */
export function pasteRows(
  data: EstimateDocument,
  start: number,
  items: readonly (EstimateItem | null)[],
  fields: readonly EstimateItemField[],
): PasteResult {
  const keepsRows = fields.includes('d') && isEstimateEmptyRow(data.items[start]);
  const rows = [...data.items];
  const replaced: string[] = [];
  for (const [index, item] of items.entries()) {
    const row = start + index;
    const existing = rows[row];
    const earlier = keepsRows && !isEstimateEmptyRow(existing) ? undefined : existing;
    if (!earlier && rows.length >= ESTIMATE_ITEM_MAX)
      return { data: { ...data, items: rows }, replaced, skippedRows: items.length - index };
    const next = { ...(earlier ?? createEmptyEstimateItem()) };
    if (item) for (const name of fields) next[name] = item[name];
    rows.splice(row, earlier ? 1 : 0, next);
    const filled = ESTIMATE_ITEM_FIELDS.filter((name) => earlier?.[name].trim());
    const [first] = filled;
    if (earlier && first && filled.some((name) => earlier[name] !== next[name])) replaced.push(earlier[first]);
  }
  return { data: { ...data, items: rows }, replaced, skippedRows: 0 };
}

/** Removes the VAT from one price. The difference of all rounded prices is a row of its own, see `vatRounding`. */
export function withoutVat(item: EstimateItem): EstimateItem {
  return item.p ? { ...item, p: String(Math.round(Number(item.p) / WITH_VAT)) } : item;
}

/** Returns the few won that `reduced` prices have lost or gained compared with the sum of `items` without VAT. */
export function vatRounding(items: readonly EstimateItem[], reduced: readonly EstimateItem[]): number {
  return Math.round(sumOf(items) / WITH_VAT) - sumOf(reduced);
}

export function sumOf(items: readonly EstimateItem[]): number {
  return items.reduce((sum, item) => sum + (estimateLineAmount(item) ?? 0), 0);
}

const WITH_VAT = 1.1;
