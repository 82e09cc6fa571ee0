/**
 * Finds the totals of sections in a copied table. Suppliers write them beside the name of the section or below its items, with any
 * name. The dialog lists them, because an item can have the same amount by chance.
 */
import {
  canBeSumName,
  canBeTaxName,
  isDiscountName,
  isPriceName,
  isSumName,
} from '../../../../../../shared/office/itemNames.ts';
import { includesVat, withoutVatRemarks } from '../../../../../../shared/office/vatRemarks.ts';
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
  const isTotal =
    isSumName(name) ||
    (canBeSumName(name) && /(?:(?<![단설기시])계|액|(?<!추)가|total)[^\p{L}]*$/iu.test(withoutVatRemarks(name)));
  return isPriceName(name) || (isTotal && !isDiscountName(name) && (!canBeTaxName(name) || includesVat(name)));
}

/** For example "목공사 계", "Kitchen total" and "최종 견적가", but not "최종 청소", "최종 설계" and "1단계". */
const isClearTotalName = (name: string): boolean =>
  canBeTotalName(name) &&
  /(?:[합소총]\s*계|\s계|총액|total)[^\p{L}]*$|^(?:총|최종).*(?:(?<!추)가|액|(?<![단설기시])계)$/iu.test(
    withoutVatRemarks(name).trim(),
  );

/** Returns the rows that are totals, and whether each is the name of the section below it. */
export function findTotals(rows: readonly Row[], rounding: number): ReadonlyMap<number, boolean> {
  const clear = findClearTotals(rows, rounding);
  const { totals: all, fitsOther, parts } = findTotalsOfLumpSums(rows, rounding, clear);
  // A sofa can cost as much as a chair and a lamp. Without another sign of a total, the dialog only asks.
  const found = [...all.keys()].filter((row) => !clear.has(row));
  if (parts === 2 && found.every((row) => !canBeTotalName(rows[row]?.item.d ?? ''))) return clear;
  const sumWithout = (totals: ReadonlyMap<number, boolean>) =>
    rows.reduce((sum, { item, isItem }, row) => sum + (isItem && !totals.has(row) ? signedAmount(item) : 0), 0);
  // One of many items often costs as much as two others. But totals are a large part of the sum.
  return fitsOther || sumWithout(all) * 3 <= sumWithout(clear) * 2 ? all : clear;
}

/** In a quote in millions, nearly every small number would be a total if it could differ by a million. */
const isNear = (sum: number, total: number, rounding: number): boolean =>
  Math.abs(sum - total) <= (total >= 20 * rounding ? rounding : 1);

/** Finds totals that have a usual name, or are beside items with quantities. */
function findClearTotals(rows: readonly Row[], rounding: number): ReadonlyMap<number, boolean> {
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
      return isClear && [sum, isNamed ? sum * 1.1 : sum].some((other) => isNear(other, amount, rounding));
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
    return (
      total?.isItem && !total.hasNumbers && isClearTotalName(total.item.d) && above && !isClearTotalName(above.item.d)
    );
  };
  const places = [...rows.keys()];
  for (const row of places.toReversed())
    if (isTotal(row, places.slice(row + 1), true)) totals.set(row, !canBeSumName(rows[row]?.item.d ?? ''));
  for (const row of places)
    if (!totals.has(row) && (isTotal(row, places.slice(0, row).reverse(), false) || isBelowItem(row)))
      totals.set(row, false);
  return totals;
}

/** Finds totals whose parts have no quantities, only by their amounts: suppliers give them any name. */
function findTotalsOfLumpSums(
  rows: readonly Row[],
  rounding: number,
  clear: ReadonlyMap<number, boolean>,
): { totals: ReadonlyMap<number, boolean>; fitsOther: boolean; parts: number } {
  const totals = new Map(clear);
  /** Whether named totals fit to what is found. This is rarely chance. */
  let fitsOther = false;
  /** The rows that a total below them contains. They aren't totals themselves, even if their amounts fit by chance. */
  const parts = new Set<number>();
  const amounts = rows.map(({ item }) => signedAmount(item));
  const isItem = (row: number) => rows[row]?.isItem === true && !totals.has(row);
  /** Returns the rows that the total contains, at least `least`. `endsAnywhere` tells whether more items of other sections can follow them. */
  const partsOf = (row: number, neighbors: readonly number[], endsAnywhere: boolean, least: number): number[] => {
    const total = amounts[row] ?? 0;
    const found: number[] = [];
    let sum = 0;
    const isSum = () => found.length >= least && [sum, sum * 1.1].some((other) => isNear(other, total, rounding));
    for (const neighbor of neighbors) {
      if ((endsAnywhere || !isItem(neighbor)) && isSum()) return found;
      // This is the total of more than the section.
      if (endsAnywhere && !isItem(neighbor) && (amounts[neighbor] ?? 0) >= total) return [];
      if (!isItem(neighbor)) continue;
      found.push(neighbor);
      sum += amounts[neighbor] ?? 0;
    }
    return isSum() ? found : [];
  };
  const places = [...rows.keys()].filter((row) => (amounts[row] ?? 0) > 0);
  const canBeTotal = (row: number) => isItem(row) && !rows[row]?.hasNumbers && !parts.has(row);
  const findBelow = (order: readonly number[], least = 2, endsAnywhere = false) => {
    for (const row of order) {
      if (isItem(row) && !canBeTotal(row)) continue;
      const found = partsOf(row, [...rows.keys()].slice(0, row).reverse(), endsAnywhere, least);
      if (found.length === 0) continue;
      for (const part of found) parts.add(part);
      if (isItem(row)) totals.set(row, false);
      else if (clear.has(row) || !rows[row]?.isItem) fitsOther = true;
    }
  };
  const findHeadings = (order: readonly number[], least = 2) => {
    for (const row of order) {
      const found = canBeTotal(row) ? partsOf(row, [...rows.keys()].slice(row + 1), true, least) : [];
      for (const part of found) parts.add(part);
      if (found.length > 0) totals.set(row, !canBeSumName(rows[row]?.item.d ?? ''));
    }
  };
  // The total of everything above it is clearer than those of a few rows. But with sections, it only fits after theirs are known.
  findBelow(places.toReversed());
  findBelow(places);
  const known = totals.size;
  findHeadings(places);
  // A section can contain others.
  findHeadings(places.toReversed());
  // Two neighbors often have the same amount. But if other sections have totals, one of them is the total of a section with one item.
  if (totals.size > known) findHeadings(places, 1);
  findBelow(places);
  // Above a named total, the one of a section with a single item can still be unknown.
  const named = places.filter((row) => !isItem(row));
  findBelow(named, 2, true);
  if (parts.size > 0) {
    findBelow(places, 1);
    findBelow(places);
  }
  return { totals, fitsOther, parts: parts.size };
}

