/**
 * Finds the totals of sections in a copied table. Suppliers write them beside the name of the section or below its items, with any
 * name. The dialog lists them, because an item can have the same amount by chance.
 */
import { canBeSumName, isDiscountName } from '../../../../../../shared/office/itemNames.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';

interface Row {
  item: EstimateItem;
  isItem: boolean;
  /** Whether a quantity or a unit price was copied. Totals only have an amount. */
  hasNumbers: boolean;
}

/** Returns the rows that are totals, and whether each is the name of the section below it. */
export function findTotals(rows: readonly Row[], rounding: number): ReadonlyMap<number, boolean> {
  const totals = new Map<number, boolean>();
  const amounts = rows.map(({ item }) => signedAmount(item));
  const isTotal = (row: number, neighbors: readonly number[], isHeading: boolean): boolean => {
    const [total, amount = 0] = [rows[row], amounts[row]];
    if (!total?.isItem || total.hasNumbers || amount === 0) return false;
    const isNamed = canBeSumName(total.item.d);
    const parts: number[] = [];
    const isSum = () => {
      const sum = parts.reduce((all, part) => all + (amounts[part] ?? 0), 0);
      // One of two neighbors with the same amount is rarely their total.
      const isClear = parts.length > 1 || ((isHeading || isNamed) && parts.some((part) => rows[part]?.hasNumbers));
      return isClear && [sum, isNamed ? sum * 1.1 : sum].some((other) => Math.abs(other - amount) <= rounding);
    };
    for (const neighbor of neighbors) {
      const other = rows[neighbor];
      const isItem = other?.isItem && !totals.has(neighbor);
      if (isItem && (isNamed || other.hasNumbers)) parts.push(neighbor);
      // Here, the section can end.
      else if (isItem || isSum()) return isSum();
    }
    return isSum();
  };
  const places = [...rows.keys()];
  for (const row of places.toReversed())
    if (isTotal(row, places.slice(row + 1), true)) totals.set(row, !canBeSumName(rows[row]?.item.d ?? ''));
  for (const row of places)
    if (!totals.has(row) && isTotal(row, places.slice(0, row).reverse(), false)) totals.set(row, false);
  return totals;
}

/** Totals contain a discount as a negative amount, even if it was copied without a minus sign. */
export function signedAmount(item: EstimateItem): number {
  const amount = estimateLineAmount(item) ?? 0;
  return isDiscountName(item.d) ? -Math.abs(amount) : amount;
}
