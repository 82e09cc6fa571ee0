/** Compares the rows that a copied table became with its cells and its total, so that the user sees what is different. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { plainAmount } from '../fieldText.ts';
import type { AmountSource } from './amountSources.ts';
import { type Heading, headingOf } from './copiedColumns.ts';
import { exactNumber, hasRowNumbers, isRounded } from './copiedNumbers.ts';
import { type CopiedRow, priceUnitOf } from './copiedRows.ts';
import { isSumName } from './sumNames.ts';

export interface Explanation {
  /** The copied cells of each row that are neither in the estimate nor calculated by it. */
  unexplained: string[][];
  /** The difference from the sum of the items, with or without VAT, or infinite if it is more than rounding. */
  difference: number;
}

interface Cell {
  text: string;
  /** Null for texts. */
  number: number | null;
  /** The known heading of its column. */
  heading: Heading | null;
}

const VAT = 0.1;
const WITH_VAT = 1.1;
const PERCENTAGE = /^[\d.]+\s*[%％]$/;

/** The user sees the columns of the `sources` above the rows. */
export function explainRows(rows: readonly CopiedRow[], sources: readonly AmountSource[]): Explanation {
  const sum = rows.reduce((before, { kind, item }) => before + ((kind === 'item' && estimateLineAmount(item)) || 0), 0);
  const total = estimateLineAmount(findTotal(rows, ({ isUnclear }) => !isUnclear)?.item);
  const possible = [sum, Math.round(sum * WITH_VAT)].filter((amount) => amount > 0 && isRounded(total ?? 0, [amount]));
  const titles = rows.filter(({ kind }) => kind === 'heading').map(({ cells }) => cells);
  const headings = (rows[0]?.cells ?? []).map(
    (_, column) => titles.map((line) => headingOf(line[column])).findLast(Boolean) ?? null,
  );
  const lines = rows.map(({ cells }) => cells);
  const firstColumn = hasRowNumbers(lines) ? 1 : 0;
  const priceUnit = priceUnitOf(lines);
  const choices = sources.length > 1 ? sources.flatMap(({ columns }) => columns) : [];
  const unexplained = rows.map((row) => {
    const isExplained =
      row.kind === 'heading' ? explainHeading(rows) : explainItem(row, headings.includes('tax'), priceUnit);
    return row.cells.filter((copied, column) => {
      const text = copied.replace(/\s+/g, ' ').trim();
      const heading = headings[column] ?? null;
      const number = heading === 'name' ? null : exactNumber(plainAmount(text));
      const isRowNumber = heading === 'number' || (column < firstColumn && number !== null);
      const isEmpty = /^[-–—]?$/.test(text) || (row.kind !== 'heading' && isRowNumber);
      return !isEmpty && !isExplained({ text, number, heading }, column) && !choices.includes(column);
    });
  });
  return {
    unexplained,
    difference: Math.min(...possible.map((amount) => Math.abs(amount - (total ?? 0)))),
  };
}

/** Returns the last copied total, of those that are left out. */
export function findTotal(rows: readonly CopiedRow[], isLeftOut: (row: CopiedRow, index: number) => boolean) {
  return rows.findLast(
    (row, index) => row.kind === 'sum' && (row.isUnclear || isSumName(row.item.d)) && isLeftOut(row, index),
  );
}

function explainHeading(rows: readonly CopiedRow[]) {
  const isUsed = (column: number) => rows.some(({ kind, cells }) => kind !== 'heading' && cells[column]?.trim());
  return ({ text }: Cell, column: number): boolean => headingOf(text) !== null || !isUsed(column);
}

/** Each field explains one cell only: of two prices, one isn't in the estimate. */
function explainItem({ item, titleSum }: CopiedRow, hasTaxes: boolean, priceUnit: number) {
  const { d, q, u, p } = item;
  const amount = titleSum ?? estimateLineAmount(item);
  const numbers = new Map<Heading, number>();
  if (q) numbers.set('quantity', Number(q));
  if (p) numbers.set('price', Number(p));
  if (amount !== null) numbers.set('amount', amount);
  if (amount !== null && hasTaxes) numbers.set('tax', amount * VAT);
  let [name, unit] = [d, u];

  const explainNumber = (number: number, heading: Heading | null): boolean => {
    // Many discounts are written without a minus sign.
    const isSame = (value: number, most: number, unit = priceUnit) =>
      Math.abs(Math.abs(value) - Math.abs(number * unit)) <= most;
    const field = [...numbers.keys()].find((key) => {
      // The price can be that of the whole quantity.
      const isWanted = heading ? heading === key || (heading === 'price' && key === 'amount') : key !== 'tax';
      const value = numbers.get(key) ?? 0;
      if (key === 'quantity') return isWanted && isSame(value, 0, 1);
      // 6.62 × 10,000 is not exactly 66,200.
      return isWanted && isSame(value, key === 'price' ? 0.001 : 1);
    });
    if (field) return numbers.delete(field);
    // Behind the tax, there can be the amount with it.
    return heading === 'amount' && hasTaxes && isSame((amount ?? 0) * WITH_VAT, 1);
  };
  return ({ text, number, heading }: Cell): boolean => {
    if (number !== null) return explainNumber(number, heading);
    const plain = text.replace(/[\s,]/g, '');
    if (unit && text === unit) unit = '';
    // `exactNumber` doesn't read three decimals, because they can be thousands in a price.
    else if (plain === q || plain === (q + u).replace(/\s/g, '')) numbers.delete('quantity');
    else if (!PERCENTAGE.test(text) && `${name} `.startsWith(`${text} `)) name = name.slice(text.length).trim();
    else return false;
    return true;
  };
}
