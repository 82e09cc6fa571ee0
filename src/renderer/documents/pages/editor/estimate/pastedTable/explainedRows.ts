/**
 * Compares a copied table with the rows that it became. A table is pasted without a question only if nothing in it remains
 * unexplained, so this must not know how the rows were guessed.
 */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { headingOf } from './copiedColumns.ts';
import { exactNumber, hasRowNumbers, isSimilarToSum, isSumOfNext } from './copiedNumbers.ts';
import type { CopiedRow } from './copiedRows.ts';
import { isSumName, isTaxName } from './sumNames.ts';

export interface Explanation {
  /** The copied cells of each row that are neither in the estimate nor calculated by it. */
  unexplained: string[][];
  /** The last copied total, or null. */
  total: number | null;
  /** Whether this total is the sum of the items, with or without VAT, rounded or not. */
  isConfirmed: boolean;
  /** The difference between both. */
  difference: number;
  isClear: boolean;
}

const VAT = 0.1;
const WITH_VAT = 1.1;
const LEAST_PRICE = 3_000;
/** For example "Discount 10%" or "Painting 1,500,000 won extra". */
const VALUE_IN_TEXT =
  /\d\s*[%％]|\d[\d,.]*\s*[천백만억]*\s*(?:원|won)|\d\s*[만억]|\d{1,3},\d{3}|\d{5}|[천만]\s*원|[$€¥£]|usd|달러/i;
/** Returns whether a text without a price contains one, or a percentage. */
export const hasValue = (text: string): boolean => VALUE_IN_TEXT.test(text);

/** For example "1. ", "2-1) " or "2층 ". */
const LEADING_NUMBER = /^\(?\d{1,2}(?:-\d{1,2})?(?:[.)]|층|F\b)\s*/i;

export function explainRows(rows: readonly CopiedRow[]): Explanation {
  const amounts = rows.map(({ kind, item }) => (kind === 'item' && estimateLineAmount(item)) || 0);
  const sum = amounts.reduce((before, amount) => before + amount, 0);
  const sums = rows.filter(({ kind }) => kind === 'sum').flatMap(({ cells }) => cells.map(exactNumber));
  const lastTotal = rows.findLast(({ kind, item }) => kind === 'sum' && isSumName(item.d));
  const total = estimateLineAmount(lastTotal?.item);
  const expected = [sum, sum * WITH_VAT];
  const isConfirmed = total !== null && sum > 0 && isRounded(total, expected);
  const difference = Math.min(...expected.map((amount) => Math.abs(Math.round(amount) - (total ?? Infinity))));
  const headings = rows.filter(({ kind }) => kind === 'heading').map(({ cells }) => cells);
  const kinds = rows[0]?.cells.map((_, column) => headings.map((line) => headingOf(line[column])).findLast(Boolean));
  const isFilled = (column: number) => rows.some(({ kind, cells }) => kind !== 'heading' && cells[column]?.trim());
  const rowNumbers = hasRowNumbers(rows.map(({ cells }) => cells));
  const unexplained = rows.map((row, index) => {
    const cells = row.cells.map((text, column) => ({
      column,
      text: text.replace(/\s+/g, ' ').trim(),
      number: kinds?.[column] === 'name' ? null : exactNumber(text),
      heading: kinds?.[column],
    }));
    const filled = cells
      .slice(rowNumbers && cells[0]?.number != null ? 1 : 0)
      .filter(({ text }) => !/^[-–—]?$/.test(text));
    const nextSum = rows.findIndex(({ kind }, place) => place > index && kind === 'sum');
    const below = amounts.slice(index + 1, nextSum < 0 ? undefined : nextSum).filter(Boolean);
    // Two lump sums can be equal by chance.
    const least = rows[index + 1]?.item.q ? 1 : 2;
    const isLost =
      row.kind === 'heading'
        ? ({ text, column }: CopiedCell) => headingOf(text) === null && isFilled(column)
        : row.kind === 'sum'
          ? isLostInSum(sum, amounts.slice(0, index).filter(Boolean).reverse())
          : isLostInItem(row.item, { isConfirmed, below, least, hasTax: Boolean(kinds?.includes('tax')) });
    return filled.filter(isLost).map(({ text }) => text);
  });
  const isUnclear = (_: CopiedRow, index: number) => isUnclearItem(rows, index, amounts, { sum, isConfirmed, sums });
  const isClear = unexplained.flat().length === 0 && (sums.length === 0 || isConfirmed) && !rows.some(isUnclear);
  return { unexplained, total, isConfirmed, difference, isClear };
}

interface CopiedCell {
  column: number;
  text: string;
  number: number | null;
  heading: ReturnType<typeof headingOf> | undefined;
}

