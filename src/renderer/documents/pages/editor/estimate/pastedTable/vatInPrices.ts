/** Finds out whether copied prices include VAT. Those of an estimate don't: it adds the VAT itself. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { exactNumber, isRounded } from './copiedNumbers.ts';
import type { CopiedRow } from './copiedRows.ts';
import { excludesVat, includesVat, mentionsVat } from './vatRemarks.ts';

export interface VatInPrices {
  /** Null if the copied totals don't prove it. A remark can be about something else, so only the user can know. */
  isIncluded: boolean | null;
  /** The copied texts about VAT. */
  remarks: string[];
}

/** Returns null if the table doesn't mention VAT. */
export function findVatInPrices(rows: readonly CopiedRow[]): VatInPrices | null {
  const remarks = [...new Set(rows.flatMap(({ cells }) => cells.filter(mentionsVat)))];
  const items = rows.filter(({ kind, item }) => kind === 'item' && estimateLineAmount(item) !== null);
  const sum = items.reduce((before, { item }) => before + (estimateLineAmount(item) ?? 0), 0);
  if (sum <= 0 || remarks.length === 0) return null;
  const sums = rows.filter(({ kind }) => kind === 'sum');
  const hasSum = (amount: number, isWanted: (name: string) => boolean) =>
    sums.some(
      ({ cells, item }) =>
        isWanted(cells.join('\n')) &&
        [...cells.map(exactNumber), estimateLineAmount(item)].some((number) => isRounded(number ?? 0, [amount])),
    );
  const isWithout =
    hasSum(sum / 10, mentionsVat) || hasSum(sum * 1.1, (text) => !excludesVat(text)) || hasSum(sum, excludesVat);
  const isWith = hasSum(sum / 11, mentionsVat) || hasSum(sum, includesVat);
  return { isIncluded: isWithout ? false : isWith || null, remarks };
}
