/**
 * Chooses the cells that a new total adds up. A subtotal already contains the items above it, so adding up all numbers would
 * count them twice.
 */
import { expandToContinuousRange } from '@univerjs/preset-sheets-core';
import { type Injector, type IRange, isNullCell, type Worksheet } from '@univerjs/presets';
import {
  canBeSumName,
  isDiscountName,
  isPaymentName,
  isSumName,
  isTaxName,
} from '../../../../shared/office/itemNames.ts';
import { spansOf } from './addedAmounts.ts';
import { hasAmount, isDate, isHeadingNumber, isYearHeading, namesRow } from './columnNames.ts';
import { copiedTotals } from './copiedTotals.ts';
import { columnsAcrossGaps } from './emptyColumns.ts';
import { contains, indexesFrom, readsOtherRows, referencesIn, type Span } from './formulaReferences.ts';
import { continuesList, headingOfList, type Place } from './listHeadings.ts';
import { formulaReader } from './namesInFormulas.ts';

type Axis = 'row' | 'column';

/** A cell of a row or column. */
interface LineCell {
  hasNumber: boolean;
  /** False for headings such as 2025, and for averages. */
  isAmount: boolean;
  /** Whether it adds up other cells of this line. Taxes and surcharges don't. */
  isTotal: boolean;
  /** Whether it only subtracts, like the last payment in =C4-C7-C8. */
  isRemainder: boolean;
  /** Whether it is a typed discount or tax, not a new item. */
  isAdjustment: boolean;
  /** Whether it is an adjustment by its name. Other negative amounts can also be the expenses below an income. */
  isNamedAdjustment: boolean;
  /** The cells of this line that its formula reads. */
  reads: readonly Span[];
  /** Whether the list continues above this cell although it has no amount, for example because the price is "TBD". */
  isGap: boolean;
  /** Whether the list has an empty row here. */
  isEmptyRow: boolean;
}

interface Line {
  cells: readonly LineCell[];
  /** The columns that can contain the names of the amounts, without those of other lists beside them. */
  nameColumns: readonly number[];
}

const STATISTIC = /^=\s*(?:AVERAGE|COUNT|MEDIAN|MIN|MAX)/i;

/** =SUM(B2:B9)*1.1 is a total with tax, but =SUM(B2:B9)*10% is only the tax. */
const FACTOR_OF_TOTAL = /[*/]1(?:\.\d+)?(?![\d.%])/g;

/** Overheads are added to the net construction cost. */
const SUBTOTAL = /소\s*계|순공사비|subtotal/i;
const GRAND_TOTAL = /^(?:총|전체|grand)/i;

export type AmountReader = ReturnType<typeof amountReader>;

