/**
 * Compares a copied table with the rows that it became. A table is pasted at once only if nothing in it remains unexplained, so
 * this must not know how the rows were guessed.
 */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { type Heading, headingOf } from './copiedColumns.ts';
import { exactNumber, hasRowNumbers, isRounded, isSimilarToSum, isSumOfNext } from './copiedNumbers.ts';
import type { CopiedRow } from './copiedRows.ts';
import { canBeDiscountName, isSumName, isTaxName } from './sumNames.ts';
import { isTotalWithVat } from './vatInPrices.ts';

export interface Explanation {
  /** The copied cells of each row that are neither in the estimate nor calculated by it. */
  unexplained: string[][];
  /** The last copied total, or null. */
  total: number | null;
  /** Whether this total is known to include VAT. */
  hasTotalVat: boolean;
  /** The difference from the sum of the items, with or without VAT, or infinite if it is more than rounding. */
  difference: number;
  isClear: boolean;
}

interface Table {
  rows: readonly CopiedRow[];
  /** The amounts of the items, and 0 for other rows. */
  amounts: readonly number[];
  sum: number;
  isConfirmed: boolean;
  /** The known heading of each column. */
  headings: readonly (Heading | null)[];
  /** The last column with the amounts of at least half of the items, or -1. */
  amountColumn: number;
}

interface Cell {
  text: string;
  /** Null for texts. */
  number: number | null;
  heading: Heading | null;
}

const VAT = 0.1;
const WITH_VAT = 1.1;
const LEAST_PRICE = 3_000;
/** For example "Discount 10%" or "Painting 1,500,000 won extra". */
const VALUE_IN_TEXT =
  /\d\s*[%％]|\d[\d,.]*\s*[천백만억]*\s*(?:원|won)|\d\s*[만억]|\d{1,3},\d{3}|\d{5}|[천만]\s*원|[$€¥£]|usd|달러/i;
const PERCENTAGE = /^[\d.]+\s*[%％]$/;
/** The price of "Chair 4 ea" or "의자 개당" can be that of one piece. */
const COUNT_IN_TEXT = /\d|당$|\b(?:per|each)\b/i;
/** For example "1. ", "2-1) " or "2층 ". */
const LEADING_NUMBER = /^\(?\d{1,2}(?:-\d{1,2})?(?:[.)]|층|F\b)\s*/i;

export function explainRows(rows: readonly CopiedRow[]): Explanation {
  const amounts = rows.map(({ kind, item }) => (kind === 'item' && estimateLineAmount(item)) || 0);
  const sum = sumOfNumbers(amounts);
  const sums = rows.filter(({ kind }) => kind === 'sum');
  const last = sums.findLast(({ item }) => isSumName(item.d));
  const total = estimateLineAmount(last?.item);
  const hasTotalVat = last !== undefined && isTotalWithVat(rows, last);
  const expected = hasTotalVat ? [sum, Math.round(sum * WITH_VAT)] : [sum];
  const isConfirmed = total !== null && sum > 0 && isRounded(total, expected);
  const differenceFrom = (itemSum: number) => {
    const totals = [itemSum, Math.round(itemSum * WITH_VAT)];
    const possible = totals.filter((amount) => amount > 0 && isRounded(total ?? 0, [amount]));
    return Math.min(...possible.map((amount) => Math.abs(amount - (total ?? 0))));
  };
  const difference = differenceFrom(sum);
  // The total can be rounded by a row of its own, such as "잔돈 | 4,500", which isn't an item.
  const isRoundedByRow = rows.some(({ item }, index) => {
    const amount = ['', '1'].includes(item.q) ? (amounts[index] ?? 0) : 0;
    return [sum - amount, sum - 2 * amount].some((other) => differenceFrom(other) < difference);
  });
  const titles = rows.filter(({ kind }) => kind === 'heading').map(({ cells }) => cells);
  const headings = (rows[0]?.cells ?? []).map(
    (_, column) => titles.map((line) => headingOf(line[column])).findLast(Boolean) ?? null,
  );
  const priced = rows.filter((_, index) => amounts[index]);
  const amountColumn = headings.findLastIndex((_, column) => {
    const filled = priced.filter(({ cells, item }) => exactNumber(cells[column] ?? '') === estimateLineAmount(item));
    return filled.length > 0 && filled.length >= priced.length / 2;
  });
  const table: Table = { rows, amounts, sum, isConfirmed, headings, amountColumn };
  const firstColumn = hasRowNumbers(rows.map(({ cells }) => cells)) ? 1 : 0;
  const unexplained = rows.map(({ cells, kind }, index) => {
    const isExplained = { heading: explainHeading, item: explainItem, sum: explainSum }[kind](table, index);
    return cells.filter((copied, column) => {
      const text = copied.replace(/\s+/g, ' ').trim();
      const heading = headings[column] ?? null;
      const number = heading === 'name' ? null : exactNumber(text);
      const isRowNumber = heading === 'number' || (column < firstColumn && number !== null);
      const isEmpty = /^[-–—]?$/.test(text) || (kind !== 'heading' && isRowNumber);
      return !isEmpty && !isExplained({ text, number, heading }, column);
    });
  });
  const isComplete = unexplained.flat().length === 0 && (sums.length === 0 || isConfirmed);
  const isClear = isComplete && !isRoundedByRow && !rows.some((_, index) => isAmbiguous(table, index));
  return { unexplained, total, hasTotalVat, difference, isClear };
}

function explainHeading({ rows }: Table) {
  const isUsed = (column: number) => rows.some(({ kind, cells }) => kind !== 'heading' && cells[column]?.trim());
  return ({ text }: Cell, column: number): boolean => headingOf(text) !== null || !isUsed(column);
}

