/**
 * Decides what all formulas refer to after rows were sorted. A reference to an item follows it, as if its row was dragged, so
 * that sorting changes no prices. The editor would shift it by the distance that its formula was moved.
 */
import {
  factorySetNumfmtUndoMutation,
  type IReorderRangeCommandParams,
  ReorderRangeCommand,
  SetNumfmtMutation,
  SheetInterceptorService,
  transformCellsToRange,
} from '@univerjs/preset-sheets-core';
import {
  type IMutationInfo,
  type Injector,
  type IRange,
  IUniverInstanceService,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { indexesFrom } from './amountsForTotal.ts';
import {
  contains,
  mapReferences,
  mapWholeReferences,
  type Reference,
  referencesIn,
  type Span,
} from './formulaReferences.ts';
import { changeNames, definedNames } from './namesInFormulas.ts';
import { type RunningBalance, runningBalances } from './runningBalances.ts';
import { type CellFormula, changeFormulas, formulasIn, isOfSheet } from './workbookFormulas.ts';

interface Sorting {
  sheet: Worksheet;
  range: IRange;
  /** Returns the new row of an item. */
  rowAfter: (row: number) => number;
  balances: readonly RunningBalance[];
}

interface Origin {
  /** Whether the formula refers to the tab with the sorted rows. */
  isAffected: (reference: Pick<Reference, 'tab'>) => boolean;
  /** The row of the formula before and after sorting, or null if it is in another tab or a name. */
  rows: readonly [before: number, after: number] | null;
}

interface Changes {
  redos: IMutationInfo[];
  undos: IMutationInfo[];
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
      const rowsAfter = new Map(Object.entries(order).map(([after, before]) => [before, Number(after)]));
      const rowAfter = (row: number) => rowsAfter.get(row) ?? row;
      const sorting = { sheet, range, rowAfter, balances: runningBalances(injector, sheet, range) };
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

function changedFormulas(injector: Injector, workbook: Workbook, sorting: Sorting): Changes {
  const { sheet, range, balances } = sorting;
  const isInRows = (cell: CellFormula) =>
    cell.sheet === sheet && contains([range.startRow, range.endRow], [cell.row, cell.row]);
  const isSorted = (cell: CellFormula) => isInRows(cell) && isSortedColumn(cell.column, range);
  const rowAfter = (cell: CellFormula) => (isSorted(cell) ? sorting.rowAfter(cell.row) : cell.row);
  const formulas = formulasIn(injector, workbook).flatMap((cell) => {
    if (isSorted(cell) && balances.some(({ column }) => column === cell.column)) return [];
    const isAffected = (reference: Pick<Reference, 'tab'>) => isOfSheet(reference, sheet, cell);
    // Beside the sorted cells, the numbers of the rows stay as they are, even if they compare an item with the one above.
    const belongsToRow = () =>
      referencesIn(cell.formula).some((read) => isAffected(read) && read.rows.every((end) => end === cell.row));
    if (isInRows(cell) && !isSorted(cell) && belongsToRow()) return [];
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
    format ? newRows.map((row) => ({ row: rowAfter(row), col: column, pattern: format })) : [],
  );
  if (cells.length === 0) return { redos: [], undos: [] };
  const formats = transformCellsToRange(sheet.getUnitId(), sheet.getSheetId(), cells);
  return {
    redos: [{ id: SetNumfmtMutation.id, params: formats }],
    undos: factorySetNumfmtUndoMutation(injector, formats),
  };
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
  { isRange, rows, columns, areRowsFixed }: Reference,
  { range, rowAfter }: Sorting,
  byEditor: Span,
  isOwnRow: (row: number) => boolean,
): Span {
  if (!isRange && isSortedColumn(columns[0], range)) return [rowAfter(rows[0]), rowAfter(rows[1])];
  // Other cells of the formula's row move with it, and so does the end of a running total such as =SUM(E$2:E5).
  return rows.every((row, index) => areRowsFixed[index] || isOwnRow(row)) ? byEditor : rows;
}

function movedSpan({ rows: [first, last], areRowsFixed }: Reference, distance: number): Span {
  return [areRowsFixed[0] ? first : first + distance, areRowsFixed[1] ? last : last + distance];
}

function isSortedColumn(column: number, { startColumn, endColumn }: IRange): boolean {
  return contains([startColumn, endColumn], [column, column]);
}
