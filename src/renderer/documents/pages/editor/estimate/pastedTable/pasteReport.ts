/**
 * Tells the user how a copied table was understood. This compares the finished rows with the copied numbers, so that it also
 * finds the mistakes of the functions that recognize columns and totals.
 */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { ArrangedTable } from './arrangedTable.ts';
import { lossRatesIn } from './combinedColumns.ts';
import { isMarkedSum, isSumOfRows } from './lumpSums.ts';
import { canBeDiscount, isClearTotal, isTaxName } from './rowNames.ts';
import { columnOfRowNumbers, type EstimateCells, isPlainNumber, type Lines, numberIn } from './tableCells.ts';
import { findPossibleSums, VAT, WITH_VAT } from './unnamedSums.ts';

export interface PasteReport {
  /** The rows with an amount. */
  items: EstimateItem[];
  sum: number;
  /** The names of the copied rows whose amounts are not in the sum. */
  leftOut: string[];
  /** Rows that are not in the sum either, but only because their amount looks like the sum or the tax of others. */
  takenForSums: ItemTakenForSum[];
  /** Items that could be sums of others. */
  possibleSums: EstimateItem[];
  /** Items that are subtracted because of their names, although their copied amounts have no sign. */
  subtracted: EstimateItem[];
  /** Items that are added, although they could be discounts. */
  possibleDiscounts: EstimateItem[];
  /** Whether a copied total is the sum of the items. */
  isConfirmed: boolean;
  /** The names of the columns whose numbers or remarks are not in the estimate. */
  unusedColumns: string[];
  /** Whether the rows are the copied cells, in the order of the estimate. */
  isPlain: boolean;
}

export interface ItemTakenForSum {
  item: EstimateItem;
  /** The row of the estimate where it belongs. */
  row: number;
  /** The row that already contains its name, as a title without a price. */
  title: EstimateItem | null;
}

interface PastedRow {
  cells: EstimateCells;
  item: EstimateItem | null;
  takenForSum: ItemTakenForSum | null;
  /** Whether its amount is the sum or the tax of other rows. */
  isCorrectTotal: boolean;
}

/** Messages can contain prices that are not read, such as "도배 150만원 정도" or "Demolition 1.5M won". */
const PRICE_IN_TEXT =
  /[₩￦] ?\d|\d[천백만억]*(?:원(?!형)|[만억](?:에|인데|으로|(?!\p{L})))|(?:\d{2,3}|\d,\d{3}),\d{3}|\d[mk]? won\b/iu;

/** `rows` belong to the lines of the table. Null stands for a line that was left out. */
export function reportPaste(
  rows: readonly (PastedRow | null)[],
  { lines, knownColumns, header, above }: Omit<ArrangedTable, 'rows'>,
): PasteReport {
  const amounts = rows.map((row) => estimateLineAmount(row?.item));
  const sum = amounts.reduce<number>((before, amount) => before + (amount ?? 0), 0);
  const isConfirmed = hasCopiedTotal(lines, amounts, sum);
  const withoutAmount = rows.filter((_, index) => !amounts[index]);
  const isClear = (row: PastedRow) => isClearSum(row, withoutAmount, sum);
  const takenForSums = findTakenForSums(withoutAmount, isClear);
  const rowNumbers = columnOfRowNumbers(lines);
  const leftOut = above.map(nameOf);
  const correctTotals: string[] = [];
  const unused = new Set<number>();
  for (const [index, row] of rows.entries()) {
    const line = lines[index] ?? [];
    const numbers = numbersIn(line).filter(({ column }) => column !== rowNumbers);
    if (row && amounts[index]) {
      const columns = [...findUnusedColumns(row.item, numbers), ...findLostTexts(row.item, line)];
      for (const column of columns) if (!knownColumns.has(column)) unused.add(column);
    } else if (!row?.takenForSum || !takenForSums.includes(row.takenForSum)) {
      // Quantities can be pasted before their prices.
      const hasNumbers = numbers.some(({ number }) => number !== Number(row?.item?.q));
      const isTotal = row?.isCorrectTotal && (isClearTotal(nameOf(line)) || isClear(row));
      const isTitle = isConfirmed && numbers.some(({ number }) => isSumOfRows(amounts, index, '', number, true));
      if (hasNumbers || PRICE_IN_TEXT.test(nameOf(line)))
        (isTotal || isTitle ? correctTotals : leftOut).push(nameOf(line));
    }
  }
  const items = rows.flatMap((row, index) => {
    const amount = amounts[index];
    return row?.item && amount ? { item: row.item, amount, hasSign: lines[index]?.some(isNegative) } : [];
  });
  const possibleSums = findPossibleSums(items, isConfirmed, [...leftOut, ...correctTotals]);
  const isUnclear = ({ item, amount }: (typeof items)[number]) => {
    if (possibleSums.includes(item) || item.q || amount <= 0 || amount >= sum / 2) return false;
    return canBeDiscount(item.d) || hasCopiedTotal(lines, amounts, sum - 2 * amount);
  };
  return {
    items: rows.flatMap((row, index) => (row?.item && amounts[index] !== null ? row.item : [])),
    sum,
    leftOut,
    takenForSums,
    possibleSums,
    subtracted: items.filter(({ amount, hasSign }) => amount < 0 && !hasSign).map(({ item }) => item),
    possibleDiscounts: isConfirmed ? [] : items.filter(isUnclear).map(({ item }) => item),
    isConfirmed,
    unusedColumns: [...unused]
      .sort((first, second) => first - second)
      .map((column) => header[column]?.trim() || exampleOf(column, lines)),
    isPlain: rows.every((row, index) => {
      // Undefined stands for fields before the one where the user pastes.
      const cells = row?.cells.filter((text) => text !== undefined);
      return cells?.every((text, place) => text === (lines[index]?.[place] ?? ''));
    }),
  };
}

