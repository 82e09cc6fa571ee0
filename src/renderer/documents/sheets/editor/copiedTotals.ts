/** Finds totals that are plain amounts, because they were copied from another program. */
import { isSumName, isTaxName, isTotalName } from '../../../../shared/office/itemNames.ts';
import { indexesFrom, type Span } from './formulaReferences.ts';

/** Returns the values of a row of the table. */
type ReadRow = (row: number) => readonly unknown[];

/** Returns the last row before the totals below the items. The VAT can be among them. Without totals, it is the last row. */
export function lastBeforeCopiedTotals(valuesIn: ReadRow, [first, last]: Span): number {
  let item = last;
  while (item > first && hasSumName(valuesIn(item))) item -= 1;
  let sums: readonly number[] = [];
  let sumsOfItems: readonly number[] = [];
  for (const row of indexesFrom(first, last)) {
    const amounts = amountsIn(valuesIn(row));
    if (row > item && (areSums(amounts, sumsOfItems) || areSums(amounts, sums))) return item;
    sums = addUp(amounts, sums);
    if (row === item) sumsOfItems = sums;
  }
  return last;
}

/** Returns the subtotals between the items. */
export function copiedSubtotals(valuesIn: ReadRow, [first, last]: Span): Set<number> {
  const lines = indexesFrom(first, last).map((row) => {
    const values = valuesIn(row);
    return { row, names: textsIn(values), amounts: amountsIn(values) };
  });
  const columns = indexesFrom(0, (lines[0]?.amounts.length ?? 0) - 1);
  return new Set(
    columns.flatMap((column) => [
      ...copiedTotals(lines.map(({ row, names, amounts }) => ({ row, names, amount: amounts[column] ?? 0 }))).keys(),
    ]),
  );
}

interface NamedAmount {
  row: number;
  /** All texts of its row. */
  names: readonly string[];
  amount: number;
}

/** Returns the rows that each total of a column adds up. */
export function copiedTotals(lines: readonly NamedAmount[]): Map<number, Span> {
  const totals = new Map<number, Span>();
  /** Amounts that are not a part of a total yet. */
  let open: NamedAmount[] = [];
  for (const line of lines.filter(({ amount }) => amount !== 0)) {
    const isCertain = hasTotalName(line);
    if (isTaxName(firstText(line.names)) || (!isCertain && !hasSumName(line.names))) {
      open.push(line);
      continue;
    }
    const isTotal = (part: NamedAmount | undefined) => part !== undefined && totals.has(part.row);
    const section = open.slice(open.findLastIndex(isTotal) + 1);
    const difference = (sum: number) => Math.abs(sum - line.amount);
    // In a summary without items, "Bath total" stands below "Kitchen total", but only a general name such as "Total" contains it.
    const containsTotals = hasSumName(line.names);
    let [nearest, nearestSum, sum] = [open.length, 0, 0];
    for (const [index, part] of [...open.entries()].reverse()) {
      if (!containsTotals && !isTotal(part) && hasTotalName(part)) break;
      sum += part.amount;
      // The first amount can be a subtotal, of which the VAT or a discount is below it, or the first item of a section.
      const canBeFirst = index === 0 || isTotal(part) || isTotal(open[index - 1]);
      if (canBeFirst && difference(sum) < difference(nearestSum)) [nearest, nearestSum] = [index, sum];
    }
    // Typed totals are often rounded.
    const isSum = difference(nearestSum) <= Math.abs(line.amount) / 100;
    // A row that is only called "Subtotal" is no item, even if a price above it has changed since.
    const isOutdated =
      isCertain &&
      containsTotals &&
      !section.some(hasTotalName) &&
      difference(sumOf(section)) < Math.abs(line.amount) / 2;
    const added = isSum ? open.slice(nearest) : isOutdated ? section : [];
    if (added[0]) {
      totals.set(line.row, [added[0].row, line.row - 1]);
      open = open.slice(0, open.length - added.length);
    }
    open.push(line);
  }
  return totals;
}

/**
 * Returns the rows of pasted items without the totals and taxes at the end, which have no formulas and are often rounded.
 * Returns no rows if there are also totals between the items.
 */
export function withoutLastTotals(lines: readonly NamedAmount[]): number[] {
  const totals = copiedTotals(lines);
  const unnamedTotal = unnamedTotalOf(lines);
  const isItem = lines.map(({ row, names }) => !totals.has(row) && !hasSumName(names) && row !== unnamedTotal);
  // The total of another table can be an item here if it was pasted alone.
  const count = lines.length === 1 ? 1 : isItem.lastIndexOf(true) + 1;
  return isItem.slice(0, count).includes(false) && lines.length > 1 ? [] : lines.slice(0, count).map(({ row }) => row);
}

/**
 * Returns the last row if it has no name, and is the exact sum of the items above it, which all have names. If no amount has a
 * name, nobody can know which one is a total.
 */
export function unnamedTotalOf(lines: readonly NamedAmount[]): number | undefined {
  const items = lines.slice(0, -1);
  const last = lines.at(-1);
  const isNamed = ({ names }: NamedAmount) => names.length > 0;
  if (!last?.amount || isNamed(last) || items.length < 2 || !items.every(isNamed)) return undefined;
  const totals = copiedTotals(items);
  const sum = sumOf(items.filter(({ row }) => !totals.has(row)));
  return Math.abs(sum - last.amount) < 0.01 ? last.row : undefined;
}

const sumOf = (lines: readonly NamedAmount[]) => lines.reduce((sum, { amount }) => sum + amount, 0);

const hasTotalName = ({ names }: NamedAmount): boolean => names.some(isTotalName);

/** Returns whether the first text of the row is the name of a total or a tax. */
export const hasSumName = (values: readonly unknown[]): boolean => isSumName(firstText(values));

const firstText = (values: readonly unknown[]): string => textsIn(values).find((text) => text.trim() !== '') ?? '';

function textsIn(values: readonly unknown[]): string[] {
  return values.filter((value) => typeof value === 'string');
}

function amountsIn(values: readonly unknown[]): number[] {
  return values.map((value) => (typeof value === 'number' ? value : 0));
}

function addUp(amounts: readonly number[], sums: readonly number[]): number[] {
  return amounts.map((amount, index) => amount + (sums[index] ?? 0));
}

function areSums(amounts: readonly number[], sums: readonly number[]): boolean {
  return amounts.some((amount, index) => amount !== 0 && Math.abs(amount - (sums[index] ?? 0)) < 0.01);
}