/** Totals contain a discount as a negative amount, even if it was copied without a minus sign. */
function signedAmount(item: EstimateItem): number {
  const amount = estimateLineAmount(item) ?? 0;
  return isDiscountName(item.d) ? -Math.abs(amount) : amount;
}

/** Returns the first item that has the sum of the items directly above it, so that these are counted twice. */
export const findSumOfRowsAbove = (items: readonly EstimateItem[]): EstimateItem | undefined =>
  items.find((item, row) => isSumOf(item, items.slice(0, row).reverse().map(signedAmount)));

interface PastedRow extends Pick<Row, 'item' | 'hasNumbers'> {
  isPasted: boolean;
}

/**
 * Returns which pasted rows can be the totals of others, so that these are counted twice. Totals can also have a quantity, such as "1 lot",
 * or belong to a single item.
 */
export function findSums(rows: readonly PastedRow[]): number[] {
  const amounts = rows.map(({ item }) => signedAmount(item));
  const sumOf = (places: readonly number[]) => places.reduce((all, row) => all + (amounts[row] ?? 0), 0);
  const pasted = rows.flatMap(({ isPasted }, row) => (isPasted ? row : []));
  const sum = sumOf(pasted);
  const repeated = pasted.filter(
    (row, index) => !rows[row]?.item.q && amounts[row] === amounts[pasted[index - 1] ?? -1],
  );
  // Two of many items often cost the same.
  const canBeTotals = sumOf(repeated) >= sum / 5;
  const sums = pasted.filter((row, index) => {
    const item = rows[row]?.item;
    const amount = amounts[row] ?? 0;
    if (!item || amount <= 0) return false;
    // Below a name, a total that was left out ends the section.
    const end = rows.findIndex((other, place) => place > row && !other.isPasted && amounts[place] !== 0);
    const below = pasted.slice(index + 1).filter((other) => end < 0 || other < end);
    const above = pasted.slice(0, index).reverse();
    const amountsAt = (places: readonly number[]) => places.map((place) => amounts[place] ?? 0);
    const isRepeated = canBeTotals && repeated.includes(row);
    const isSumOfAll = pasted.length > 2 && [1, 1.1].some((rate) => Math.abs((sum - amount) * rate - amount) <= 1);
    return (
      isRepeated ||
      isSumOfAll ||
      canBeFinalPrice(rows, amounts, row) ||
      isSumOf(item, amountsAt(above)) ||
      isSumOf(item, amountsAt(below))
    );
  });
  // Small items often cost as much as others by chance.
  return sumOf(sums) >= sum / 10 ? sums : [];
}

/** Returns whether the item has the sum of the first amounts beside it. */
function isSumOf(item: EstimateItem, neighbors: readonly number[]): boolean {
  const amount = signedAmount(item);
  let sum = 0;
  return neighbors.some((other, distance) => {
    sum += other;
    // Two items in a row often cost the same.
    return amount !== 0 && amount === sum && (distance > 0 || canBeSumName(item.d));
  });
}

/**
 * Returns whether the row can be the price of everything above it after a discount that the quote doesn't list. It is at the end, only has an
 * amount, and this is about the sum of the others, with or without VAT. Behind a subtotal, the discount can be larger.
 */
function canBeFinalPrice(rows: readonly PastedRow[], amounts: readonly number[], row: number): boolean {
  const below = rows.slice(row).filter(({ isPasted }) => isPasted);
  if (below.length !== 1) return false;
  const amountOf = (other: PastedRow) => amounts[rows.indexOf(other)] ?? 0;
  const above = rows.slice(0, row).filter(({ isPasted }) => isPasted);
  const sum = above.reduce((all, other) => all + amountOf(other), 0);
  const hasQuantities = above.some(({ hasNumbers }) => hasNumbers);
  // Payments can follow, but in a list without quantities, they look like more items.
  const isItem = hasQuantities && below[0]?.hasNumbers;
  const isBehindTotal = rows.slice(0, row).some((other) => !other.isPasted && amountOf(other) === sum);
  const least = isBehindTotal ? 0.5 : hasQuantities || above.length > 3 ? 0.7 : 1.1;
  const part = below[0] && sum > 0 ? amountOf(below[0]) / sum : 0;
  return !isItem && part >= least && part < 1.1;
}
