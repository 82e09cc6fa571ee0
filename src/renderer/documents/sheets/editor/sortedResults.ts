/**
 * Checks a sorted copy of the workbook before the open one is sorted. Sorting must not change what an item costs, nor any
 * sum, however the list and its formulas look.
 */
import { ERROR_TYPE_SET, type ErrorType, ReorderRangeCommand } from '@univerjs/preset-sheets-core';
import {
  type CellValue,
  ICommandService,
  type Injector,
  type IRange,
  type Nullable,
  type Workbook,
} from '@univerjs/presets';
import { separateFilledFormulas } from '../../../../shared/office/sheetFormulas.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { readCalculated } from './calculateFormulas.ts';
import { isCalculating } from './calculation.ts';
import { columnsBasedOn, contains, indexesFrom, overlaps, referencesIn, type Span } from './formulaReferences.ts';
import { withoutOwnTab } from './namesInFormulas.ts';
import { runningBalances } from './runningBalances.ts';
import { columnsWithRunningTotals, keepSortedReferences, type Order, readOrder } from './sortedReferences.ts';
import { formulasIn } from './workbookFormulas.ts';

export interface Sorting {
  sheetId: string;
  range: IRange;
  order: Order;
}

interface Cell {
  sheetId: string;
  row: number;
  column: number;
}

interface Result extends Cell {
  formula: string;
  value: Nullable<CellValue>;
}

interface Calculated {
  results: readonly Result[];
  /** Columns whose results depend on the order of the rows. */
  balances: readonly number[];
  runningTotals: readonly number[];
}

/** These have another result in each calculation. TODAY() doesn't, so sums with it are checked like all others. */
const UNSTABLE_FUNCTION = /\b(?:NOW|RAND\w*)\(/i;
const LONGEST_CALCULATION_MS = 30_000;

/** Returns whether all items and sums have the same results after sorting. */
export async function keepsResults(workbook: WorkbookSnapshot, sorting: Sorting): Promise<boolean> {
  const stable = withStableResults(workbook);
  // Sorting also completes balances that skip a new row. So compare with a copy that is completed, but in the old order.
  const sameOrder = Object.fromEntries(Object.keys(sorting.order).map((row) => [row, Number(row)]));
  // One after the other, because all calculations share a cache.
  const before = await calculateSorted(stable, { ...sorting, order: sameOrder });
  const after = await calculateSorted(stable, sorting);
  return hasSameResults(before, after, sorting);
}

function withStableResults(workbook: WorkbookSnapshot): WorkbookSnapshot {
  const stable = structuredClone(workbook);
  for (const { cellData = {} } of Object.values(stable.sheets)) {
    separateFilledFormulas(cellData);
    for (const cell of Object.values(cellData).flatMap((cells) => Object.values(cells ?? {})))
      if (cell && UNSTABLE_FUNCTION.test(cell.f ?? '')) cell.f = null;
  }
  return stable;
}

function calculateSorted(workbook: WorkbookSnapshot, { sheetId, range, order }: Sorting): Promise<Calculated> {
  const sort = (injector: Injector) => {
    keepSortedReferences(injector);
    const params = { unitId: workbook.id, subUnitId: sheetId, range, order };
    injector.get(ICommandService).syncExecuteCommand(ReorderRangeCommand.id, params);
  };
  const read = (calculated: Workbook, injector: Injector): Calculated => {
    const sorted = calculated.getSheetBySheetId(sheetId);
    if (!sorted || isCalculating(injector)) throw new Error('The sorted copy could not be calculated.');
    return {
      results: formulasIn(injector, calculated).map(({ sheet, row, column, formula }) => {
        const value = sheet.getCellRaw(row, column)?.v;
        return { sheetId: sheet.getSheetId(), row, column, formula: withoutOwnTab(sheet, formula), value };
      }),
      balances: runningBalances(injector, sorted, range).map(({ column }) => column),
      runningTotals: columnsWithRunningTotals(injector, calculated, sorted, range),
    };
  };
  return readCalculated(workbook, read, { change: sort, longestMs: LONGEST_CALCULATION_MS });
}

function hasSameResults(before: Calculated, after: Calculated, { sheetId, range, order }: Sorting): boolean {
  const rowAfter = readOrder(order);
  const [valueBefore, valueAfter] = [valueReader(before), valueReader(after)];
  const isInRows = (cell: Cell) =>
    cell.sheetId === sheetId && contains([range.startRow, range.endRow], [cell.row, cell.row]);
  const isInColumns = (columns: Span) => overlaps(columns, [range.startColumn, range.endColumn]);
  const belongsToItem = ({ row, column, formula }: Result) => {
    if (isInColumns([column, column])) return true;
    // For example, the margin of a single item can be beside the list.
    const references = referencesIn(formula);
    const isInOwnRow = references.every(({ tab, rows }) => tab === null && contains([row, row], rows));
    return isInOwnRow && references.some(({ columns }) => isInColumns(columns));
  };
  const changed = before.results.filter((result) => {
    const row = isInRows(result) && belongsToItem(result) ? rowAfter(result.row) : result.row;
    return !isError(result.value) && !isSame(result.value, valueAfter({ ...result, row }));
  });

  const hasSameEnd = (column: number) => {
    const last = { sheetId, row: range.endRow, column };
    return isSame(valueBefore(last), valueAfter(last));
  };
  const running = columnsBasedOn([...before.balances, ...before.runningTotals], before.results.filter(isInRows));
  const rows = indexesFrom(range.startRow, range.endRow);
  const isNumbering = (column: number) =>
    [valueBefore, valueAfter].every((valueAt) => countsUp(rows.map((row) => valueAt({ sheetId, row, column }))));
  const changedColumns = [...new Set(changed.map(({ column }) => column))];
  return (
    changed.every(isInRows) &&
    changedColumns.every((column) => running.has(column) || isNumbering(column)) &&
    before.balances.every(hasSameEnd)
  );
}

function valueReader({ results }: Calculated): (cell: Cell) => Nullable<CellValue> {
  const keyOf = ({ sheetId, row, column }: Cell) => `${sheetId} ${row} ${column}`;
  const values = new Map(results.map((result) => [keyOf(result), result.value]));
  return (cell) => values.get(keyOf(cell));
}

/** Returns whether these are running numbers such as 1, 2, 3 or. Rows without an item can repeat the last one. */
function countsUp(values: readonly Nullable<CellValue>[]): boolean {
  const numbers = values.flatMap((value) => /\d+(?=\D*$)/.exec(String(value ?? ''))?.[0] ?? []).map(Number);
  const steps = numbers.slice(1).map((number, index) => number - (numbers[index] ?? 0));
  return steps.includes(1) && steps.every((step) => step === 0 || step === 1);
}

function isError(value: Nullable<CellValue>): boolean {
  return ERROR_TYPE_SET.has(value as ErrorType);
}

/** Sums of fractions can differ slightly if their items are added in another order. */
function isSame(a: Nullable<CellValue>, b: Nullable<CellValue>): boolean {
  if (typeof a !== 'number' || typeof b !== 'number') return (a ?? '') === (b ?? '');
  return Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a), Math.abs(b));
}
