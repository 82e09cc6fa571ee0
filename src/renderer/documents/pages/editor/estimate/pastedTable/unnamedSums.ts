/** Finds sums in a copied table by their amounts, because totals and taxes can have any name. */
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { canBeTotal, isClearTotal, isDiscountName, isGrandTotal, isTaxName, OVERHEAD, TAX } from './rowNames.ts';

export const VAT = 0.1;
export const WITH_VAT = 1.1;

/** The end of Korean names such as 경비 and 설치비. Such costs can be 10% of the other items, but are never taxes. */
const COST_NAME = /비\s*$/;

const PRICE_NAME = /(?:가격?|금?액|값|price|amount|sum|pay|due)$/i;

interface CopiedRow {
  text: string;
  amount: number;
  hasQuantity: boolean;
}

interface PastedItem {
  item: EstimateItem;
  amount: number;
}

/** A "section" is a title with the sum of the rows below it. */
export type SumKind = 'Total' | 'VAT' | 'section' | 'payment row';

interface Guess {
  /** How many rows a sum must have. */
  least: number;
  hasSections: boolean;
}

/** In a price list, a sum looks like an item, so the last total or a repeated name must confirm the guess. */
const PRICE_LIST_GUESSES: readonly Guess[] = [
  { least: 1, hasSections: false },
  { least: 2, hasSections: false },
  { least: 1, hasSections: true },
  { least: 2, hasSections: true },
];

/** Returns the rows that must not be added to the items. Totals with a common name are left out, because these are known. */
export function findSums(rows: readonly CopiedRow[]): ReadonlyMap<number, SumKind> {
  if (rows.some(({ hasQuantity }) => hasQuantity)) return sumsWith(rows, { least: 1, hasSections: true }).sums;
  const guesses = PRICE_LIST_GUESSES.map((guess) => sumsWith(rows, guess));
  const { sums } = guesses.find(({ isConfirmed }) => isConfirmed) ?? sumsWith(rows, { least: 3, hasSections: false });
  return sums;
}

/**
 * Returns the items that could be sums or taxes, but also have such an amount by chance. If a copied total confirms the sum
 * of all items, only taxes are possible. `leftOut` are the names of the copied totals and taxes.
 */
export function findPossibleSums(
  items: readonly PastedItem[],
  isConfirmed: boolean,
  leftOut: readonly string[],
): EstimateItem[] {
  const hasTax = leftOut.some(isTaxName);
  const hasItems = items.some(({ item }) => !isClearTotal(item.d));
  const isPossible = ({ item: { d: text, q: quantity }, amount }: PastedItem, row: number) => {
    if (isClearTotal(text)) return !isConfirmed && (hasItems || isSimilarToSum(items, row));
    // Lump sums often have the quantity 1, and so have sums.
    if (!['', '1'].includes(quantity) || OVERHEAD.test(text) || isDiscountName(text)) return false;
    const [above, below] = [items.slice(0, row).reverse(), items.slice(row + 1)].map((others) =>
      others.map((other) => other.amount),
    );
    const isSumOf = (amounts: readonly number[] = [], least = 2) =>
      amounts.some((_, index) => index + 1 >= least && isClose(amount, sumOf(amounts.slice(0, index + 1)), index + 1));
    const isTax = !hasTax && row > 0 && !COST_NAME.test(text) && isClose(amount, sumOf(above ?? []) * VAT, row);
    const isSum = isSumOf(above, row === items.length - 1 ? 1 : 2) || isSumOf(below, quantity ? 2 : 1);
    return isTax || (!isConfirmed && (isSum || isSimilarToSum(items, row)));
  };
  return items.filter(isPossible).map(({ item }) => item);
}

/** A total with a discount or without some options differs from the sum, and it can have any name. */
function isSimilarToSum(items: readonly PastedItem[], row: number): boolean {
  const { item, amount = 0 } = items[row] ?? {};
  if (item?.q) return false;
  const others = sumOf(items.map((other) => other.amount)) - amount;
  // Among items with quantities, only small costs such as the delivery are lump sums.
  if (items.some((other) => other.item.q)) return amount > others / 2;
  const part = amount / others;
  const isPrice = isClearTotal(item?.d) || PRICE_NAME.test(item?.d ?? '');
  const isWithVat = Math.abs(part - WITH_VAT) < 0.001;
  const canBeSum = isWithVat || (part > (isPrice ? 0.5 : 0.85) && part < WITH_VAT);
  return row === items.length - 1 && row > (isPrice || isWithVat ? 0 : 1) && canBeSum;
}