/** Each field explains one cell only: of two prices, one isn't in the estimate. */
function isLostInItem(
  item: CopiedRow['item'],
  table: { isConfirmed: boolean; below: number[]; least: 1 | 2; hasTax: boolean },
) {
  const amount = estimateLineAmount(item);
  const numbers = { quantity: item.q, price: item.p, amount: amount === null ? '' : String(amount) };
  let [name, unit] = [item.d, item.u];
  return ({ text, number, heading }: CopiedCell): boolean => {
    if (number !== null) {
      // Totals show that a discount has no minus sign.
      const isSame = (value: string, most = 0) =>
        value !== '' && (Math.abs(Number(value) - number) <= most || (table.isConfirmed && Number(value) === -number));
      const field = (['quantity', 'price', 'amount'] as const).find(
        (key) => (!heading || heading === key) && isSame(numbers[key], key === 'amount' ? 1 : 0),
      );
      if (field) numbers[field] = '';
      const factor = heading === 'tax' ? VAT : heading === 'amount' && table.hasTax ? WITH_VAT : 0;
      const isTitle = amount === null && table.isConfirmed && isSumOfNext(number, table.below, table.least);
      return !field && !isTitle && !(factor && amount && Math.abs(amount * factor - number) <= 1);
    }
    if (unit && text === unit) unit = '';
    else if (item.u && text.replace(/[\s,]/g, '') === (item.q + item.u).replace(/\s/g, '')) numbers.quantity = '';
    else if (/^[\d.]+\s*[%％]$/.test(text)) return true;
    else if (name === text || name.startsWith(`${text} `)) name = name.slice(text.length).trim();
    else return true;
    return false;
  };
}

function isLostInSum(sum: number, above: number[]) {
  return ({ text, number, heading }: CopiedCell): boolean => {
    if (number === null) return !isSumName(text) && !isTaxName(text);
    return !isRounded(number, [sum, sum * VAT, sum * WITH_VAT]) && (heading === 'tax' || !isSumOfNext(number, above));
  };
}

/** Finds items whose cells are all in the estimate, but can mean something else. */
function isUnclearItem(
  rows: readonly CopiedRow[],
  index: number,
  amounts: readonly number[],
  { sum, isConfirmed, sums }: { sum: number; isConfirmed: boolean; sums: readonly (number | null)[] },
): boolean {
  const { kind, item, cells } = rows[index] ?? {};
  const amount = amounts[index] ?? 0;
  if (kind !== 'item' || !item) return false;
  if (!amount) return item.p === '' && hasValue(item.d);
  const others = sum - amount;
  const isLumpSum = ['', '1'].includes(item.q);
  const isLast = !amounts.slice(index + 1).some(Boolean);
  // Taxes can have any name.
  const hasTax = sums.some((number) => number !== null && isRounded(number, [sum * VAT]));
  if (isLumpSum && isLast && !hasTax && Math.abs(amount - others * VAT) <= 1) return true;
  if (isConfirmed) return false;
  // "Table | 2 | 300,000" can be the price of both, but with a unit, the cells are in the order of an estimate.
  const numbers = cells?.flatMap((text) => exactNumber(text) ?? []) ?? [];
  if (!isLumpSum) return !numbers.includes(amount) && !rows.some(hasUnitPrice) && !(item.u && cells?.[3] && !cells[4]);
  const [above, below] = [amounts.slice(0, index).reverse(), amounts.slice(index + 1)].map((all) =>
    all.filter(Boolean),
  );
  const prices = rows.slice(0, index).flatMap((row) => Number(row.item.p) || []);
  const isSum = [above, below, prices.reverse()].some((next = []) => isSumOfNext(amount, next));
  // A small number can be a size or a count, as in "Ceiling height | 2,400".
  if (Math.abs(amount) < LEAST_PRICE) return true;
  const hasCount = item.q === '' && /\d/.test(item.d.replace(LEADING_NUMBER, ''));
  return hasCount || isSum || (isLast && isSimilarToSum(amount, others));
}

const hasUnitPrice = ({ kind, cells }: CopiedRow) =>
  kind === 'heading' && cells.some((text) => /단가|unit ?price|rate/i.test(text));

/** Totals are often rounded down to 1,000 or 10,000 won. */
export function isRounded(number: number, expected: readonly number[]): boolean {
  const zeros = /0*$/.exec(String(number))?.[0].length ?? 0;
  return expected.some((sum) => {
    const most = Math.min(10 ** Math.min(4, zeros) - 1, Math.abs(sum) / 200);
    return Math.abs(number - sum) <= Math.max(1, most);
  });
}
