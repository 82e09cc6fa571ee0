/**
 * Keeps totals complete when items are added or moved. If the user inserts a row above =SUM(E2:E9) and types a price, the
 * range still ends with the row above, so the total would miss that price without any warning. The same happens to a new
 * first row, and to rows that are moved to the first or last place. All formulas of the workbook with such a range grow
 * together, for example the total with VAT, and the sum of the room in another tab.
 */
import {
  DeleteRangeMoveLeftCommand,
  DeleteRangeMoveUpCommand,
  FormulaDataModel,
  type IInsertColMutationParams,
  type IMoveColsCommandParams,
  type IMoveRangeMutationParams,
  type IMoveRowsCommandParams,
  type IMoveRowsMutationParams,
  InsertColCommand,
  InsertColMutation,
  InsertRangeMoveDownCommand,
  InsertRangeMoveRightCommand,
  InsertRowCommand,
  type ISetRangeValuesMutationParams,
  ISheetClipboardService,
  MoveColsCommand,
  MoveRangeMutation,
  MoveRowsCommand,
  MoveRowsMutation,
  RemoveColCommand,
  RemoveRowCommand,
  ReorderRangeCommand,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  type ICellData,
  ICommandService,
  type Injector,
  IUndoRedoService,
  IUniverInstanceService,
  isNullCell,
  type Nullable,
  ObjectMatrix,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import {
  contains,
  mapReferences,
  mayHaveRange,
  overlaps,
  type Reference,
  referencesIn,
  type Span,
} from './formulaReferences.ts';
import { formulaAfterMove, placeAfterMove, positionAfterMove } from './movedReferences.ts';

type UndoStep = Parameters<IUndoRedoService['pushUndoRedo']>[0];

interface Total {
  sheet: Worksheet;
  row: number;
  column: number;
  formula: string;
}

/** New amounts of a column, from top to bottom. */
interface Amounts {
  sheet: Worksheet;
  column: number;
  rows: readonly number[];
}

/** New items at the start or end of a table. */
interface Items {
  sheet: Worksheet;
  column: number;
  rows: Span;
  side: 'start' | 'end';
  /** Ranges that start (or end) in these rows have to include the items. */
  edges: Span;
  /** The first row of their list, if no total is below them. Then only ranges of the whole list grow. */
  listStart?: number;
  /** Whether they belong to another group than the item above them. */
  startsGroup?: boolean;
  isNew: IsNew;
}

type IsNew = (row: number, column: number) => boolean;

/** These shift or sort all cells of an area, and the editor adjusts the formulas. */
const SHIFTING_COMMANDS: readonly string[] = [
  InsertRowCommand.id,
  RemoveRowCommand.id,
  RemoveColCommand.id,
  MoveColsCommand.id,
  InsertRangeMoveDownCommand.id,
  InsertRangeMoveRightCommand.id,
  DeleteRangeMoveUpCommand.id,
  DeleteRangeMoveLeftCommand.id,
  ReorderRangeCommand.id,
];

export function addNewRowsToTotals(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const formulas = injector.get(FormulaDataModel);
  const commands = injector.get(ICommandService);
  const undoRedo = injector.get(IUndoRedoService);
  /** The last command that is not in the undo history yet. It is null while cells are pasted or filled down. */
  let command: string | null = null;
  /** The columns of a table from another program that ends with its own total. */
  let columnsWithTotal: readonly number[] = [];

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      command = id;
      const sheet = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();
      if (sheet && id === MoveRowsCommand.id) {
        const { fromRange, toRange } = params as IMoveRowsCommandParams;
        return changesForMove(sheet, 'rows', [fromRange.startRow, fromRange.endRow], toRange.startRow);
      }
      if (sheet && id === MoveColsCommand.id) {
        const { fromRange, toRange } = params as IMoveColsCommandParams;
        return changesForMove(sheet, 'columns', [fromRange.startColumn, fromRange.endColumn], toRange.startColumn);
      }
      return { redos: [], undos: [] };
    },
  });

  // A command without an effect adds no undo step, for example if a row is dropped where it was.
  commands.onCommandExecuted(({ id }) => {
    if (id === command) command = null;
  });

  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'find-totals-in-pasted-tables',
    onPasteCells(from, { range }, cells) {
      columnsWithTotal = from ? [] : range.cols.filter((_column, index) => includesPastedTotal(cells, index));
      return { redos: [], undos: [] };
    },
  });

  // All edits end here, whether the user types, fills cells down, pastes or drags. The step contains the previous cells.
  const push = undoRedo.pushUndoRedo.bind(undoRedo);
  const pushWithTotals = (step: UndoStep) => {
    const workbook = units.getUnit<Workbook>(step.unitID, UniverInstanceType.UNIVER_SHEET);
    if (workbook) {
      const apply = (totals: readonly Total[]) => {
        const { redos, undos } = changeFormulas(totals);
        for (const { id, params } of redos) commands.syncExecuteCommand(id, params);
        // Change the arrays themselves, because the editor uses them again if the user changes how cells are filled.
        step.redoMutations.push(...redos);
        step.undoMutations.unshift(...undos);
      };
      apply(totalsAfter(workbook, step));
      const emptied = totalsOfEmptySections(workbook, step);
      apply(emptied);
      // A formula with the totals of both sections only includes the item again after that.
      if (emptied.length > 0) apply(totalsAfter(workbook, step));
      [command, columnsWithTotal] = [null, []];
    }
    push(step);
  };
  // An assignment would have no effect, because the editor caches the methods of this service.
  Object.defineProperty(undoRedo, 'pushUndoRedo', { value: pushWithTotals, configurable: true });

  function totalsAfter(workbook: Workbook, step: UndoStep): Total[] {
    if (command === InsertColCommand.id) return totalsWithNewColumns(workbook, step);
    const amounts = amountsAddedBy(workbook, step);
    const items = amounts.flatMap(({ sheet, column, rows }) => {
      const isTotal = (row: number) => readsOtherRows(formulaIn(sheet, row, column), { row, column });
      // Sections are copied together with their subtotals.
      if (columnsWithTotal.includes(column) || rows.some(isTotal)) return [];
      const added = new Map(
        amounts.filter((other) => other.sheet === sheet).map((other) => [other.column, new Set(other.rows)]),
      );
      const isNew: IsNew = (row, ofColumn) => added.get(ofColumn)?.has(row) ?? false;
      const hasOldAmount = (row: number) => !isNew(row, column) && hasAmount(sheet.getCellRaw(row, column));
      return spansOf(rows, hasOldAmount).flatMap((span) => newItems(sheet, column, span, isNew) ?? []);
    });
    if (items.length === 0) return [];
    return changedFormulas(workbook, (total) => {
      const formula = items.reduce(
        (text, added) => formulaWithItems({ ...total, formula: text }, added),
        total.formula,
      );
      return formula === total.formula ? null : formula;
    });
  }

  /**
   * If the only item of a section is moved into another one, the old total follows it, and the item would count twice.
   * Points the old total at its empty place instead.
   */
  function totalsOfEmptySections(workbook: Workbook, step: UndoStep): Total[] {
    const move = moveBetweenRows(workbook, step);
    if (!move) return [];
    const { sheet, rows, emptyRows } = move;
    const isMoved = (reference: Reference, total: Total) =>
      reference.isRange && isOfSheet(reference, sheet, total) && contains(rows, reference.rows);
    const columns = new Set<number>();
    changedFormulas(workbook, (total) => {
      for (const reference of referencesIn(total.formula)) {
        const isOtherTotal = isOfSheet(reference, sheet, total) && contains(reference.rows, rows);
        if (isOtherTotal && !isMoved(reference, total) && !overlaps(reference.rows, emptyRows))
          for (let column = reference.columns[0]; column <= reference.columns[1]; column += 1) columns.add(column);
      }
      return null;
    });
    const isEmpty = (column: number) => !hasAmount(sheet.getCellRaw(emptyRows[0], column));
    return changedFormulas(workbook, (total) => {
      if (total.sheet === sheet && contains(rows, [total.row, total.row])) return null;
      const formula = mapReferences(total.formula, (reference) => {
        const [column] = reference.columns;
        const countsTwice = isMoved(reference, total) && columns.has(column);
        return countsTwice && isEmpty(column) ? { ...reference, rows: emptyRows } : reference;
      });
      return formula === total.formula ? null : formula;
    });
  }

  function amountsAddedBy(workbook: Workbook, step: UndoStep): Amounts[] {
    if (command === MoveRowsCommand.id) return movedAmounts(workbook, step);
    return command && SHIFTING_COMMANDS.includes(command) ? [] : newAmounts(workbook, step);
  }

  function formulaIn(sheet: Worksheet, row: number, column: number): string {
    return formulas.getFormulaStringByCell(row, column, sheet.getSheetId(), sheet.getUnitId()) ?? '';
  }

  /** Calls `change` for all formulas with ranges. It returns null to leave a formula as it is. */
  function changedFormulas(workbook: Workbook, change: (total: Total) => string | null): Total[] {
    const changed: Total[] = [];
    for (const [sheetId, cells] of Object.entries(formulas.getFormulaData()[workbook.getUnitId()] ?? {})) {
      const sheet = workbook.getSheetBySheetId(sheetId);
      if (!sheet || !cells) continue;
      new ObjectMatrix(cells).forValue((row, column, item) => {
        if (!item || !mayHaveRange(item.f)) return;
        const total = { sheet, row, column, formula: formulaIn(sheet, row, column) };
        const formula = change(total);
        if (formula !== null) changed.push({ ...total, formula });
      });
    }
    return changed;
  }

  /** Returns the new amounts if they belong to a table: they are next to its items, or only empty cells are between them. */
  function newItems(sheet: Worksheet, column: number, rows: Span, isNew: IsNew): Items | null {
    const [first, last] = rows;
    const end = sheet.getLastRowWithContent();
    const cellAt = (row: number) => sheet.getCellRaw(row, column);
    const hasOldAmount = (row: number) => hasAmount(cellAt(row)) && !isNew(row, column);
    let above = first - 1;
    while (above >= 0 && !hasOldAmount(above)) above -= 1;
    let below = last + 1;
    while (below <= end && !hasOldAmount(below)) below += 1;
    // In =SUM(E2:E7)-E8, the last cell is a discount, not an item.
    for (let row = below; row <= end; row += 1) if (readsCell(formulaIn(sheet, row, column), column, rows)) return null;

    const lastItems: Items = { sheet, column, rows, side: 'end', edges: [above, last - 1], isNew };
    const total = { sheet, row: below, column, formula: formulaIn(sheet, below, column) };
    if (formulaWithItems(total, lastItems) !== total.formula) return lastItems;

    // The first items are below a heading, or below the subtotal of another section and perhaps a title.
    let heading = first - 1;
    while (heading > above && isNullCell(cellAt(heading))) heading -= 1;
    let next = last + 1;
    while (next < below && isNullCell(cellAt(next))) next += 1;
    const isTotal = (row: number) => readsOtherRows(formulaIn(sheet, row, column), { row, column });
    const isAboveItems = referencesIn(formulaIn(sheet, above, column)).some(
      (reference) => reference.isRange && !reference.tab && reference.rows[0] > above,
    );
    const isNewSection = isTotal(above) && (above < first - 1 || below === last + 1 || isAboveItems);
    const isItem = (row: number) => hasOldAmount(row) && !isTotal(row);
    // A title has no amount here if the total of its section is in another column or tab.
    const isBelowText = hasTextBetween(sheet, above, first);
    const isBelowTitle = isBelowText && isItem(next) && !hasTextBetween(sheet, last, next);
    // The last price above can be a text such as "TBD".
    const isBelowHeading = heading > above && (isItem(next) || !isItem(above));
    if (isBelowHeading || isNewSection || isBelowTitle)
      return { sheet, column, rows, side: 'start', edges: [first + 1, next], isNew };

    // The total can also be above the list, in another column or in another tab.
    if (!isItem(above) || isItem(last + 1) || mayBeTotal(sheet, column, rows)) return null;
    let listStart = above;
    while (isItem(listStart - 1)) listStart -= 1;
    // Below an empty row, a new list can begin, unless the next section follows.
    const firstEdge = isTotal(below) && !isBelowText ? above : first - 1;
    return { ...lastItems, edges: [firstEdge, first - 1], listStart, startsGroup: startsGroup(sheet, column, first) };
  }

  /** Without a total below, only the label tells an item from a total that the user has typed or read from another tab. */
  function mayBeTotal(sheet: Worksheet, column: number, [first, last]: Span): boolean {
    for (let row = first; row <= last; row += 1) {
      const formula = formulaIn(sheet, row, column);
      // An item such as =C5*Prices!B2 also reads its own row.
      const readsOwnRow = referencesIn(formula).some((reference) => !reference.tab && reference.rows[0] === row);
      if (formula.includes('!') && !readsOwnRow) return true;
      for (let label = 0; label < column; label += 1)
        if (TOTAL_LABEL.test(String(sheet.getCellRaw(row, label)?.v ?? ''))) return true;
    }
    return false;
  }

  /** Adds a new column to the row totals on its right, and to all ranges of the same columns. */
  function totalsWithNewColumns(workbook: Workbook, { redoMutations }: UndoStep): Total[] {
    const insertion = redoMutations.find(({ id }) => id === InsertColMutation.id)?.params as IInsertColMutationParams;
    const sheet = insertion && workbook.getSheetBySheetId(insertion.subUnitId);
    if (!sheet) return [];
    const { startColumn, endColumn } = insertion.range;
    const isRowTotal = ({ rows }: Reference, total: Total) =>
      total.sheet === sheet && total.column === endColumn + 1 && rows[0] === total.row && rows[1] === total.row;
    const endsAtNewColumn = (reference: Reference, total: Total) =>
      reference.isRange && reference.columns[1] === startColumn - 1 && isOfSheet(reference, sheet, total);
    const starts = new Set<number>();
    changedFormulas(workbook, (total) => {
      for (const reference of referencesIn(total.formula))
        if (isRowTotal(reference, total) && endsAtNewColumn(reference, total)) starts.add(reference.columns[0]);
      return null;
    });
    if (starts.size === 0) return [];
    return changedFormulas(workbook, (total) => {
      const formula = mapReferences(total.formula, (reference) => {
        const [start, end] = reference.columns;
        // The total below a single column doesn't grow.
        const isTable = start < end || isRowTotal(reference, total);
        return starts.has(start) && isTable && endsAtNewColumn(reference, total)
          ? { ...reference, columns: [start, endColumn] }
          : reference;
      });
      return formula === total.formula ? null : formula;
    });
  }

  /**
   * The editor makes a range shorter if its first or last row is dragged, even if the row stays in the table. It also loses
   * the last item if a row is dragged above it from another table. Call this before the rows or columns are moved.
   */
  function changesForMove(sheet: Worksheet, axis: 'rows' | 'columns', from: Span, target: number) {
    const workbook = units.getUnit<Workbook>(sheet.getUnitId(), UniverInstanceType.UNIVER_SHEET);
    if (!workbook) return { redos: [], undos: [] };
    const totals = changedFormulas(workbook, (total) => {
      const own = total.sheet === sheet ? total[axis === 'rows' ? 'row' : 'column'] : null;
      const isAffected = (reference: Reference) => isOfSheet(reference, sheet, total);
      return formulaAfterMove(total.formula, { axis, from, target, isAffected, own });
    });
    return changeFormulas(totals, ({ row, column, ...total }) => {
      if (total.sheet !== sheet) return { row, column };
      return axis === 'rows'
        ? { row: positionAfterMove(row, from, target), column }
        : { row, column: positionAfterMove(column, from, target) };
    });
  }
}

