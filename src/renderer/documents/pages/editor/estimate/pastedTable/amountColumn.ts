/** Compares the sum of pasted items with the copied column of amounts. This doesn't depend on how the table was understood. */
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import { sumOfItems } from './paymentRows.ts';
import { COLUMNS_MAX, isPlainNumber, isProduct, type Lines, numberIn } from './tableCells.ts';
import { HEADERS, namesIn } from './tableHeader.ts';
import { WITH_VAT } from './unnamedSums.ts';

/** Returns null if the copied amounts have the same sum, or if they can't be recognized. */
export function findDifferentSum(
  lines: Lines,
  header: readonly string[],
  sum: number,
): { sum: number; total: number } | null {
  const column = findAmountColumn(lines);
  if (column < 0 || sum === 0) return null;
  const rows = lines.map((line) => {
    const text = line[column] ?? '';
    const amount = isPlainNumber(text) ? Number(cleanEstimatePriceText(text)) : 0;
    const others = line.filter((other, index) => index !== column && numberIn(other));
    return { text: line.find((cell) => /\p{L}/u.test(cell)) ?? '', amount, hasQuantity: others.length > 0 };
  });
  const total = sumOfItems(rows);
  const isSum = (amount: number) =>
    [1, WITH_VAT].some((factor) => Math.abs(sum * factor - amount) <= Math.max(1, rows.length));
  // Behind the amount, there can be the one after a discount. Sums of unit prices are much smaller.
  const sumOfColumn = (place: number) => lines.reduce((before, line) => before + (numberIn(line[place]) ?? 0), 0);
  const isOtherSum = lines[0]?.some((_, place) => place >= column && sum > total / 2 && isSum(sumOfColumn(place)));
  // Without amounts, the column has the unit prices, whose sum is smaller.
  const isPrice = HEADERS.price.test(namesIn(header)[column] ?? '');
  const hasAmounts = !isPrice && (lines.some((line) => isProductInRow(line, column)) || areMultiples(lines, column));
  if (isSum(total) || isOtherSum || rows.some(({ amount }) => isSum(amount)) || (sum > total && !hasAmounts))
    return null;
  return { sum, total };
}

/** Returns the last column that has the largest number of nearly every row, or -1. */
function findAmountColumn(lines: Lines): number {
  const hasCommas = lines.flat().some((text) => isPlainNumber(text) && text.includes(','));
  const width = Math.min(COLUMNS_MAX, Math.max(...lines.map(({ length }) => length)));
  const columns = Array.from({ length: width }, (_, column) => column);
  return columns.findLastIndex((column) => {
    const rows = lines.filter((line) => isPlainNumber(line[column]));
    const largest = rows.filter((line) =>
      line.every((text) => !isPlainNumber(text) || (numberIn(text) ?? 0) <= (numberIn(line[column]) ?? 0)),
    );
    // Article and phone numbers have no commas.
    const isPrice = !hasCommas || rows.some((line) => line[column]?.includes(','));
    return column > 0 && isPrice && rows.length > 1 && largest.length > rows.length * 0.8;
  });
}

function isProductInRow(line: readonly string[], column: number): boolean {
  const numbers = line.flatMap((text, index) => (index === column ? [] : (numberIn(text) ?? [])));
  return numbers.some((first, index) =>
    numbers.slice(index + 1).some((second) => isProduct(first, second, numberIn(line[column]))),
  );
}

/**
 * Returns whether all numbers are a quantity times a round price, for example 1,440,000 beside 32. Unit prices are so only by
 * chance, unless the quantities are as round as 2 and 10.
 */
function areMultiples(lines: Lines, column: number): boolean {
  let chances = 1;
  for (const line of lines) {
    const amount = numberIn(line[column]);
    const count = line.flatMap((text, index) => (index === column ? [] : (numberIn(text) ?? []))).at(-1);
    if (!count || !amount) continue;
    if ((amount / count) % 1_000 !== 0) return false;
    const isFactor = (factor: number) => count % factor === 0;
    chances *= count / ([100, 50, 25, 20, 10, 5, 4, 2].find(isFactor) ?? 1);
  }
  return chances > 7;
}