export function amountReader(injector: Injector, sheet: Worksheet) {
  const formulaAt = formulaReader(injector, sheet);

  function readCell(place: Place, axis: Axis): LineCell {
    const { row, column } = place;
    const cell = sheet.getCellRaw(row, column);
    const formula = formulaAt(place.row, place.column);
    const references = referencesIn(formula).filter(
      ({ tab, rows, columns }) =>
        tab === null && (axis === 'column' ? contains(columns, [column, column]) : contains(rows, [row, row])),
    );
    const isHeading =
      axis === 'row'
        ? namesRow(sheet, row, column)
        : isHeadingNumber(sheet, row, column) || (!isDate(sheet, row, column) && isYearHeading(sheet, row, column));
    return {
      hasNumber: hasAmount(cell),
      isAmount: hasAmount(cell) && !isHeading && !(references.length > 0 && STATISTIC.test(formula)),
      isTotal:
        (references.length > 1 || references.some(({ isRange }) => isRange)) &&
        !/[*/%]/.test(formula.replace(FACTOR_OF_TOTAL, '')),
      isRemainder: formula.includes('-') && !formula.includes('+'),
      isAdjustment: formula === '' && Number(cell?.v) < 0,
      isNamedAdjustment: false,
      reads: references.map(({ rows, columns }) => (axis === 'column' ? rows : columns)),
      isGap: false,
      isEmptyRow: false,
    };
  }

  const hasName = (row: number, columns: readonly number[], isName: (text: string) => boolean) =>
    columns.some((column) => isName(String(sheet.getCellRaw(row, column)?.v)));
  /** Returns 0 for subtotals, 1 for totals and 2 for grand totals. */
  const levelOf = (row: number, columns: readonly number[]) => {
    if (hasName(row, columns, (text) => GRAND_TOTAL.test(text) && canBeSumName(text))) return 2;
    return hasName(row, columns, (text) => isSumName(text) && !SUBTOTAL.test(text)) ? 1 : 0;
  };
  /** Returns the first row of the sections that this total adds up, or undefined if it can be the total of one section. */
  const firstOfSections = (row: number, { cells, nameColumns }: Line) => {
    const level = levelOf(row, nameColumns);
    const lastTotal = cells.findLastIndex(({ isTotal }) => isTotal);
    if (level <= levelOf(lastTotal, nameColumns)) return undefined;
    // Another offer above can have the same kind of total.
    return cells.findLastIndex(({ isTotal }, index) => isTotal && levelOf(index, nameColumns) >= level) + 1;
  };

  /** Returns the first cells of the row or column of this place. */
  function readLine({ row, column }: Place, axis: Axis, length: number): Line {
    const cells = Array.from({ length }, (_, index) =>
      readCell(axis === 'column' ? { row: index, column } : { row, column: index }, axis),
    );
    const last = cells.findLastIndex(({ isAmount }) => isAmount);
    if (axis === 'row' || last === -1) return { cells, nameColumns: [] };
    const table = tableAbove({ row: last, column }, cells);
    const columns = indexesFrom(table.startColumn, table.endColumn);
    // Totals below an empty row can look like a table without names, because only the items above fill all columns.
    const list = expandToContinuousRange({ ...table, startRow: 0, endRow: last }, { left: true, right: true }, sheet);
    const nameColumns = indexesFrom(list.startColumn, list.endColumn);
    const isInTable = (index: number) => contains([table.startRow, last], [index, index]);
    const totals = copiedTotals(
      indexesFrom(0, last).map((of) => ({
        row: of,
        names: columns.map((name) => String(sheet.getCellRaw(of, name)?.v ?? '')),
        amount: cells[of]?.isAmount ? Number(sheet.getCellRaw(of, column)?.v) || 0 : 0,
      })),
    );
    const line = cells.map((cell, index) => {
      const added = cell.isTotal || formulaAt(index, column) !== '' ? undefined : totals.get(index);
      if (added) return { ...cell, isTotal: true, reads: [added] };
      const isTax = formulaAt(index, column) === '' && hasName(index, nameColumns, isTaxName);
      return {
        ...cell,
        isAdjustment: cell.isAdjustment || isTax,
        isNamedAdjustment: cell.isAdjustment
          ? hasName(index, nameColumns, (name) => isDiscountName(name) || isPaymentName(name))
          : isTax,
        isGap: isInTable(index) && !cell.hasNumber && continuesList(sheet, { row: index, column }, columns),
        isEmptyRow: nameColumns.every((of) => isNullCell(sheet.getCellRaw(index, of))),
      };
    });
    const heading = headingOfList(sheet, { row: last, column }, table.startRow, columns);
    return { cells: heading === undefined ? line : withOwnItems(line, heading), nameColumns };
  }

  /** Returns the table that ends with this amount. The names of its items can be on the other side of an empty column. */
  function tableAbove({ row, column }: Place, cells: readonly LineCell[]): IRange {
    const expand = ([startColumn, endColumn]: Span) =>
      expandToContinuousRange(
        { startRow: row, endRow: row, startColumn, endColumn },
        { left: true, right: true, up: true },
        sheet,
      );
    const table = expand([column, column]);
    const items = indexesFrom(table.startRow, row).filter((index) => cells[index]?.isAmount);
    const { columns } = columnsAcrossGaps(sheet, formulaAt, items, [table.startColumn, table.endColumn]);
    return contains([table.startColumn, table.endColumn], columns) ? table : expand(columns);
  }

  /** Returns whether a new total belongs to its row, although there may be numbers above it. */
  function isRowTotal({ row, column }: Place): boolean {
    const before = { row, column: column - 1 };
    if (column === 0 || !readCell(before, 'row').isAmount) return false;
    // Beside the total of another column, it belongs to its own column.
    if (readsOtherRows(formulaAt(before.row, before.column), before)) return false;
    const above = { row: row - 1, column };
    return row === 0 || !readCell(above, 'column').isAmount || readCell(above, 'row').isTotal;
  }

  return {
    /** Returns the amounts for a function in an empty cell. They are above it or on its left. */
    amountsFor(place: Place, isSum: boolean): IRange[] {
      const axes: Axis[] = isRowTotal(place) ? ['row'] : ['column', 'row'];
      for (const axis of axes) {
        const line = readLine(place, axis, axis === 'column' ? place.row : place.column);
        const { cells } = line;
        const amounts = isSum
          ? amountsOfTotal(cells, axis === 'column' ? firstOfSections(place.row, line) : undefined)
          : lastItems(cells);
        const last = amounts[0];
        if (last === undefined) continue;
        const isNumber = (index: number) => Boolean(cells[index]?.hasNumber);
        const after = indexesFrom(last + 1, cells.length - 1);
        // More items may be written into the empty cells after the list.
        const isOpen = !cells[last]?.isTotal && !after.some(isNumber);
        return spansOf([...amounts, ...(isOpen ? after : [])], isNumber).map((span) => rangeOf(place, axis, span));
      }
      return [];
    },

    hasNumber: (place: Place): boolean => hasAmount(sheet.getCellRaw(place.row, place.column)),

    /** Returns the selected cells of the row or column of this place, for a sum without the items of selected subtotals. */
    selectedAmounts(place: Place, axis: Axis, [first, last]: Span, isSum: boolean): IRange[] {
      const { cells } = readLine(place, axis, last + 1);
      const isPart = isPartOfTotal(cells, first);
      const counted = indexesFrom(first, last).filter((index) => !isSum || !isPart(index));
      return spansOf(counted, () => true).map((span) => rangeOf(place, axis, span));
    },
  };
}

