/**
 * Decides what all formulas refer to after rows were sorted. A reference to an item follows it, as if its row was dragged, so
 * that sorting changes no prices. The editor would shift it by the distance that its formula was moved.
 */
import {
  type IReorderRangeCommandParams,
  ReorderRangeCommand,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { type Injector, type IRange, IUniverInstanceService, type Workbook, type Worksheet } from '@univerjs/presets';
import {
  contains,
  indexesFrom,
  mapReferences,
  mapWholeReferences,
  mayHaveRange,
  overlaps,
  type Reference,
  referencesIn,
  type Span,
} from './formulaReferences.ts';
import { changeNames, definedNames } from './namesInFormulas.ts';
import { type RunningBalance, runningBalances } from './runningBalances.ts';
import {
  type CellFormula,
  type Changes,
  changeFormats,
  changeFormulas,
  formulasIn,
  isOfSheet,
} from './workbookFormulas.ts';

/** For each row, the row whose item it gets. */
export type Order = IReorderRangeCommandParams['order'];

interface Sorting {
  sheet: Worksheet;
  range: IRange;
  /** Returns the new row of an item. */
  rowAfter: (row: number) => number;
  balances: readonly RunningBalance[];
  /** The columns with balances and running totals. Their results belong to the row, not to the item. */
  runningColumns: ReadonlySet<number>;
}

interface Origin {
  /** Whether the formula refers to the tab with the sorted rows. */
  isAffected: (reference: Pick<Reference, 'tab'>) => boolean;
  /** The row of the formula before and after sorting, or null if it is in another tab or a name. */
  rows: readonly [before: number, after: number] | null;
}

export function keepSortedReferences(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      if (id !== ReorderRangeCommand.id) return { redos: [], undos: [] };
      const { unitId, subUnitId, range, order } = params as IReorderRangeCommandParams;
      const workbook = units.getUnit<Workbook>(unitId);
      const sheet = workbook?.getSheetBySheetId(subUnitId);
      if (!workbook || !sheet) return { redos: [], undos: [] };
      const balances = runningBalances(injector, sheet, range);
      const runningColumns = new Set([
        ...balances.map(({ column }) => column),
        ...columnsWithRunningTotals(injector, workbook, sheet, range),
      ]);
      const sorting = { sheet, range, rowAfter: readOrder(order), balances, runningColumns };
      // The editor executes these after its own changes.
      const changes: Changes[] = [
        changedFormulas(injector, workbook, sorting),
        changedNames(injector, workbook, sorting),
        formatsOfNewBalances(injector, sorting),
      ];
      return { redos: changes.flatMap(({ redos }) => redos), undos: changes.flatMap(({ undos }) => undos) };
    },
  });
}

/**
 * Returns whether a formula adds up only some of the items, and would get others after sorting. While amounts are missing, the
 * results don't show this.
 */
export function splitsRanges(
  injector: Injector,
  workbook: Workbook,
  sheet: Worksheet,
  range: IRange,
  order: Order,
): boolean {
  const rowAfter = readOrder(order);
  const items: Span = [range.startRow, range.endRow];
  const isSplit = (reference: Reference, ownRow: number | null) => {
    const { rows, columns, isPosition } = reference;
    if (isPosition || contains(rows, items) || !overlaps(rows, items) || isInOneRow(reference)) return false;
    if (!overlaps(columns, [range.startColumn, range.endColumn])) return false;
    if (isRunningTotal(reference, ownRow)) return false;
    return indexesFrom(...rows).some((row) => !contains(rows, [rowAfter(row), rowAfter(row)]));
  };
  return (
    formulasIn(injector, workbook, mayHaveRange).some((cell) =>
      referencesIn(cell.formula).some(
        (reference) => isOfSheet(reference, sheet, cell) && isSplit(reference, cell.sheet === sheet ? cell.row : null),
      ),
    ) ||
    definedNames(injector, workbook.getUnitId()).some(({ formulaOrRefString }) =>
      referencesIn(formulaOrRefString).some(
        (reference) => reference.tab === sheet.getName() && isSplit(reference, null),
      ),
    )
  );
}

export function columnsWithRunningTotals(
  injector: Injector,
  workbook: Workbook,
  sheet: Worksheet,
  range: IRange,
): number[] {
  return formulasIn(injector, workbook, mayHaveRange).flatMap((cell) => {
    const isInRange = cell.sheet === sheet && contains([range.startRow, range.endRow], [cell.row, cell.row]);
    const isRunning = () => referencesIn(cell.formula).some((reference) => isRunningTotal(reference, cell.row));
    return isInRange && isSortedColumn(cell.column, range) && isRunning() ? cell.column : [];
  });
}

/** Returns whether the range always ends in the row of its formula, such as =SUM(E$2:E5). */
function isRunningTotal(
  { rows, areRowsFixed: [isFirstFixed, isLastFixed] }: Reference,
  ownRow: number | null,
): boolean {
  return isFirstFixed !== isLastFixed && rows[isFirstFixed ? 1 : 0] === ownRow;
}

export function readOrder(order: Order): (row: number) => number {
  const rowsAfter = new Map(Object.entries(order).map(([after, before]) => [before, Number(after)]));
  return (row) => rowsAfter.get(row) ?? row;
}