/** Returns the cells that had no amount before this step. If there was one, the user may have left it out of the total. */
function newAmounts(workbook: Workbook, { undoMutations }: UndoStep): Amounts[] {
  const previous = new Map<string, ObjectMatrix<ICellData>>();
  const addPrevious = (sheetId: string, cells: ISetRangeValuesMutationParams['cellValue']) => {
    const sheet = workbook.getSheetBySheetId(sheetId);
    const known = previous.get(sheetId) ?? new ObjectMatrix<ICellData>();
    previous.set(sheetId, known);
    new ObjectMatrix(cells ?? {}).forValue((row, column, cell) => {
      const next = known.getValue(row, column) ?? sheet?.getCellRaw(row, column);
      known.setValue(row, column, cell ? { ...next, ...cell } : {});
    });
  };
  for (const { id, params } of undoMutations) {
    if (id === SetRangeValuesMutation.id) {
      const { subUnitId, cellValue } = params as ISetRangeValuesMutationParams;
      addPrevious(subUnitId, cellValue);
    } else if (id === MoveRangeMutation.id) {
      const { from, to } = params as IMoveRangeMutationParams;
      for (const { subUnitId, value } of [from, to]) addPrevious(subUnitId, value);
    }
  }
  return [...previous].flatMap(([sheetId, cells]) => {
    const sheet = workbook.getSheetBySheetId(sheetId);
    const columns = new Map<number, number[]>();
    cells.forValue((row, column, cell) => {
      if (hasAmount(cell) || !hasAmount(sheet?.getCellRaw(row, column))) return;
      const rows = columns.get(column) ?? [];
      rows.push(row);
      columns.set(column, rows);
    });
    return sheet ? [...columns].map(([column, rows]) => ({ sheet, column, rows })) : [];
  });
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

/** Returns the new rows of dragged rows or cut cells, and rows without amounts at their old place. */
function moveBetweenRows(workbook: Workbook, { redoMutations }: UndoStep) {
  for (const { id, params } of redoMutations) {
    if (id === MoveRowsMutation.id) {
      const { subUnitId, sourceRange, targetRange } = params as IMoveRowsMutationParams;
      const from: Span = [sourceRange.startRow, sourceRange.endRow];
      const place = placeAfterMove(from, targetRange.startRow);
      const count = from[1] - from[0] + 1;
      // Dragged rows leave no empty row. Above them is the title of the section.
      const title = from[0] - 1 + (place < from[0] ? count : 0);
      const sheet = workbook.getSheetBySheetId(subUnitId);
      return sheet && title >= 0
        ? { sheet, rows: [place, place + count - 1] as Span, emptyRows: [title, title] as Span }
        : null;
    }
    if (id === MoveRangeMutation.id) {
      const { from, to, fromRange, toRange } = params as IMoveRangeMutationParams;
      const rows: Span = [toRange.startRow, toRange.endRow];
      const emptyRows: Span = [fromRange.startRow, fromRange.endRow];
      const isSameColumn = from.subUnitId === to.subUnitId && fromRange.startColumn === toRange.startColumn;
      const sheet = workbook.getSheetBySheetId(to.subUnitId);
      return sheet && isSameColumn && !overlaps(rows, emptyRows) ? { sheet, rows, emptyRows } : null;
    }
  }
  return null;
}

/** Returns whether a row between these two is not empty. */
function hasTextBetween(sheet: Worksheet, above: number, below: number): boolean {
  const lastColumn = sheet.getLastColumnWithContent();
  for (let row = above + 1; row < below; row += 1)
    for (let column = 0; column <= lastColumn; column += 1) if (!isNullCell(sheet.getCellRaw(row, column))) return true;
  return false;
}

/** Returns whether a text such as "Total" is to the left of the formula. */
function isLabeled({ sheet, row, column }: Total): boolean {
  return column > 0 && typeof sheet.getCellRaw(row, column - 1)?.v === 'string';
}

/** In lists with groups, either only their first items have the name of the group, or all items have it. */
function startsGroup(sheet: Worksheet, amountColumn: number, row: number): boolean {
  for (let column = 0; column < amountColumn; column += 1) {
    const [name, previous, beforePrevious] = [row, row - 1, row - 2].map((one) => sheet.getCellRaw(one, column)?.v);
    if (name != null) return previous == null || (previous === beforePrevious && previous !== name);
  }
  return false;
}

/** Groups rows without a separator between them. A long pasted table is one group, although some prices are missing. */
function spansOf(rows: readonly number[], isSeparator: (row: number) => boolean): Span[] {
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

/** Returns the formula with ranges that include the new items, or unchanged if it isn't a total of them. */
function formulaWithItems(total: Total, items: Items): string {
  const { sheet, column, rows, side, edges, listStart, startsGroup } = items;
  const isRowOfTable = total.sheet === sheet && total.row >= rows[0] && total.row <= rows[1];
  const end = side === 'start' ? 0 : 1;
  let grows = false;
  let readsItems = false;
  // Resize the ranges of other columns too: SUMIFS and SUMPRODUCT return #VALUE! if their ranges differ in length.
  const formula = mapReferences(total.formula, (reference) => {
    if (!isOfSheet(reference, sheet, total)) return reference;
    const isOfColumn = contains(reference.columns, [column, column]);
    // Pasted rows often begin in the empty rows of a table, and end below them.
    const isPart = overlaps(reference.rows, rows) && !contains(reference.rows, rows);
    const isRead = reference.isRange ? contains(reference.rows, rows) : overlaps(reference.rows, rows);
    readsItems ||= isOfColumn && isRead && !isRowOfTable;
    const edge = reference.rows[end];
    // The end of a running total such as =SUM(E$2:E5) is its own row, and =SUM(B5:D5) is the total of a row.
    const isOfOwnRow = total.sheet === sheet && !reference.areRowsFixed[end] && (isRowOfTable || edge === total.row);
    const isRow = reference.rows[0] === reference.rows[1] && reference.columns[0] !== reference.columns[1];
    if (!reference.isRange || edge < edges[0] || edge > edges[1] || isOfOwnRow || isRow) return reference;
    if (isPart && (side === 'end' ? reference.rows[0] > rows[0] : reference.rows[1] < rows[1])) return reference;
    // Sums of a part of the list stay as they are. Beside it, only a label or a $ tells its total from the sum of a group.
    const isBeside = total.sheet === sheet && total.row >= reference.rows[0] && total.row <= rows[1];
    const isOfWholeList = !startsGroup && (reference.areRowsFixed[end] || isLabeled(total));
    if (listStart !== undefined && ((isBeside && !isOfWholeList) || reference.rows[0] > listStart)) return reference;
    if (!isOfColumn && hasOldAmount(items, reference.columns)) return reference;
    grows ||= isOfColumn;
    return { ...reference, rows: side === 'start' ? [rows[0], reference.rows[1]] : [reference.rows[0], rows[1]] };
  });
  return grows && !readsItems ? formula : total.formula;
}

/** In =SUM(B2:B9)+SUM(E2:E9), the total of the second list may be beside the new item of the first one. */
function hasOldAmount({ sheet, rows, isNew }: Items, columns: Span): boolean {
  for (let column = columns[0]; column <= columns[1]; column += 1)
    for (let row = rows[0]; row <= rows[1]; row += 1)
      if (!isNew(row, column) && hasAmount(sheet.getCellRaw(row, column))) return true;
  return false;
}

function isOfSheet({ tab }: Reference, sheet: Worksheet, total: Total): boolean {
  return tab === null ? total.sheet === sheet : tab === sheet.getName();
}

/** `placeAfter` returns the cell of a total when the change is executed. */
function changeFormulas(
  totals: readonly Total[],
  placeAfter: (total: Total) => Pick<Total, 'row' | 'column'> = (total) => total,
) {
  // One mutation for each tab, because the editor searches the whole tab for shared formulas after each of them.
  const sheets = [...new Set(totals.map(({ sheet }) => sheet))];
  const mutations = (cellFor: (total: Total) => Pick<Total, 'row' | 'column'> & { cell: ICellData }) =>
    sheets.map((sheet) => {
      const cells = new ObjectMatrix<ICellData>();
      for (const total of totals) {
        const { row, column, cell } = cellFor(total);
        if (total.sheet === sheet) cells.setValue(row, column, cell);
      }
      const params = { unitId: sheet.getUnitId(), subUnitId: sheet.getSheetId(), cellValue: cells.getMatrix() };
      return { id: SetRangeValuesMutation.id, params };
    });
  return {
    redos: mutations((total) => ({ ...placeAfter(total), cell: { f: total.formula, si: null } })),
    undos: mutations(({ sheet, row, column }) => {
      const { f = null, si = null, v = null } = sheet.getCellRaw(row, column) ?? {};
      return { row, column, cell: { f, si, v } };
    }),
  };
}

/** Totals ignore texts, such as the price "TBD". */
function hasAmount(cell: Nullable<ICellData>): boolean {
  return Boolean(cell?.f || cell?.si) || cell?.t === CellValueType.NUMBER || typeof cell?.v === 'number';
}

const TOTAL_LABEL = /total|\b(?:sum|vat|tax)\b|[합소총]\s*계|총\s*액|^계$|부가\s*(?:가치)?세/i;

/** Tables of other programs often end with their own total, which has no formula here. */
function includesPastedTotal(cells: ObjectMatrix<ICellData>, column: number): boolean {
  const amounts: number[] = [];
  let hasLabel = false;
  cells.forValue((_row, cellColumn, cell) => {
    const text = String(cell?.v ?? '').trim();
    hasLabel ||= TOTAL_LABEL.test(text);
    if (cellColumn === column) amounts.push(Number(text.replace(/[^\d.-]/g, '')) || 0);
  });
  const last = amounts.pop() ?? 0;
  const sum = amounts.reduce((result, amount) => result + amount, 0);
  return hasLabel || (amounts.length > 1 && last !== 0 && Math.abs(sum - last) < 0.01);
}

/** Returns whether the formula reads one of these cells alone, not as part of a range. */
function readsCell(formula: string, column: number, rows: Span): boolean {
  return referencesIn(formula).some(
    (reference) =>
      !reference.isRange && !reference.tab && reference.columns[0] === column && contains(rows, reference.rows),
  );
}

/**
 * Returns whether the formula is a total, a subtotal or a tax, not an item of the table. An item can also read a fixed cell,
 * such as the exchange rate in =C10*$H$1, and other tabs.
 */
export function readsOtherRows(formula: string, { row, column }: { row: number; column: number }): boolean {
  // A running total such as =SUM(E$2:E5) ends in its own row, and belongs to the item.
  const ends = referencesIn(formula)
    .filter(({ tab }) => tab === null)
    .flatMap(({ rows, columns, areRowsFixed }) =>
      rows.map((end, index) => ({ end, columns, isFixed: areRowsFixed[index] })),
    );
  const others = ends.filter(({ end }) => end !== row);
  const areFixed = others.every(({ isFixed, columns }) => isFixed && !contains(columns, [column, column]));
  return others.length > 0 && (others.length === ends.length || !areFixed);
}
