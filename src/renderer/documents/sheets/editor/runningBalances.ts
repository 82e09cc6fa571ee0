/**
 * Running balances such as =E3+D4 depend on the order of the rows. When rows are sorted, these columns are written again from
 * the top, with each row reading the one directly above.
 */
import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import { type Injector, type IRange, isNullCell, type Worksheet } from '@univerjs/presets';
import { isDate } from './columnNames.ts';
import { contains, indexesFrom, mapReferences, type Reference, referencesIn } from './formulaReferences.ts';
import { withoutOwnTab } from './namesInFormulas.ts';

export interface RunningBalance {
  column: number;
  /** False if typed amounts or other formulas would be replaced, or if a new row has a text instead of an amount. */
  canBeSorted: boolean;
  /** Whether this first or last row only contains the opening or closing balance, and isn't an item. */
  isEdge: (row: number) => boolean;
  /** New items that have no balance yet. They get a formula and the number format of the others. */
  newRows: readonly number[];
  format: string | undefined;
  /** Returns the new formula of an item. */
  balanceAfterSorting: (before: number, after: number) => string;
}

/** Returns the balances, and the rows between an opening and a closing balance, which stay where they are. */
export function itemsWithBalances(
  injector: Injector,
  sheet: Worksheet,
  range: IRange,
): { items: IRange; balances: RunningBalance[] } {
  const balances = runningBalances(injector, sheet, range);
  const isEdge = (row: number) => balances.some((balance) => balance.isEdge(row));
  const startRow = range.startRow + (isEdge(range.startRow) ? 1 : 0);
  const endRow = range.endRow - (isEdge(range.endRow) ? 1 : 0);
  const items = { ...range, startRow, endRow };
  const isSame = startRow === range.startRow && endRow === range.endRow;
  return { items, balances: isSame ? balances : runningBalances(injector, sheet, items) };
}

export function runningBalances(injector: Injector, sheet: Worksheet, range: IRange): RunningBalance[] {
  const columns = indexesFrom(range.startColumn, range.endColumn);
  return columns.flatMap((column) => runningBalance(injector, sheet, range, column) ?? []);
}

function runningBalance(
  injector: Injector,
  sheet: Worksheet,
  { startRow, endRow }: IRange,
  column: number,
): RunningBalance | null {
  const model = injector.get(FormulaDataModel);
  const formulaAt = (row: number) =>
    withoutOwnTab(sheet, model.getFormulaStringByCell(row, column, sheet.getSheetId(), sheet.getUnitId()) ?? '');
  const isEmpty = (row: number) => isNullCell(sheet.getCellRaw(row, column));
  const rows = indexesFrom(startRow, endRow);
  const filled = rows.filter((row) => !isEmpty(row));
  const previous = new Map(filled.map((row) => [row, previousBalance(formulaAt(row), row, column)]));
  const isRunning = (row: number) => previous.get(row) !== undefined;
  const running = filled.filter(isRunning);
  const [first = startRow] = filled;
  // The first formula is often only =D2.
  const others = isRunning(first) ? filled : filled.slice(1);
  // If the prices of several items are based on that of another one, they all read the same row.
  const continuing = running.filter((row) => indexesFrom((previous.get(row) ?? 0) + 1, row - 1).every(isEmpty));
  if (continuing.length <= others.length / 2) return null;
  // In a schedule, a task often begins after the one above. It keeps its dates when it is sorted.
  if (isDate(sheet, first, column)) return null;

  const readsOwnRow = (row: number) => referencesIn(formulaAt(row)).some((reference) => isOwnRow(reference, row));
  const [pattern = first] = running;
  const newRows = rows.filter(isEmpty);
  const amountColumns = referencesIn(formulaAt(pattern)).flatMap((reference) =>
    isOwnRow(reference, pattern) ? reference.columns : [],
  );
  const hasText = (row: number) => amountColumns.some((amount) => typeof sheet.getCellRaw(row, amount)?.v === 'string');
  // The opening balance or the budget can be far above, for example above the heading.
  const opening = Math.min(previous.get(first) ?? startRow - 1, startRow - 1);
  return {
    column,
    canBeSorted: running.length === others.length && (isRunning(first) || readsOwnRow(first)) && !newRows.some(hasText),
    isEdge(row) {
      // A new item has no balance yet, unless the next balance already reads its empty cell.
      if (isEmpty(row)) return row === startRow && previous.get(first) === row;
      return !readsOwnRow(row);
    },
    newRows,
    format: sheet.getComposedCellStyle(pattern, column).n?.pattern,
    balanceAfterSorting(before, after) {
      const usual = isRunning(before) ? before : pattern;
      const source = after === startRow && !isRunning(first) ? first : usual;
      return movedBalance(formulaAt(source), column, source, after, after === startRow ? opening : after - 1);
    },
  };
}

/** Returns the row of the balance above if the formula adds something from its own row to it, such as =F3+E4. */
function previousBalance(formula: string, row: number, column: number): number | undefined {
  const references = referencesIn(formula);
  const hasAmount = references.some((reference) => isOwnRow(reference, row) && reference.columns[0] < column);
  return hasAmount ? references.find((reference) => isPreviousBalance(reference, row, column))?.rows[0] : undefined;
}

function isPreviousBalance({ tab, isRange, rows, columns, areRowsFixed }: Reference, row: number, column: number) {
  return tab === null && !isRange && !areRowsFixed[0] && columns[0] === column && rows[0] < row;
}

function isOwnRow({ tab, rows }: Reference, row: number): boolean {
  return tab === null && contains([row, row], rows);
}

function movedBalance(formula: string, column: number, from: number, to: number, previous = to - 1): string {
  return mapReferences(formula, (reference) => {
    if (reference.tab !== null) return reference;
    if (isPreviousBalance(reference, from, column)) return { ...reference, rows: [previous, previous] };
    // Other cells of the row above tell, for example, whether a new month begins.
    const move = (end: number, isFixed: boolean) =>
      !isFixed && (end === from || end === from - 1) ? end + to - from : end;
    const [first, last] = reference.rows;
    const [isFirstFixed, isLastFixed] = reference.areRowsFixed;
    return { ...reference, rows: [move(first, isFirstFixed), move(last, isLastFixed)] };
  });
}