function sumsWith(rows: readonly CopiedRow[], { least, hasSections }: Guess) {
  const sums = new Map<number, SumKind>();
  const items: number[] = [];
  let section: number[] = [];
  /** The rows up to here are in the sum of their section title. */
  let sectionEnd = 0;
  const names = new Set<string>();
  let taxes = 0;
  let [hasTax, hasRepeatedName, endsWithTotal] = [false, false, false];
  for (const [row, { text, amount, hasQuantity }] of rows.entries()) {
    if (!amount) continue;
    const isSum = (numbers: readonly number[], factor = 1) =>
      numbers.length >= (names.has(text) ? 1 : least) && isClose(amount, sumOf(numbers) * factor, numbers.length);
    const isTotal = isSum(items) || isSum(items, WITH_VAT) || (taxes !== 0 && isSum([...items, taxes]));
    const isTax = isSum(items, VAT) && !COST_NAME.test(text);
    const isKnown = canBeTotal(text);
    const canBeSum =
      row >= sectionEnd &&
      !hasQuantity &&
      !OVERHEAD.test(text) &&
      !isDiscountName(text) &&
      !isInNextTotal(rows, row, isTax);
    const isUnknownSum = canBeSum && (isTotal || isTax || isSum(section)) && !isInLaterSum(rows, row, items, isTax);
    endsWithTotal = (isKnown || isUnknownSum) && isTotal && (items.length > 1 || hasTax);
    if (isKnown || isUnknownSum) {
      if (!isKnown) sums.set(row, isTax ? 'VAT' : 'Total');
      hasTax ||= isTax;
      if (!isTotal && (isTax || TAX.test(text))) taxes += amount;
      hasRepeatedName ||= names.has(text);
      names.add(text);
      section = [];
      continue;
    }
    const nextRows = hasSections && canBeSum ? countRowsInSum(rows, row) : 0;
    if (nextRows > 0) {
      sums.set(row, 'section');
      section = [];
      sectionEnd = row + 1 + nextRows;
    } else {
      items.push(amount);
      section.push(amount);
    }
  }
  return { sums, isConfirmed: endsWithTotal || hasRepeatedName };
}

/**
 * Returns whether the next total is the sum of its section including the row, so that it is an item. A grand total can also
 * include a tax right above it.
 */
function isInNextTotal(rows: readonly CopiedRow[], row: number, isTax: boolean): boolean {
  const isTotal = ({ text, amount }: CopiedRow) => amount !== 0 && canBeTotal(text);
  const end = rows.findIndex((other, index) => index > row && isTotal(other));
  const total = rows[end];
  if (!total || (isTax && end === row + 1 && isGrandTotal(total.text))) return false;
  const start = rows.slice(0, row).findLastIndex(isTotal) + 1;
  const amounts = rows.slice(start, end).map(({ amount }) => amount);
  return isClose(total.amount, sumOf(amounts), amounts.length);
}

/** Returns whether a later total includes the row, so that it is an item. Taxes are not taxed again. */
function isInLaterSum(rows: readonly CopiedRow[], row: number, items: readonly number[], isTax: boolean): boolean {
  const sum = sumOf(items) + (rows[row]?.amount ?? 0);
  return rows
    .slice(row + 1)
    .filter(({ amount }) => amount !== 0)
    .some(({ text, amount, hasQuantity }) =>
      isTax
        ? !hasQuantity && (isTaxName(text) || isClose(amount, sum * VAT, items.length))
        : canBeTotal(text) && !TAX.test(text) && isClose(amount, sum, items.length),
    );
}

/** Returns how many of the next rows add up to the amount of this one, or 0. */
function countRowsInSum(rows: readonly CopiedRow[], row: number): number {
  const { amount = 0 } = rows[row] ?? {};
  const isPriceList = !rows.some(({ hasQuantity }) => hasQuantity);
  let sum = 0;
  for (const [index, next] of rows.slice(row + 1).entries()) {
    if (!isPriceList && !next.hasQuantity) return 0;
    sum += next.amount;
    const isEnd = isPriceList || !rows[row + index + 2]?.hasQuantity;
    if (isEnd && isClose(amount, sum, index + 1)) return index + 1;
  }
  return 0;
}

function sumOf(amounts: readonly number[]): number {
  return amounts.reduce((sum, amount) => sum + amount, 0);
}

/** Each of the added amounts can be rounded. */
function isClose(amount: number, sum: number, count: number): boolean {
  return Math.abs(amount - sum) <= Math.max(1, count / 2);
}
