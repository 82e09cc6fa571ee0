/**
 * Finds the totals of sections in a copied table. Suppliers write them beside the name of the section or below its items, with any
 * name. The dialog lists them, because an item can have the same amount by chance.
 */
import { canBeSumName, canBeTaxName, isDiscountName, isSumName } from '../../../../../../shared/office/itemNames.ts';
import { includesVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';

interface Row {
  item: EstimateItem;
  isItem: boolean;
  /** Whether a quantity or a unit price was copied. Totals only have an amount. */
  hasNumbers: boolean;
}

/** Returns whether this can be the name of a total if it isn't an item, for example "결제예정금액", but not "최종 청소" or "부가세". */
export function canBeTotalName(text: string): boolean {
  // For example "합계금액 (공급가액+세액): 일금 삼백만원정".
  const [title = ''] = text.split(/[:：]/);
  const name = title.replace(/\([^()]*\)/g, '').trim() || title;
  const isTotal = isSumName(name) || (canBeSumName(name) && /(?:(?<!단)계|액|가|total)[^\p{L}]*$/iu.test(name));
  return isTotal && !isDiscountName(name) && (!canBeTaxName(name) || includesVat(name));
}

/** For example "목공사 계", "Kitchen total" and "최종 견적가", but not "최종 청소" and "1단계". */
const isTotalName = (name: string): boolean =>
  canBeTotalName(name) && /(?:[합소총]\s*계|\s계|총액|total)[^\p{L}]*$|^(?:총|최종).*(?:가|액|계)$/iu.test(name.trim());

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
  /** A total below items is one even if it doesn't fit. But some quotes only list the totals of rooms. */
  const isBelowItem = (row: number) => {
    const total = rows[row];
    const above = rows.findLast((other, place) => place < row && other.isItem && !totals.has(place));
    return total?.isItem && !total.hasNumbers && isTotalName(total.item.d) && above && !isTotalName(above.item.d);
  };
  const places = [...rows.keys()];
  for (const row of places.toReversed())
    if (isTotal(row, places.slice(row + 1), true)) totals.set(row, !canBeSumName(rows[row]?.item.d ?? ''));
  for (const row of places)
    if (!totals.has(row) && (isTotal(row, places.slice(0, row).reverse(), false) || isBelowItem(row)))
      totals.set(row, false);
  return totals;
}

/** Totals contain a discount as a negative amount, even if it was copied without a minus sign. */
export function signedAmount(item: EstimateItem): number {
  const amount = estimateLineAmount(item) ?? 0;
  return isDiscountName(item.d) ? -Math.abs(amount) : amount;
}

/** Returns the first item that has the sum of the items directly above it, so that these are counted twice. */
export function findSumOfRowsAbove(items: readonly EstimateItem[]): EstimateItem | undefined {
  return items.find((item, row) => {
    const amount = signedAmount(item);
    let sum = 0;
    return items
      .slice(0, row)
      .reverse()
      .some((other, distance) => {
        sum += signedAmount(other);
        // Two items in a row often cost the same.
        return amount !== 0 && amount === sum && (distance > 0 || canBeSumName(item.d));
      });
  });
}
