/** Finds the columns that can have the amounts of the items, such as those before and after a change. The user chooses one. */
import { plainAmount } from '../fieldText.ts';
import { exactNumber, isNumber, type Lines, numberWithUnit } from './copiedNumbers.ts';
import { mentionsVat } from './vatRemarks.ts';

/** Each is -1 if the table doesn't have it. */
export interface NumberColumns {
  quantity: number;
  price: number;
  amount: number;
}

export interface AmountSource {
  /** Several columns are added, such as material and labor. */
  columns: number[];
  /** Whether the numbers are multiplied by the quantity. */
  isUnitPrice: boolean;
  /** The heading. Without one, this is the first number. */
  name: string;
}

interface AmountSources {
  /** The first one is the most likely. */
  sources: AmountSource[];
  /** Whether the other columns only have parts of the amount, unit prices or VAT. */
  isClear: boolean;
}

const UNIT_PRICE = /(?:가|가격|price|rate)\s*(?:\(.*)?$/is;
/** "Price" can also be that of the whole quantity. */
const CERTAIN_UNIT_PRICE = /단가|unit/i;
const LEAST_PRICE = 1_000;

/** `others` also have numbers. The price is only one of them if quantities and prices don't lead to the amounts. */
export function findAmountSources(
  lines: Lines,
  { quantity, price, amount }: NumberColumns,
  others: readonly number[],
): AmountSources {
  const used = amount >= 0 ? amount : price;
  const first = lines.findIndex((line) => isNumber(line[used]));
  if (first < 0) return { sources: [], isClear: true };
  const numbersIn = (column = -1) => lines.map((line) => numberWithUnit(line[column])?.number ?? 0);
  const hasPrices = (column: number) => numbersIn(column).some((number) => number >= LEAST_PRICE);
  const sourceOf = (column: number): AmountSource => {
    const name = nameOf(lines.slice(0, first), column) || `${lines[first]?.[column]?.trim() ?? ''} …`;
    return { columns: [column], name, isUnitPrice: quantity >= 0 && UNIT_PRICE.test(name) };
  };
  const usual = { ...sourceOf(used), isUnitPrice: quantity >= 0 && amount < 0 };
  const sources = others.filter((column) => column !== used && (hasPrices(column) || !hasPrices(used))).map(sourceOf);
  const [sums, counts] = [numbersIn(used), numbersIn(quantity)];
  const isMultiple = (numbers: readonly number[], factor: number) =>
    numbers.every((number, row) => isSame(number, (sums[row] ?? 0) * factor));
  // A margin can be 10%, too.
  const vatFactors = lines.some((line) => line.some(mentionsVat)) ? [0.1, 1.1] : [];
  const isVat = ({ columns: [column] }: AmountSource) => vatFactors.some((part) => isMultiple(numbersIn(column), part));
  const isOther = ({ name }: AmountSource) => UNIT_PRICE.test(usual.name) || !UNIT_PRICE.test(name);
  const amounts = sources.filter((source) => isOther(source) && !isVat(source));
  const parts = amounts.map(({ columns: [column] }) => numbersIn(column));
  const isSum = sums.every((sum, row) => {
    const part = parts.reduce((before, numbers) => before + (numbers[row] ?? 0), 0);
    return part === 0 || isSame(part, sum) || isSame(part * (counts[row] ?? 0), sum);
  });
  const canBeWhole = usual.isUnitPrice && !CERTAIN_UNIT_PRICE.test(usual.name) && counts.some((count) => count > 1);
  if (canBeWhole) sources.unshift({ ...usual, isUnitPrice: false });
  if (isSum) return { sources: [usual, ...sources], isClear: true };
  const added = [usual, ...amounts].filter(({ isUnitPrice }) => !isUnitPrice);
  const columns = added.flatMap((source) => source.columns).sort((one, other) => one - other);
  const name = columns.map((column) => sourceOf(column).name).join(' + ');
  const isProduct = price >= 0 && !others.includes(price);
  const all = columns.length > 1 && !isProduct ? [{ columns, name, isUnitPrice: false }] : [];
  return { sources: [usual, ...sources, ...all], isClear: false };
}

/** Each of the added numbers can be rounded. */
const isSame = (one: number, other: number) => Math.abs(one - other) <= 2;

/**
 * Returns the lowest text in the column, because the title of a section can be below the headings. Below the merged cells
 * "Before" and "After", the headings are the same.
 */
function nameOf(lines: Lines, column: number): string {
  const heading = lines.findLastIndex((line) => line[column]?.trim());
  const [group = [], line = []] = [lines[heading - 1], lines[heading]];
  const name = line[column]?.trim() ?? '';
  const isRepeated = name !== '' && line.filter((text) => text.trim() === name).length > 1;
  const groupName = isRepeated ? group.slice(0, column + 1).findLast((text) => text.trim()) : '';
  return `${groupName ?? ''} ${name}`.trim();
}

/** Returns the lines with one more column, which has the sum of these columns, below the heading of the first one. */
export function addSumColumn(lines: Lines, columns: readonly number[]): Lines {
  const [first = 0] = columns;
  return lines.map((line) => {
    const numbers = columns.flatMap((column) => exactNumber(plainAmount(line[column] ?? '')) ?? []);
    const sum = numbers.reduce((before, number) => before + number, 0);
    return [...line, numbers.length > 0 ? String(sum) : (line[first] ?? '')];
  });
}