/** Returns whether one of the lines that are not items has the sum of all items. */
function hasCopiedTotal(lines: Lines, amounts: readonly (number | null)[], sum: number): boolean {
  const leftOut = lines.filter((_, row) => !amounts[row]);
  const hasAmount = (rows: Lines, amount: number) =>
    rows.some((line) => line.some((text) => Math.abs(exactNumber(text) - amount) < 1));
  // A total below the tax includes it, but the sum must not.
  const taxRow = leftOut.findIndex((line) => isTaxName(nameOf(line)));
  if (hasAmount(leftOut.slice(0, taxRow < 0 ? undefined : taxRow), sum)) return true;
  return hasAmount(leftOut, sum * VAT) && hasAmount(leftOut, sum * WITH_VAT);
}

/** `rows` are those without an amount. */
function findTakenForSums(
  rows: readonly (PastedRow | null)[],
  isClear: (row: PastedRow) => boolean,
): ItemTakenForSum[] {
  const sums = rows.filter((row) => row?.takenForSum);
  const withoutTitles = sums.filter((row) => isMarkedSum(row?.item?.d ?? ''));
  // If users miss one of the other items, adding the sum of a section with it would charge the section twice.
  return (withoutTitles.length > 0 ? withoutTitles : sums).flatMap((row) =>
    row?.takenForSum && !isClear(row) ? row.takenForSum : [],
  );
}

/**
 * An item can have the same price as others together, such as 3,000,000, but hardly 3,412,000. The sum, the tax and the
 * total with it also confirm each other.
 */
function isClearSum(own: PastedRow, others: readonly (PastedRow | null)[], sum: number): boolean {
  const amountOf = (row: PastedRow) => exactNumber(row.cells.at(-1) ?? '');
  const sums = [sum, sum * VAT, sum * WITH_VAT].filter((expected) =>
    others.some((row) => row?.isCorrectTotal && Math.abs(amountOf(row) - expected) <= 1),
  );
  const amount = amountOf(own);
  const isExact = /^\d{3}\d*[1-9]/.test(String(amount));
  const isOwn = sums.some((expected) => Math.abs(amount - expected) <= 1);
  return /\((?:Total|VAT)\)$/.test(own.item?.d ?? '') && isOwn && (isExact || sums.length === 3);
}

interface NumberInColumn {
  number: number;
  column: number;
}

function numbersIn(line: readonly string[]): NumberInColumn[] {
  return line.flatMap((text, column) => {
    const number = isPlainNumber(text) ? Math.abs(exactNumber(text)) : 0;
    return number ? { number, column } : [];
  });
}

/** Returns the columns whose numbers are not in the item. */
function findUnusedColumns(item: EstimateItem | null, numbers: readonly NumberInColumn[]): number[] {
  const [quantity, price] = [Number(item?.q), Math.abs(Number(item?.p))];
  const amount = estimateLineAmount(item) ?? 0;
  // A column with the tax or the amount including tax is no loss.
  const known = [quantity, price, ...[1, VAT, WITH_VAT].map((factor) => Math.round(Math.abs(amount) * factor))];
  const others = numbers.filter(({ number }) => !known.includes(number));
  // For example the prices of material and labor. Behind the amount, there can be another one with a discount.
  const end = numbers.findLast(({ number }) => number === Math.abs(amount))?.column ?? 0;
  const parts = others.filter(({ column }) => column < end);
  const isInSum = [price, amount, price + amount].includes(parts.reduce((sum, { number }) => sum + number, 0));
  // The number of people and days are one quantity, as are an area and its loss. Each price can have an amount of its own.
  const isFactor = (number: number) =>
    numbers.some(
      (other) =>
        other.number * number === quantity ||
        other.number * quantity === number ||
        lossRatesIn(String(number)).some((rate) => Math.abs(other.number * (1 + rate) - quantity) < 0.001),
    );
  return others.flatMap(({ number, column }) => ((isInSum && column < end) || isFactor(number) ? [] : column));
}

/** Returns the columns with texts that are not in the item, such as remarks. */
function findLostTexts(item: EstimateItem | null, line: readonly string[]): number[] {
  const lettersOf = (text: string) => text.replace(/\s/g, '');
  const pasted = lettersOf(`${item?.d}${item?.u}`);
  return line.flatMap((text, column) => {
    const isText = /\p{L}/u.test(text) && numberIn(text) === undefined;
    return isText && !pasted.includes(lettersOf(text)) ? column : [];
  });
}

function exampleOf(column: number, lines: Lines): string {
  const cells = lines.map((line) => line[column]?.trim() ?? '');
  return `${cells.find(isPlainNumber) ?? cells.find(Boolean)}…`;
}

function isNegative(text: string): boolean {
  return isPlainNumber(text) && cleanEstimatePriceText(text).startsWith('-');
}

function exactNumber(text: string): number {
  return Number(text.replace(/[^\d.]/g, '')) || Number(cleanEstimatePriceText(text));
}

/** Returns the first text of the line, or its last number if it has no name. */
function nameOf(line: readonly string[]): string {
  const filled = line.map((text) => text.trim()).filter(Boolean);
  return filled.find((text) => !isPlainNumber(text)) ?? filled.at(-1) ?? '';
}
