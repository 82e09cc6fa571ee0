/** Calculates what the dialog shows before the rows of a copied table are pasted. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateDocument, EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { CopiedRow } from './copiedRows.ts';
import { type PasteResult, pasteRows, sumOf, vatRounding, withoutVat } from './pasteRows.ts';
import type { PastedTable } from './readPastedTable.ts';
import { excludesVat } from './vatRemarks.ts';

interface PasteChoices {
  fields: PastedTable['fields'];
  /** The items of all copied rows. */
  copied: readonly EstimateItem[];
  selected: readonly boolean[];
  isVatRemoved: boolean;
  /** The name of the row with the won that prices without VAT lose by rounding. */
  roundingName: string;
}

interface PastePreview extends PasteResult {
  /** All copied rows. The selected ones are as they will be in the estimate. */
  shown: EstimateItem[];
  /** The rows of the estimate that the selected ones become. */
  pasted: EstimateItem[];
  /** The last one of the pasted rows, if the rounded prices need it. */
  rounding: EstimateItem | null;
  /** The sum of the selected rows as they were copied, for example with VAT. */
  copiedSum: number;
}

export function previewPaste(
  data: EstimateDocument,
  start: number,
  { fields, copied, selected, isVatRemoved, roundingName }: PasteChoices,
): PastePreview {
  const isSelected = (_: EstimateItem, row: number) => selected[row];
  const items = copied.map((item, row) => (isVatRemoved && selected[row] ? withoutVat(item) : item));
  const copiedItems = copied.filter(isSelected);
  // Without names, the cells belong to the rows of the estimate, so an excluded one must not move the others up.
  const hasNames = fields.includes('d');
  const rounded = isVatRemoved && hasNames ? vatRounding(copiedItems, items.filter(isSelected)) : 0;
  const rounding = rounded === 0 ? null : { d: roundingName, q: '', u: '', p: String(rounded) };
  const chosen = hasNames
    ? [...items.filter(isSelected), ...(rounding ? [rounding] : [])]
    : items.map((item, row) => (selected[row] ? item : null));
  const result = pasteRows(data, start, chosen, fields);
  const end = chosen.length - result.skippedRows;
  const written = result.data.items.slice(start, start + end);
  // A row can keep values of the estimate, for example the price if only names are pasted.
  const shown = items.map((item, row) => {
    if (!hasNames) return written[row] ?? item;
    return (selected[row] && written[selected.slice(0, row).filter(Boolean).length]) || item;
  });
  const pasted = hasNames ? written : written.filter(isSelected);
  return { ...result, shown, pasted, rounding, copiedSum: sumOf(copiedItems.slice(0, end)) };
}

interface CopiedSum {
  sum: number;
  /** The number of items. The amount of each one can be rounded by 1 won. */
  count: number;
  /** Whether the copied total can also be the sum with VAT. */
  canHaveVat: boolean;
}

/** Returns the amount of the copied total if it isn't the sum of the copied items. */
export function differentTotal(total: CopiedRow | undefined, { sum, count, canHaveVat }: CopiedSum): number | null {
  const amount = estimateLineAmount(total?.item);
  if (!total || amount === null) return null;
  const isSame = (expected: number) => Math.abs(amount - expected) <= count;
  return isSame(sum) || (canHaveVat && !excludesVat(total.cells.join('\n')) && isSame(sum * 1.1)) ? null : amount;
}
