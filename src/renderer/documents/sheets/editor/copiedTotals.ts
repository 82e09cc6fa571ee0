/** Finds totals that are plain amounts, because they were copied from another program. */
import { isSumName } from '../../../../shared/office/itemNames.ts';
import { indexesFrom } from './amountsForTotal.ts';
import type { Span } from './formulaReferences.ts';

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
  const subtotals = new Set<number>();
  let sums: readonly number[] = [];
  for (const row of indexesFrom(first, last)) {
    const amounts = amountsIn(valuesIn(row));
    const isSubtotal = hasSumName(valuesIn(row)) && areSums(amounts, sums);
    if (isSubtotal) subtotals.add(row);
    sums = isSubtotal ? [] : addUp(amounts, sums);
  }
  return subtotals;
}

/** Returns whether the first text of the row is the name of a total or a tax. */
export function hasSumName(values: readonly unknown[]): boolean {
  const name = values.find((value) => typeof value === 'string' && value.trim() !== '');
  return typeof name === 'string' && isSumName(name);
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
