/** The changes that users can choose if a copied table was misunderstood. The estimate can have changed since the paste. */
import { estimateLineAmount, isEstimateTitleRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { cleanOneLine } from '../../../../../../shared/pages/estimateFields.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { ItemTakenForSum } from './pasteReport.ts';
import { WITH_VAT } from './unnamedSums.ts';

export type Correction = (data: EstimateDocument) => {
  data: EstimateDocument;
  /** The first changed row. */
  row: number;
  /** The number of rows that didn't fit into the estimate. */
  skippedRows: number;
};

/** Adds rows that were taken for sums by mistake. */
export function addItemsTakenForSums(data: EstimateDocument, rows: readonly ItemTakenForSum[]): ReturnType<Correction> {
  let items = data.items;
  let skippedRows = 0;
  let inserted = 0;
  for (const { item, row } of rows) {
    const place = row + inserted;
    const title = items[place];
    if (title?.d === item.d && isEstimateTitleRow(title)) items = items.with(place, { ...title, p: item.p });
    else if (items.length < ESTIMATE_ITEM_MAX) {
      items = items.toSpliced(place, 0, item);
      inserted += 1;
    } else skippedRows += 1;
  }
  return { data: { ...data, items }, row: rows[0]?.row ?? 0, skippedRows };
}

/** Removes items that are the sum of others. */
export function removeItems(data: EstimateDocument, removed: readonly EstimateItem[]): ReturnType<Correction> {
  return changeItems(data, removed, () => []);
}

/** Subtracts items that were added, and the other way around. */
export function changeSigns(data: EstimateDocument, changed: readonly EstimateItem[]): ReturnType<Correction> {
  return changeItems(data, changed, (item) => [{ ...item, p: String(-Number(item.p)) }]);
}

/**
 * Removes the VAT from unit prices that include it. These are rounded, so a row with the name `rounding` has the few won that
 * would be missing in the total.
 */
export function removeVat(
  data: EstimateDocument,
  changed: readonly EstimateItem[],
  rounding: string,
): ReturnType<Correction> {
  let [sum, sumWithVat] = [0, 0];
  let last: EstimateItem | undefined;
  const result = changeItems(data, changed, (item) => {
    last = item.p ? { ...item, p: String(Math.round(Number(item.p) / WITH_VAT)) } : item;
    sum += estimateLineAmount(last) ?? 0;
    sumWithVat += estimateLineAmount(item) ?? 0;
    return [last];
  });
  const difference = Math.round(sumWithVat / WITH_VAT) - sum;
  const { items } = result.data;
  if (!last || difference === 0) return result;
  if (items.length >= ESTIMATE_ITEM_MAX) return { ...result, skippedRows: 1 };
  const row = { d: rounding, q: '', u: '', p: String(difference) };
  return { ...result, data: { ...data, items: items.toSpliced(items.lastIndexOf(last) + 1, 0, row) } };
}

function changeItems(
  data: EstimateDocument,
  changed: readonly EstimateItem[],
  change: (item: EstimateItem) => EstimateItem[],
): ReturnType<Correction> {
  const rest = [...changed];
  const first = data.items.findIndex((item) => changed.some((other) => isSame(item, other)));
  const items = data.items.flatMap((item) => {
    const place = rest.findIndex((other) => isSame(item, other));
    if (place < 0) return item;
    rest.splice(place, 1);
    return change(item);
  });
  return { data: { ...data, items }, row: Math.max(0, first), skippedRows: 0 };
}

/** Pasted names are only shortened when the estimate is stored. */
function isSame(item: EstimateItem, pasted: EstimateItem): boolean {
  const name = cleanOneLine(pasted.d, ESTIMATE_DESCRIPTION_MAX);
  return item.d === name && item.q === pasted.q && item.p === pasted.p;
}
