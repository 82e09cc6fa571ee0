/** Finds the amounts that a step of the user has added, whether they were typed, filled down, pasted or moved. */
import {
  DeleteRangeMoveLeftCommand,
  DeleteRangeMoveUpCommand,
  type IMoveRangeMutationParams,
  type IMoveRowsMutationParams,
  InsertColCommand,
  InsertRangeMoveDownCommand,
  InsertRangeMoveRightCommand,
  InsertRowCommand,
  type ISetRangeValuesMutationParams,
  MoveColsCommand,
  MoveRangeMutation,
  MoveRowsCommand,
  MoveRowsMutation,
  RemoveColCommand,
  RemoveRowCommand,
  ReorderRangeCommand,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  type IUndoRedoService,
  isNullCell,
  ObjectMatrix,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { hasAmount, isHeadingNumber, isYearHeading } from './columnNames.ts';
import { overlaps, type Span } from './formulaReferences.ts';
import { placeAfterMove } from './movedReferences.ts';

export type UndoStep = Parameters<IUndoRedoService['pushUndoRedo']>[0];

/** New amounts of a column, from top to bottom. */
export interface Amounts {
  sheet: Worksheet;
  column: number;
  rows: readonly number[];
}

/** These shift or sort all cells of an area, and the editor adjusts the formulas. */
const SHIFTING_COMMANDS: readonly string[] = [
  InsertRowCommand.id,
  InsertColCommand.id,
  RemoveRowCommand.id,
  RemoveColCommand.id,
  MoveColsCommand.id,
  InsertRangeMoveDownCommand.id,
  InsertRangeMoveRightCommand.id,
  DeleteRangeMoveUpCommand.id,
  DeleteRangeMoveLeftCommand.id,
  ReorderRangeCommand.id,
];

/** `command` is the one that made the step, or null if cells were pasted or filled down. */
export function amountsAddedBy(workbook: Workbook, step: UndoStep, command: string | null): Amounts[] {
  if (command === MoveRowsCommand.id) return movedAmounts(workbook, step);
  return command && SHIFTING_COMMANDS.includes(command) ? [] : newAmounts(workbook, step);
}

/** Returns the cells that had no amount before this step. If there was one, the user may have left it out of the total. */
function newAmounts(workbook: Workbook, { undoMutations }: UndoStep): Amounts[] {
  const previous = new Map<string, ObjectMatrix<ICellData>>();
  const addPrevious = (sheetId: string, cells: ISetRangeValuesMutationParams['cellValue'], isWhole: boolean) => {
    const sheet = workbook.getSheetBySheetId(sheetId);
    const known = previous.get(sheetId) ?? new ObjectMatrix<ICellData>();
    previous.set(sheetId, known);
    new ObjectMatrix(cells ?? {}).forValue((row, column, cell) => {
      const next = isWhole ? null : (known.getValue(row, column) ?? sheet?.getCellRaw(row, column));
      known.setValue(row, column, cell ? { ...next, ...cell } : {});
    });
  };
  for (const { id, params } of undoMutations) {
    if (id === SetRangeValuesMutation.id) {
      const { subUnitId, cellValue } = params as ISetRangeValuesMutationParams;
      addPrevious(subUnitId, cellValue, false);
    } else if (id === MoveRangeMutation.id) {
      const { from, to } = params as IMoveRangeMutationParams;
      // These cells replace the moved ones completely. An empty cell can still have a format.
      for (const { subUnitId, value } of [from, to]) addPrevious(subUnitId, value, true);
    }
  }
  return [...previous].flatMap(([sheetId, cells]) => {
    const sheet = workbook.getSheetBySheetId(sheetId);
    const columns = new Map<number, number[]>();
    cells.forValue((row, column, cell) => {
      if (!sheet || hasAmount(cell) || !hasAmount(sheet.getCellRaw(row, column))) return;
      // A heading such as "Last year" may have been replaced by 2025.
      if (isHeadingNumber(sheet, row, column) || (!isNullCell(cell) && isYearHeading(sheet, row, column))) return;
      const rows = columns.get(column) ?? [];
      rows.push(row);
      columns.set(column, rows);
    });
    return sheet ? [...columns].map(([column, rows]) => ({ sheet, column, rows })) : [];
  });
}

export type IsWritten = (sheet: Worksheet, row: number, column: number) => boolean;

/** Cells that were pasted without content are written, too. */
export function cellsWrittenBy({ redoMutations }: UndoStep): IsWritten {
  const written = redoMutations
    .filter(({ id }) => id === SetRangeValuesMutation.id)
    .map(({ params }) => params as ISetRangeValuesMutationParams);
  return (sheet, row, column) =>
    written.some(({ subUnitId, cellValue }) => subUnitId === sheet.getSheetId() && column in (cellValue?.[row] ?? {}));
}

function movedAmounts(workbook: Workbook, { redoMutations }: UndoStep): Amounts[] {
  const move = redoMutations.find(({ id }) => id === MoveRowsMutation.id)?.params as IMoveRowsMutationParams;
  const sheet = move && workbook.getSheetBySheetId(move.subUnitId);
  if (!sheet) return [];
  const { startRow, endRow } = move.sourceRange;
  const place = placeAfterMove([startRow, endRow], move.targetRange.startRow);
  const rows = Array.from({ length: endRow - startRow + 1 }, (_, index) => place + index);
  return Array.from({ length: sheet.getLastColumnWithContent() + 1 }, (_, column) => ({
    sheet,
    column,
    rows: rows.filter((row) => hasAmount(sheet.getCellRaw(row, column))),
  })).filter((amounts) => amounts.rows.length > 0);
}

/**
 * Returns the new place of dragged rows or cut cells, and rows without amounts at the old one. All ranges that have contained
 * the moved cells overlap the rows `around` their old place.
 */
export function moveBetweenRows(workbook: Workbook, { redoMutations }: UndoStep) {
  for (const { id, params } of redoMutations) {
    if (id === MoveRowsMutation.id) {
      const { subUnitId, sourceRange, targetRange } = params as IMoveRowsMutationParams;
      const { startRow, endRow } = sourceRange;
      const place = placeAfterMove([startRow, endRow], targetRange.startRow);
      const count = endRow - startRow + 1;
      const start = startRow + (place < startRow ? count : 0);
      const sheet = workbook.getSheetBySheetId(subUnitId);
      if (!sheet || start === 0) return null;
      const [rows, around]: [Span, Span] = [
        [place, place + count - 1],
        [start - 1, start],
      ];
      // Dragged rows leave no empty row. Above them is the title of the section.
      return { sheet, rows, around, emptyRows: [start - 1, start - 1] as Span };
    }
    if (id === MoveRangeMutation.id) {
      const { from, to, fromRange, toRange } = params as IMoveRangeMutationParams;
      const rows: Span = [toRange.startRow, toRange.endRow];
      const emptyRows: Span = [fromRange.startRow, fromRange.endRow];
      const isSameColumn = from.subUnitId === to.subUnitId && fromRange.startColumn === toRange.startColumn;
      const sheet = workbook.getSheetBySheetId(to.subUnitId);
      const around: Span = [fromRange.startRow - 1, fromRange.endRow + 1];
      return sheet && isSameColumn && !overlaps(rows, emptyRows) ? { sheet, rows, around, emptyRows } : null;
    }
  }
  return null;
}

/** Groups rows without a separator between them. A long pasted table is one group, although some prices are missing. */
export function spansOf(rows: readonly number[], isSeparator: (row: number) => boolean): Span[] {
  const spans: [number, number][] = [];
  for (const row of rows.toSorted((a, b) => a - b)) {
    const span = spans.at(-1);
    let next = (span?.[1] ?? row) + 1;
    while (next < row && !isSeparator(next)) next += 1;
    if (span && next === row) span[1] = row;
    else spans.push([row, row]);
  }
  return spans;
}