/**
 * The items of a payment schedule are calculated with the total of another list above its heading, but the total of the
 * schedule doesn't contain that list. Below the first total of the schedule, surcharges can belong to both.
 */
function withOwnItems(cells: readonly LineCell[], heading: number): LineCell[] {
  const isItem = ({ reads, isRemainder }: LineCell) =>
    isRemainder ? reads.some(([first]) => first < heading) : reads.every(([, last]) => last < heading);
  const total = cells.findIndex((cell, index) => index > heading && cell.isTotal && !isItem(cell));
  return cells.map((cell, index) =>
    index > heading && (total === -1 || index < total) && isItem(cell) ? { ...cell, isTotal: false, reads: [] } : cell,
  );
}

/** Returns the cells from the last one to the first. */
function amountsOfTotal(cells: readonly LineCell[], firstOfSections: number | undefined): number[] {
  const last = cells.findLastIndex(({ isAmount }) => isAmount);
  const items = itemsBefore(cells, last);
  const surcharge = items.find((index) => firstRead(cells, index) < index);
  if (surcharge !== undefined) {
    // The total also contains the amount on which the surcharge is based.
    let first = firstRead(cells, surcharge);
    // Costs that rise by 3% each year depend on one another.
    while (!cells[first]?.isTotal && cells[first]?.reads.length === 1 && firstRead(cells, first) < first)
      first = firstRead(cells, first);
    return countedOnce(cells, first).reverse();
  }
  const start = items.at(-1) ?? last + 1;
  const isReduction = items.every((index) => cells[index]?.isAdjustment);
  const named = items.filter((index) => cells[index]?.isNamedAdjustment);
  const isNamed = items.length === 1 || 2 * named.length >= items.length;
  const above = cells.slice(0, start);
  // A discount or VAT belongs to the total above it, even below an empty row. Below a title, it can be in another list.
  const isBelowTotal =
    above.findLast(({ isGap }) => !isGap)?.isTotal ||
    (isReduction && isNamed && above.findLast(({ isEmptyRow }) => !isEmptyRow)?.isTotal);
  if (!isBelowTotal || (firstOfSections === undefined && !isReduction)) return items;
  // Directly below a subtotal or its discount, the total consists of all subtotals. A grand total also adds charges to them.
  const first = firstOfSections ?? (items.length > 0 ? firstOfOffer(cells, start) : 0);
  return countedOnce(cells, first)
    .filter((index) => index >= start || cells[index]?.isTotal)
    .reverse();
}

/** Returns the first row of the offer whose VAT or discount is here. Totals of other offers above already contain theirs. */
function firstOfOffer(cells: readonly LineCell[], end: number): number {
  const isComplete = ({ isTotal, reads }: LineCell) => {
    const parts = reads.flatMap(([first, last]) => cells.slice(first, last + 1)).filter(({ isAmount }) => isAmount);
    return isTotal && parts.some((part) => part.isTotal) && !parts.at(-1)?.isTotal;
  };
  const above = cells.slice(0, end);
  const last = above.findLast(({ isTotal }) => isTotal);
  return last && isComplete(last) ? 0 : above.findLastIndex(isComplete) + 1;
}

/** Returns the amounts that are not a part of a total between them. */
function countedOnce(cells: readonly LineCell[], first: number): number[] {
  const isPart = isPartOfTotal(cells, first);
  return indexesFrom(first, cells.length - 1).filter((index) => cells[index]?.isAmount && !isPart(index));
}

/** Returns the last items for functions such as AVERAGE, which make no sense for totals. */
function lastItems(cells: readonly LineCell[]): number[] {
  return itemsBefore(
    cells,
    cells.findLastIndex(({ isAmount, isTotal }) => isAmount && !isTotal),
  );
}

/** Returns the amounts from this one back to the last total or the start of the list. */
function itemsBefore(cells: readonly LineCell[], last: number): number[] {
  let first = last;
  while (cells[first]?.isGap || (cells[first]?.isAmount && !cells[first]?.isTotal)) first -= 1;
  return indexesFrom(first + 1, last)
    .filter((index) => cells[index]?.isAmount)
    .reverse();
}

function firstRead(cells: readonly LineCell[], index: number): number {
  return Math.min(index, ...(cells[index]?.reads ?? []).map(([first]) => first));
}

function isPartOfTotal(cells: readonly LineCell[], first: number): (index: number) => boolean {
  const added = cells.slice(first).flatMap(({ isTotal, reads }) => (isTotal ? reads : []));
  return (index) => added.some((span) => contains(span, [index, index]));
}

function rangeOf({ row, column }: Place, axis: Axis, [first, last]: Span): IRange {
  return axis === 'column'
    ? { startRow: first, endRow: last, startColumn: column, endColumn: column }
    : { startRow: row, endRow: row, startColumn: first, endColumn: last };
}
