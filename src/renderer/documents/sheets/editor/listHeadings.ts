/** Finds where a list begins. Its items can be calculated with the total of another list above, such as payments. */
import { expandToContinuousRange } from '@univerjs/preset-sheets-core';
import type { Worksheet } from '@univerjs/presets';
import { canBeSumName, isSumName } from '../../../../shared/office/itemNames.ts';
import { hasAmount, isBoldHeading, isHeadingNumber, isYearHeading } from './columnNames.ts';
import { indexesFrom, readsOtherRows, referencesIn } from './formulaReferences.ts';

export interface Place {
  row: number;
  column: number;
}

/** Returns the last row of headings above this amount, or undefined if the table, which begins at `start`, has none. */
export function headingOfList(
  sheet: Worksheet,
  { row, column }: Place,
  start: number,
  columns: readonly number[],
): number | undefined {
  return indexesFrom(start, row).findLast((index) => {
    const cell = sheet.getCellRaw(index, column);
    // Below an empty row, a title is enough. Without an empty row, it can also be the title of the surcharges.
    if (index > start)
      return typeof cell?.v === 'string' && !hasAmount(cell) && !continuesList(sheet, { row: index, column }, columns);
    return !hasAmount(cell) || [isHeadingNumber, isYearHeading].some((isHeading) => isHeading(sheet, index, column));
  });
}

/** Returns whether the row is an item without an amount. It is false for headings, and for subtotals that have no amount yet. */
export function continuesList(sheet: Worksheet, { row, column }: Place, columns: readonly number[]): boolean {
  const textIn = (of: number) => String(sheet.getCellRaw(row, of)?.v ?? '');
  if (columns.some((of) => isSumName(textIn(of)))) return false;
  const text = textIn(column);
  if (!text || columns.some((of) => hasAmount(sheet.getCellRaw(row, of)))) return true;
  // An item can have the quantity "1 set", and the same remark instead of its price and its amount.
  const isName = (name: string) => name !== '' && name !== text && !/\d/.test(name);
  const namesNumbers = columns.some((of) => isName(textIn(of)) && hasAmount(sheet.getCellRaw(row + 1, of)));
  return !namesNumbers && !canBeSumName(text) && !isBoldHeading(sheet, row, columns);
}

/** Returns whether the formula is a total, a subtotal or a tax of its own list, not an item such as the payment =C4*30%. */
export function isTotalOfList(sheet: Worksheet, formula: string, { row, column }: Place): boolean {
  if (!readsOtherRows(formula, { row, column })) return false;
  const others = referencesIn(formula).filter(({ tab, rows }) => tab === null && (rows[0] !== row || rows[1] !== row));
  // The heading is between the lists. This check also answers quickly for long lists with running balances.
  if (others.some(({ isRange, rows }) => isRange || rows[1] >= row - 1)) return true;
  const table = expandToContinuousRange(
    { startRow: row, endRow: row, startColumn: column, endColumn: column },
    { left: true, right: true, up: true },
    sheet,
  );
  const heading = headingOfList(
    sheet,
    { row, column },
    table.startRow,
    indexesFrom(table.startColumn, table.endColumn),
  );
  return heading === undefined || others.some(({ rows }) => rows[1] >= heading);
}
