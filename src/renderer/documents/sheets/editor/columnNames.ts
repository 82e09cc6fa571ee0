/** Tells headings such as 2025 and 2026 from amounts. */
import { ERROR_TYPE_SET, type ErrorType } from '@univerjs/preset-sheets-core';
import {
  BooleanNumber,
  CellValueType,
  type ICellData,
  isNullCell,
  type Nullable,
  numfmt,
  type Worksheet,
} from '@univerjs/presets';
import { isNameHeading } from '../../../../shared/office/itemNames.ts';

/**
 * Returns whether totals include the cell. They leave out texts, such as the price "TBD". A formula that reads this price has no
 * amount yet, but an error or an empty result, and must be part of the total as soon as the price is known.
 */
export function hasAmount(cell: Nullable<ICellData>): boolean {
  if (cell?.t === CellValueType.NUMBER || typeof cell?.v === 'number') return true;
  const isFormula = Boolean(cell?.f || cell?.si);
  return isFormula && !cell?.p && (!cell?.v || ERROR_TYPE_SET.has(cell.v as ErrorType));
}

/**
 * Returns whether a number is the heading of its column: a date, a year, or one of several months or days. Only the caller
 * knows whether the row can be a heading at all, because a year could also be a price.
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
  // Years, months and days count up from left to right.
  return countsUp(number, sheet.getCellRaw(row, column - 1)?.v, sheet.getCellRaw(row, column + 1)?.v);
}

/**
 * Returns whether the number is the heading of its column even though other numbers are below it. Below other content, the
 * number can also be the price of the first item, unless its whole row looks like a heading.
 */
export function isYearHeading(sheet: Worksheet, row: number, column: number): boolean {
  if (!namesColumn(sheet, row, column)) return false;
  let above = row - 1;
  while (above >= 0 && isNullCell(sheet.getCellRaw(above, column))) above -= 1;
  const columns = columnsOfList(sheet, row, column);
  return above < 0 || isBoldHeading(sheet, row, columns) || namesAllColumns(sheet, row, columns);
}

/** This many numbers that count up are days, even below their weekdays. Amounts hardly ever count up so far. */
export const MIN_DAYS = 5;

/** Returns whether several numbers in this row name their columns, and none is an amount. */
export function namesAllColumns(sheet: Worksheet, row: number, columns: readonly number[]): boolean {
  const numbers = columns.filter((column) => typeof sheet.getCellRaw(row, column)?.v === 'number');
  const hasMonths = numbers.some((column) => Number(sheet.getCellRaw(row, column)?.v) <= 31);
  // Below "Mon", "Tue" and "Wed", or below other amounts, 1, 2 and 3 are amounts. Months can be below their year.
  const isBelowCells = numbers.every((column) => {
    const above = sheet.getCellRaw(row - 1, column);
    return !isNullCell(above) && !isYear(Number(above?.v));
  });
  const isBelowAmounts = numbers.some((column) => typeof sheet.getCellRaw(row - 1, column)?.v === 'number');
  if (hasMonths && isBelowCells && (isBelowAmounts || numbers.length < MIN_DAYS)) return false;
  // A single year could also be a price, and the months 2 and 3 could be the numbers of workers and days.
  return numbers.length > (hasMonths ? 2 : 1) && numbers.every((column) => isNumberedColumn(sheet, row, column));
}

/** A row with only two dates can be a task without costs. */
export function isNumberedColumn(sheet: Worksheet, row: number, column: number): boolean {
  return !isDate(sheet, row, column) && namesColumn(sheet, row, column);
}

