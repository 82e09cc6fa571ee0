/** Tells headings such as 2025 and 2026 from amounts. */
import { BooleanNumber, isNullCell, numfmt, type Worksheet } from '@univerjs/presets';

/**
 * Returns whether a number is the heading of its column: a date, a year, or one of several months. Only the caller knows whether
 * the row can be a heading at all, because a year could also be a price.
 */
export function namesColumn(sheet: Worksheet, row: number, column: number): boolean {
  const cell = sheet.getCellRaw(row, column);
  const number = cell?.v;
  if (typeof number !== 'number') return false;
  // The other years and months are often calculated from the first one. All other formulas are totals.
  const isCalculated = Boolean(cell?.f || cell?.si);
  if (isCalculated && (column === 0 || !namesColumn(sheet, row, column - 1))) return false;
  if (isDate(sheet, row, column)) return true;
  if (patternOf(sheet, row, column).includes('#,##0')) return false;
  // Years and months count up from left to right.
  const differences = [column - 1, column + 1].flatMap((beside) => {
    const other = beside < 0 ? null : sheet.getCellRaw(row, beside)?.v;
    return typeof other === 'number' ? (other - number) * (beside - column) : [];
  });
  const isYear = number >= 1900 && number < 2100;
  const isMonth = number >= 1 && number <= 12 && differences.length > 0;
  return Number.isInteger(number) && (isYear || isMonth) && differences.every((difference) => difference === 1);
}

/** Returns whether this is a date above amounts. The start of a task, for example, is above other dates. */
export function isDateHeading(sheet: Worksheet, row: number, column: number): boolean {
  if (typeof sheet.getCellRaw(row, column)?.v !== 'number' || !isDate(sheet, row, column)) return false;
  // Hours are added up.
  if (numfmt.getFormatInfo(patternOf(sheet, row, column)).type === 'time') return false;
  let below = row + 1;
  while (below < sheet.getRowCount() && isNullCell(sheet.getCellRaw(below, column))) below += 1;
  return typeof sheet.getCellRaw(below, column)?.v === 'number' && !isDate(sheet, below, column);
}

/** Returns whether all of these cells are bold, but not those below them. */
export function isBoldHeading(sheet: Worksheet, row: number, columns: readonly number[]): boolean {
  const isBold = (ofRow: number) =>
    columns.every((column) => sheet.getComposedCellStyle(ofRow, column).bl === BooleanNumber.TRUE);
  return isBold(row) && !isBold(row + 1);
}

export function isDate(sheet: Worksheet, row: number, column: number): boolean {
  return numfmt.isDateFormat(patternOf(sheet, row, column));
}

function patternOf(sheet: Worksheet, row: number, column: number): string {
  return sheet.getComposedCellStyle(row, column).n?.pattern ?? '';
}