function changedFormulas(injector: Injector, workbook: Workbook, sorting: Sorting): Changes {
  const { sheet, range, balances } = sorting;
  const isInRows = (cell: CellFormula) =>
    cell.sheet === sheet && contains([range.startRow, range.endRow], [cell.row, cell.row]);
  const isSorted = (cell: CellFormula) => isInRows(cell) && isSortedColumn(cell.column, range);
  const rowAfter = (cell: CellFormula) => (isSorted(cell) ? sorting.rowAfter(cell.row) : cell.row);
  const formulas = formulasIn(injector, workbook).flatMap((cell) => {
    if (isSorted(cell) && balances.some(({ column }) => column === cell.column)) return [];
    const isAffected = (reference: Pick<Reference, 'tab'>) => isOfSheet(reference, sheet, cell);
    // The numbers of the rows stay as they are, even if they compare an item with the one above.
    const belongsToRow = () =>
      referencesIn(cell.formula).some((read) => isAffected(read) && read.rows.every((end) => end === cell.row));
    if (isInRows(cell) && cell.column === range.startColumn - 1 && belongsToRow()) return [];
    const rows = cell.sheet === sheet ? ([cell.row, rowAfter(cell)] as const) : null;
    const formula = formulaAfterSorting(cell.formula, sorting, { isAffected, rows });
    return formula === null ? [] : { ...cell, formula };
  });
  const ofBalances = balances.flatMap(({ column, balanceAfterSorting }) =>
    indexesFrom(range.startRow, range.endRow).map((row) => {
      const formula = balanceAfterSorting(row, sorting.rowAfter(row));
      return { sheet, row, column, formula };
    }),
  );
  return changeFormulas([...formulas, ...ofBalances], (cell) => ({ row: rowAfter(cell), column: cell.column }));
}

function changedNames(injector: Injector, workbook: Workbook, sorting: Sorting): Changes {
  const isAffected = ({ tab }: Pick<Reference, 'tab'>) => tab === sorting.sheet.getName();
  const names = definedNames(injector, workbook.getUnitId()).flatMap((name) => {
    const content = formulaAfterSorting(name.formulaOrRefString, sorting, { isAffected, rows: null });
    return content === null ? [] : { name, content };
  });
  return changeNames(workbook.getUnitId(), names);
}

/** Without a format, a new balance would be shown as 2100000 among others such as 1,500,000. */
function formatsOfNewBalances(injector: Injector, { sheet, rowAfter, balances }: Sorting): Changes {
  const cells = balances.flatMap(({ column, newRows, format }) =>
    format ? newRows.map((row) => ({ row: rowAfter(row), column, pattern: format })) : [],
  );
  return changeFormats(injector, sheet, cells);
}

/** Returns null if the editor adjusts the formula correctly. */
function formulaAfterSorting(formula: string, sorting: Sorting, { isAffected, rows }: Origin): string | null {
  const [before, after] = rows ?? [null, null];
  const distance = (after ?? 0) - (before ?? 0);
  const isOwnRow = (row: number) => row === before;
  let isWrong = false;
  const result = mapReferences(formula, (reference) => {
    const byEditor = movedSpan(reference, distance);
    const span = isAffected(reference) ? spanAfterSorting(reference, sorting, byEditor, isOwnRow) : reference.rows;
    isWrong ||= span[0] !== byEditor[0] || span[1] !== byEditor[1];
    return { ...reference, rows: span };
  });
  if (!isWrong) return null;
  return mapWholeReferences(result, 'rows', (span, tab, isFixed) =>
    isAffected({ tab }) && !isFixed && span.every(isOwnRow) ? [span[0] + distance, span[1] + distance] : span,
  );
}

function spanAfterSorting(
  reference: Reference,
  { range, rowAfter, runningColumns }: Sorting,
  byEditor: Span,
  isOwnRow: (row: number) => boolean,
): Span {
  const { rows, columns, areRowsFixed, isPosition } = reference;
  if (isPosition && byEditor[0] >= 0) return byEditor;
  const isOfItem = overlaps(columns, [range.startColumn, range.endColumn]) && !runningColumns.has(columns[0]);
  if (isInOneRow(reference) && isOfItem) return [rowAfter(rows[0]), rowAfter(rows[1])];
  // The cells on the right belong to another table, for example to a price list.
  if (columns[0] > range.endColumn) return rows;
  // The numbers of the rows are on the left and stay there. The end of a running total such as =SUM(E$2:E5) moves, too.
  return rows.every((row, index) => areRowsFixed[index] || isOwnRow(row)) ? byEditor : rows;
}

/** Returns whether the reference reads cells of a single item. A running total begins like this: =SUM(E$2:E2). */
function isInOneRow({ rows, areRowsFixed }: Reference): boolean {
  return rows[0] === rows[1] && areRowsFixed[0] === areRowsFixed[1];
}

function movedSpan({ rows: [first, last], areRowsFixed }: Reference, distance: number): Span {
  return [areRowsFixed[0] ? first : first + distance, areRowsFixed[1] ? last : last + distance];
}

function isSortedColumn(column: number, { startColumn, endColumn }: IRange): boolean {
  return contains([startColumn, endColumn], [column, column]);
}