/** Returns whether the number names its row, such as the years or days in the first column. */
export function namesRow(sheet: Worksheet, row: number, column: number): boolean {
  const number = sheet.getCellRaw(row, column)?.v;
  if (typeof number !== 'number' || filledColumns(sheet, row)[0] !== column) return false;
  // Hours beside hours are added up.
  if (isDate(sheet, row, column)) return !isDate(sheet, row, column + 1);
  const cellsIn = (ofRow: number) => [column, column + 1].map((of) => sheet.getCellRaw(ofRow, of));
  const hasText = (ofRow: number) => cellsIn(ofRow).some((cell) => typeof cell?.v === 'string');
  let above = row - 1;
  // An empty row ends the table. Above it can be a title.
  while (above >= 0 && !hasText(above) && !cellsIn(above).every(isNullCell)) above -= 1;
  const heading = sheet.getCellRaw(above, column);
  // The corner above the names is often empty.
  if (above >= 0 && hasText(above) && (isNullCell(heading) || isNameHeading(String(heading?.v)))) return true;
  return countsUp(number, sheet.getCellRaw(row - 1, column)?.v, sheet.getCellRaw(row + 1, column)?.v);
}

/** Returns whether this is a year, or one of several months or days. `before` and `after` are the values beside it. */
function countsUp(number: number, before: unknown, after: unknown): boolean {
  const isDay = number >= 1 && number <= 31 && (typeof before === 'number' || typeof after === 'number');
  const follows = (value: unknown, expected: number) => typeof value !== 'number' || value === expected;
  return (
    Number.isInteger(number) && (isYear(number) || isDay) && follows(before, number - 1) && follows(after, number + 1)
  );
}

/** 2000 is a common price, and earlier years hardly ever name a column. */
export const isYear = (number: number) => number > 2000 && number < 2100;

function filledColumns(sheet: Worksheet, row: number): number[] {
  const cells = Object.keys(sheet.getCellMatrix().getRow(row) ?? {}).map(Number);
  return cells.filter((column) => !isNullCell(sheet.getCellRaw(row, column)));
}

/** Returns the filled columns without those of other lists, which have their own names beside an empty column. */
function columnsOfList(sheet: Worksheet, row: number, column: number): number[] {
  const columns = filledColumns(sheet, row);
  // A total often has empty cells, but the items above it don't.
  const isEmpty = (of: number) => [row - 1, row, row + 1].every((near) => isNullCell(sheet.getCellRaw(near, of)));
  const isFirst = (of: number) => typeof sheet.getCellRaw(row, of)?.v === 'string' && isEmpty(of - 1);
  const first = columns.findLast((of) => of <= column && isFirst(of)) ?? 0;
  const next = columns.find((of) => of > column && isFirst(of)) ?? Infinity;
  return columns.filter((of) => of >= first && of < next);
}

/**
 * Returns whether the number certainly names its column: a date above amounts, or a number in a row of headings, such as the
 * sizes of apartments. The start of a task, for example, is above other dates.
 */
export function isHeadingNumber(sheet: Worksheet, row: number, column: number): boolean {
  if (typeof sheet.getCellRaw(row, column)?.v !== 'number') return false;
  if (!isDate(sheet, row, column)) return isInHeadingRow(sheet, row, column);
  // Hours are added up.
  if (numfmt.getFormatInfo(patternOf(sheet, row, column)).type === 'time') return false;
  let below = row + 1;
  while (below < sheet.getRowCount() && isNullCell(sheet.getCellRaw(below, column))) below += 1;
  return hasAmount(sheet.getCellRaw(below, column)) && !isDate(sheet, below, column);
}

/** The row begins with a heading such as "Item", or it is the first one and looks like a heading. */
function isInHeadingRow(sheet: Worksheet, row: number, column: number): boolean {
  const cell = sheet.getCellRaw(row, column);
  if (cell?.f || cell?.si || patternOf(sheet, row, column).includes('#,##0')) return false;
  const columns = columnsOfList(sheet, row, column);
  const [first = column] = columns;
  if (isNameHeading(String(sheet.getCellRaw(row, first)?.v))) return true;
  for (let above = row - 1; above >= 0; above -= 1) if (!isNullCell(sheet.getCellRaw(above, column))) return false;
  // The corner above the names of the items is often empty.
  const [firstBelow = first] = columnsOfList(sheet, row + 1, column);
  return firstBelow < first || (first < column && isBoldHeading(sheet, row, columns));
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