/** Each field explains one cell only: of two prices, one isn't in the estimate. */
function explainItem({ rows, amounts, isConfirmed, headings }: Table, index: number) {
  const { d = '', q = '', u = '', p = '' } = rows[index]?.item ?? {};
  const amount = estimateLineAmount(rows[index]?.item);
  const numbers = new Map<Heading, number>();
  if (q) numbers.set('quantity', Number(q));
  if (p) numbers.set('price', Number(p));
  if (amount !== null) numbers.set('amount', amount);
  if (amount !== null && headings.includes('tax')) numbers.set('tax', amount * VAT);
  let [name, unit] = [d, u];

  const explainNumber = (number: number, heading: Heading | null): boolean => {
    // Many discounts are written without a minus sign, see `isAmbiguous`.
    const isSame = (value: number, most: number) => Math.abs(Math.abs(value) - Math.abs(number)) <= most;
    const field = [...numbers.keys()].find((key) => {
      const isWanted = heading ? heading === key : key !== 'tax';
      return isWanted && isSame(numbers.get(key) ?? 0, key === 'amount' || key === 'tax' ? 1 : 0);
    });
    if (field) return numbers.delete(field);
    // Behind the tax, there can be the amount with it.
    if (heading === 'amount' && headings.includes('tax') && isSame((amount ?? 0) * WITH_VAT, 1)) return true;
    // The title of a section can have its sum. Two lump sums can be equal by chance.
    const least = rows[index + 1]?.item.q ? 1 : 2;
    return amount === null && isConfirmed && isSumOfNext(number, amountsBelow(rows, amounts, index), least);
  };
  return ({ text, number, heading }: Cell): boolean => {
    if (number !== null) return explainNumber(number, heading);
    if (unit && text === unit) unit = '';
    else if (u && text.replace(/[\s,]/g, '') === (q + u).replace(/\s/g, '')) numbers.delete('quantity');
    else if (!PERCENTAGE.test(text) && `${name} `.startsWith(`${text} `)) name = name.slice(text.length).trim();
    else return false;
    return true;
  };
}

function explainSum({ amounts, sum }: Table, index: number) {
  const above = amounts.slice(0, index).filter(Boolean).reverse();
  return ({ text, number, heading }: Cell): boolean => {
    if (number === null) return isSumName(text) || isTaxName(text);
    return isRounded(number, [sum, sum * VAT, sum * WITH_VAT]) || (heading !== 'tax' && isSumOfNext(number, above));
  };
}

/** Finds items whose cells are all in the estimate, but can mean something else. */
function isAmbiguous({ rows, amounts, sum, isConfirmed, amountColumn }: Table, index: number): boolean {
  const { kind, item, cells = [] } = rows[index] ?? {};
  const amount = amounts[index] ?? 0;
  if (kind !== 'item' || !item) return false;
  if (!amount) return item.p === '' && hasValue(item.d);
  const isLumpSum = ['', '1'].includes(item.q);
  const isLast = !amounts.slice(index + 1).some(Boolean);
  const above = amounts.slice(0, index).filter(Boolean);
  // Taxes can have any name, and further items can be below them.
  const hasTax = rows.some((row) => row.kind === 'sum' && isTaxName(row.item.d));
  const canBeTax = isLumpSum && !hasTax && (isLast || above.length > 1);
  if (canBeTax && Math.abs(amount - sumOfNumbers(above) * VAT) <= 1) return true;
  if (isConfirmed) return false;
  const isNegative = cells.some((text) => (exactNumber(text) ?? 0) < 0);
  // The price of an option, or of what the client pays elsewhere, isn't part of the total.
  if (amountColumn >= 0 && !cells[amountColumn]?.trim()) return true;
  if (isNegative !== amount < 0 || (isLumpSum && amount > 0 && canBeDiscountName(item.d))) return true;
  // A summary can be above the details, or the payments below the items.
  const isSecondHalf = index > 1 && Math.abs(sum - 2 * sumOfNumbers(above)) <= 1;
  if (isSecondHalf) return true;
  if (!isLumpSum) {
    // "Table | 2 | 300,000" can be the price of both, but with a unit, the cells are in the order of an estimate.
    const isInOrder = item.u !== '' && Boolean(cells[3]) && !cells[4];
    return !cells.some((text) => exactNumber(text) === amount) && !rows.some(hasUnitPrice) && !isInOrder;
  }
  // A small number can be a size or a count, as in "Ceiling height | 2,400".
  const hasCount = item.q === '' && COUNT_IN_TEXT.test(item.d.replace(LEADING_NUMBER, ''));
  if (hasCount || Math.abs(amount) < LEAST_PRICE) return true;
  const prices = rows.slice(0, index).flatMap((row) => Number(row.item.p) || []);
  const neighbors = [above.toReversed(), prices.reverse(), amounts.slice(index + 1).filter(Boolean)];
  return neighbors.some((next) => isSumOfNext(amount, next)) || (isLast && isSimilarToSum(amount, sum - amount));
}

const hasUnitPrice = ({ kind, cells }: CopiedRow) =>
  kind === 'heading' && cells.some((text) => /단가|unit ?price|rate/i.test(text));

/** Returns whether a text contains a price or a percentage that isn't in a column of its own. */
export const hasValue = (text: string): boolean => VALUE_IN_TEXT.test(text);

/** Returns the amounts of the next items, up to a sum. */
function amountsBelow(rows: readonly CopiedRow[], amounts: readonly number[], index: number): number[] {
  const end = rows.findIndex(({ kind }, row) => row > index && kind === 'sum');
  return amounts.slice(index + 1, end < 0 ? undefined : end).filter(Boolean);
}

const sumOfNumbers = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0);
