/**
 * Keeps totals complete when items are added or moved. If the user inserts a row above =SUM(E2:E9) and types a price, the
 * range still ends with the row above, so the total would miss that price without any warning. Totals further below with the
 * same range grow together with it, for example the one with VAT.
 *
 * So do summaries such as =SUMIF(B2:B9,"Floor",E2:E9), wherever they are, because they choose their items from the whole list.
 * All other sums stay as the user wrote them, even if they have the same range. Beside a list of months, it may be the sum of
 * the first quarter, and in another tab the sum of the first room.
 */
import {
  type IInsertColMutationParams,
  type IInsertRowMutationParams,
  InsertColCommand,
  InsertColMutation,
  InsertRowCommand,
  InsertRowMutation,
  ISheetClipboardService,
  MoveRangeMutation,
  SetRangeValuesCommand,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  ICommandService,
  type Injector,
  IUndoRedoService,
  IUniverInstanceService,
  isNullCell,
  RedoCommand,
  UndoCommand,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import { amountsAddedBy, cellsWrittenBy, moveBetweenRows, spansOf, type UndoStep } from './addedAmounts.ts';
import { whenCalculated } from './calculation.ts';
import { checkPastedAmounts, namesOfPastedRow, type PastedCells, type PasteProblem } from './checkPastedAmounts.ts';
import { hasAmount, isHeadingNumber, namesColumn } from './columnNames.ts';
import { continueFormulas } from './continuedFormulas.ts';
import { hasSumName, withoutLastTotals } from './copiedTotals.ts';
import {
  contains,
  mapReferences,
  mayHaveRange,
  overlaps,
  type Reference,
  readsCell,
  referencesIn,
  type Span,
} from './formulaReferences.ts';
import { colorNewItems } from './growingColors.ts';
import { isTotalOfList } from './listHeadings.ts';
import { changeNames, definedNames, formulaReader, withoutNames } from './namesInFormulas.ts';
import { PASTES_WITHOUT_VALUES } from './pastedCells.ts';
import { type CellFormula, changeFormulas, formulasIn, isOfSheet } from './workbookFormulas.ts';

type Total = CellFormula;

/** New items between a list and the total below it. */
interface Items {
  sheet: Worksheet;
  column: number;
  rows: Span;
  /** The rows that the total has read before. */
  list: Span;
  isNew: IsNew;
  /** Whether totals above the list also grow. */
  isBelowTotal?: true;
}

type IsNew = (row: number, column: number) => boolean;

interface Origin {
  isNew: IsNew;
  /** The rows around the old place of dragged rows or cut cells. */
  movedFrom: Span | undefined;
}

/** `onPasteChecked` is called after each paste, and again when it is undone or redone. */
export function addNewRowsToTotals(injector: Injector, onPasteChecked: (problem: PasteProblem | null) => void): void {
  const units = injector.get(IUniverInstanceService);
  const commands = injector.get(ICommandService);
  const undoRedo = injector.get(IUndoRedoService);
  /** The last command that is not in the undo history yet. It is null while cells are pasted or filled down. */
  let command: string | null = null;
  let pasted: PastedCells | null = null;
  let lastChecked: PastedCells | null = null;
  /** The pasted cells of the steps in the undo history. */
  const pastes = new WeakMap<UndoStep, PastedCells>();
  /** The first items of lists whose totals have grown to include rows above them. */
  const formerFirstItems = new WeakSet<ICellData>();

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id }) {
      command = id;
      return { redos: [], undos: [] };
    },
  });

  // A command without an effect adds no undo step, for example if a row is dropped where it was.
  commands.onCommandExecuted(({ id }) => {
    if (id === command) command = null;
    if (id !== UndoCommand.id && id !== RedoCommand.id) return;
    const last = undoRedo.pitchTopUndoElement();
    const changed = id === UndoCommand.id ? undoRedo.pitchTopRedoElement() : last;
    // Undoing a later edit doesn't correct the total, so the notice stays.
    if (changed && pastes.has(changed)) checkPaste((last && pastes.get(last)) ?? null);
  });

  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'find-totals-in-pasted-tables',
    onPasteCells(from, { unitId, subUnitId, range }, _cells, { pasteType }) {
      const workbook = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET);
      const sheet = PASTES_WITHOUT_VALUES.includes(pasteType) ? null : workbook?.getSheetBySheetId(subUnitId);
      pasted = sheet ? { sheet, rows: range.rows, columns: range.cols, isFromOtherProgram: !from } : null;
      return { redos: [], undos: [] };
    },
  });

  // All edits end here, whether the user types, fills cells down, pastes or drags. The step contains the previous cells.
  const push = undoRedo.pushUndoRedo.bind(undoRedo);
  const pushWithTotals = (step: UndoStep) => {
    const workbook = units.getUnit<Workbook>(step.unitID, UniverInstanceType.UNIVER_SHEET);
    const isMove = step.redoMutations.some(({ id }) => id === MoveRangeMutation.id);
    if (workbook) {
      const execute = ({ redos, undos }: ReturnType<typeof colorNewItems>) => {
        for (const { id, params } of redos) commands.syncExecuteCommand(id, params);
        // Change the arrays themselves, because the editor uses them again if the user changes how cells are filled.
        step.redoMutations.push(...redos);
        step.undoMutations.unshift(...undos);
      };
      const apply = (totals: readonly Total[]) => execute(changeFormulas(totals));
      const include = (items: readonly Items[]) => {
        const [totals, names] = [totalsWithItems(workbook, items), namesWithItems(workbook, items)];
        apply(totals);
        execute(changeNames(workbook.getUnitId(), names));
        if (totals.length + names.length > 0) for (const added of items) execute(colorNewItems(injector, added));
      };
      // The new formulas are amounts, too, so this must come first. Moved rows stay as they are.
      if (command === SetRangeValuesCommand.id || (command === null && !isMove)) {
        const isWritten = cellsWrittenBy(step);
        for (const amounts of amountsAddedBy(workbook, step, command))
          execute(continueFormulas(injector, amounts, isWritten));
      }
      if (command === InsertColCommand.id) {
        const { totals, names } = totalsWithNewColumns(workbook, step);
        apply(totals);
        execute(changeNames(workbook.getUnitId(), names));
      }
      if (command === InsertRowCommand.id) include(newFirstRows(workbook, step));
      apply(totalsBelowNewSections(workbook, step));
      const items = itemsAddedBy(workbook, step);
      include(items);
      const emptySections = totalsOfEmptySections(workbook, step);
      apply(emptySections);
      // A formula with the totals of both sections only includes the item again after that.
      if (emptySections.length > 0) include(items);
    }
    push(step);
    if (!workbook) return;
    const cells = isMove ? null : pasted;
    [command, pasted] = [null, null];
    if (!cells) return;
    pastes.set(step, cells);
    checkPaste(cells);
  };
  // An assignment would have no effect, because the editor caches the methods of this service.
  Object.defineProperty(undoRedo, 'pushUndoRedo', { value: pushWithTotals, configurable: true });

  function checkPaste(cells: PastedCells | null): void {
    lastChecked = cells;
    const openWorkbook = () =>
      cells && units.getUnit<Workbook>(cells.sheet.getUnitId(), UniverInstanceType.UNIVER_SHEET);
    const workbook = openWorkbook();
    const check = () => {
      // While formulas were calculated, the user may have undone the paste or left the sheet.
      if (lastChecked !== cells || openWorkbook() !== workbook) return;
      onPasteChecked(cells && workbook ? checkPastedAmounts(injector, workbook, cells) : null);
    };
    // New formulas have no amounts yet.
    if (cells && hasFormulas(cells)) void whenCalculated(injector).then(check);
    else check();
  }

  function itemsAddedBy(workbook: Workbook, step: UndoStep): Items[] {
    const amounts = amountsAddedBy(workbook, step, command);
    const movedFrom = moveBetweenRows(workbook, step)?.around;
    return amounts.flatMap(({ sheet, column, rows }) => {
      const isTotal = (row: number) => isTotalOfList(sheet, formulaIn(sheet, row, column), { row, column });
      // Sections are copied together with their subtotals.
      if (!pasted?.isFromOtherProgram && rows.some(isTotal)) return [];
      const items = pasted ? pastedItems(pasted, column, rows) : rows;
      const added = new Map(
        amounts.filter((other) => other.sheet === sheet).map((other) => [other.column, new Set(other.rows)]),
      );
      const isNew: IsNew = (row, ofColumn) => added.get(ofColumn)?.has(row) ?? false;
      const hasOldAmount = (row: number) => !isNew(row, column) && hasAmount(sheet.getCellRaw(row, column));
      return spansOf(items, hasOldAmount).flatMap(
        (span) =>
          newItems(sheet, column, span, { isNew, movedFrom }) ??
          itemsBelowTotal(workbook, { sheet, column, rows: span, isNew }) ??
          [],
      );
    });
  }

  function pastedItems(cells: PastedCells, column: number, rows: readonly number[]): number[] {
    return withoutLastTotals(
      rows.map((row) => ({
        row,
        names: namesOfPastedRow(cells, row),
        amount: Number(cells.sheet.getCellRaw(row, column)?.v) || 0,
      })),
    );
  }

  /**
   * Rows between the heading and the first item belong to the list as soon as they are inserted. Later, their names would look
   * like headings until all prices are typed.
   */
  function newFirstRows(workbook: Workbook, { redoMutations }: UndoStep): Items[] {
    const insertion = redoMutations.find(({ id }) => id === InsertRowMutation.id)?.params as IInsertRowMutationParams;
    const sheet = insertion && workbook.getSheetBySheetId(insertion.subUnitId);
    if (!sheet) return [];
    const rows: Span = [insertion.range.startRow, insertion.range.endRow];
    const isList = (reference: Reference, { column, row }: Total) =>
      reference.isRange &&
      reference.tab === null &&
      reference.rows[0] === rows[1] + 1 &&
      reference.rows[1] < row &&
      contains(reference.columns, [column, column]) &&
      hasAmount(sheet.getCellRaw(reference.rows[0], column)) &&
      isBelowHeading(sheet, column, rows[0]);
    return formulasWithRanges(workbook)
      .filter((total) => total.sheet === sheet)
      .flatMap((total) =>
        referencesIn(formulaIn(sheet, total.row, total.column))
          .filter((reference) => isList(reference, total))
          .map(({ rows: list }) => ({ sheet, column: total.column, rows, list, isNew: () => true })),
      );
  }

  /**
   * The rows that were added above the first item can also become a new section. As soon as it has its own subtotal, the total
   * of the list would count it twice.
   */
  function totalsBelowNewSections(workbook: Workbook, step: UndoStep): Total[] {
    const subtotals = amountsAddedBy(workbook, step, command).flatMap(({ sheet, column, rows }) =>
      rows.flatMap((row) => {
        const addsUp = referencesIn(formulaIn(sheet, row, column)).some(
          ({ isRange, tab, rows }) => isRange && tab === null && rows[1] < row,
        );
        // Searching below every new amount would take seconds when a long list is pasted.
        if (!addsUp) return [];
        const next = rowsBetween(row, sheet.getLastRowWithContent()).find((below) =>
          hasAmount(sheet.getCellRaw(below, column)),
        );
        const first = next === undefined ? null : sheet.getCellRaw(next, column);
        return next !== undefined && first && formerFirstItems.has(first) ? { sheet, row, column, next } : [];
      }),
    );
    if (subtotals.length === 0) return [];
    return changed(formulasWithRanges(workbook), (total) =>
      subtotals.reduce((formula, { sheet, row, column, next }) => {
        const includesSection = (reference: Reference) =>
          reference.isRange && isOfSheet(reference, sheet, total) && contains(reference.rows, [row, next]);
        const isOfColumn = ({ columns }: Reference) => contains(columns, [column, column]);
        if (total.row < next || !referencesIn(formula).some((read) => includesSection(read) && isOfColumn(read)))
          return formula;
        return mapReferences(formula, (reference) =>
          includesSection(reference) ? { ...reference, rows: [next, reference.rows[1]] } : reference,
        );
      }, total.formula),
    );
  }

  function totalsWithItems(workbook: Workbook, items: readonly Items[]): Total[] {
    if (items.length === 0) return [];
    for (const { sheet, column, rows, list } of items) {
      const first = sheet.getCellRaw(list[0], column);
      if (first && rows[1] < list[0]) formerFirstItems.add(first);
    }
    return changed(formulasWithRanges(workbook), (total) =>
      items.reduce((formula, added) => formulaWithItems({ ...total, formula }, added), total.formula),
    );
  }

  /** In =SUM(Prices), the name grows instead of the formula. */
  function namesWithItems(workbook: Workbook, items: readonly Items[]) {
    const names = definedNames(injector, workbook.getUnitId());
    if (names.length === 0 || items.length === 0) return [];
    const totals = formulasWithRanges(workbook).map((total) => ({
      ...total,
      formula: withoutNames(injector, total.sheet, total.formula),
    }));
    const grown = items.filter((added) => changed(totals, (total) => formulaWithItems(total, added)).length > 0);
    return names.flatMap((name) => {
      const content = grown.reduce(
        (formula, added) =>
          mapReferences(formula, (reference) => {
            const { sheet, column, rows, list } = added;
            const isOfColumn = reference.tab === sheet.getName() && contains(reference.columns, [column, column]);
            return isOfColumn && isListOf(reference, added)
              ? { ...reference, rows: [Math.min(reference.rows[0], rows[0]), Math.max(list[1], rows[1])] }
              : reference;
          }),
        name.formulaOrRefString,
      );
      return content === name.formulaOrRefString ? [] : { name, content };
    });
  }

  /**
   * If the only item above a total is moved into another section, its total follows it, and the item would count twice.
   * Points the old total at its empty place instead.
   */
  function totalsOfEmptySections(workbook: Workbook, step: UndoStep): Total[] {
    const move = moveBetweenRows(workbook, step);
    if (!move) return [];
    const { sheet, rows, around, emptyRows } = move;
    const isMoved = (reference: Reference, total: Total) =>
      reference.isRange && isOfSheet(reference, sheet, total) && contains(rows, reference.rows);
    const totals = formulasWithRanges(workbook).filter((total) => total.sheet === sheet);
    const hasNewItem = (total: Total) =>
      referencesIn(total.formula).some(
        (reference) =>
          isOfSheet(reference, sheet, total) &&
          contains(reference.rows, rows) &&
          !isMoved(reference, total) &&
          !overlaps(reference.rows, around),
      );
    const columns = new Set(totals.filter(hasNewItem).map(({ column }) => column));
    const isEmpty = (column: number) => !hasAmount(sheet.getCellRaw(emptyRows[0], column));
    // Other sums of the item, for example in another tab, stay with it.
    const hadTotalBelow = (column: number) => {
      const below = rowsBetween(around[0], sheet.getLastRowWithContent() + 1);
      const row = below.find((row) => hasAmount(sheet.getCellRaw(row, column))) ?? 0;
      const total = { sheet, row, column, formula: formulaIn(sheet, row, column) };
      return referencesIn(total.formula).some((reference) => isMoved(reference, total));
    };
    const emptied = [...columns].filter((column) => isEmpty(column) && hadTotalBelow(column));
    const below = totals.filter(({ row, column }) => row >= around[1] && emptied.includes(column));
    return changed(below, (total) =>
      mapReferences(total.formula, (reference) =>
        isMoved(reference, total) ? { ...reference, rows: emptyRows } : reference,
      ),
    );
  }

  function formulaIn(sheet: Worksheet, row: number, column: number): string {
    return formulaReader(injector, sheet)(row, column);
  }

  function formulasWithRanges(workbook: Workbook): Total[] {
    return formulasIn(injector, workbook, mayHaveRange);
  }

  /** Returns null if the next total below isn't the one of this list, or leaves out an older amount. */
  function newItems(sheet: Worksheet, column: number, rows: Span, { isNew, movedFrom }: Origin): Items | null {
    const [first, last] = rows;
    const end = sheet.getLastRowWithContent();
    const isEmpty = (row: number) => isNullCell(sheet.getCellRaw(row, column));
    const isOldAmount = (row: number) => hasAmount(sheet.getCellRaw(row, column)) && !isNew(row, column);
    // The total of a supplier can stand between the items and the total of the list.
    const isOldItem = (row: number) => isOldAmount(row) && !hasSumName(textsInRow(sheet, row));
    // In =SUM(E2:E7)-E8, the last cell is a discount, not an item.
    const below = rowsBetween(last, end + 1).filter((row) => !isNew(row, column));
    if (below.some((row) => readsCell(formulaIn(sheet, row, column), column, rows))) return null;
    const isTotal = (row: number) => isTotalOfList(sheet, formulaIn(sheet, row, column), { row, column });
    const row = below.find(isTotal);
    if (row === undefined) return null;
    const total = { sheet, row, column, formula: formulaIn(sheet, row, column) };
    const isList = ({ rows: [start, end] }: Reference) =>
      start <= first
        ? end < last && !rowsBetween(end, first).some(isOldAmount) && !rowsBetween(last, row).some(isOldItem)
        : // The new first item stands between the heading and the list, or was moved there from the list.
          ((movedFrom && overlaps(movedFrom, [start, end])) || isBelowHeading(sheet, column, first)) &&
          rowsBetween(last, start).every((row) => isEmpty(row) && !isHeading(sheet, row));
    const list = referencesIn(total.formula).find(
      (reference) =>
        reference.isRange &&
        isOfSheet(reference, sheet, total) &&
        contains(reference.columns, [column, column]) &&
        isList(reference),
    );
    return list ? { sheet, column, rows, list: list.rows, isNew } : null;
  }

  /**
   * A total can also be above its list. There, only an amount with the same formula as the ones above it is an item for certain.
   * Others can be a deposit.
   */
  function itemsBelowTotal(workbook: Workbook, items: Omit<Items, 'list'>): Items | null {
    const { sheet, column, rows } = items;
    const last = rows[0] - 1;
    const formula = formulaIn(sheet, last, column);
    if (formula === '' || movedFormula(formula, 1, 0) !== formulaIn(sheet, rows[0], column)) return null;
    const list = formulasWithRanges(workbook)
      .filter((total) => total.sheet === sheet)
      .flatMap((total) =>
        referencesIn(total.formula).filter((read) => total.row < read.rows[0] || isSummary(total.formula)),
      )
      .find(
        ({ isRange, tab, rows, columns }) =>
          isRange && tab === null && rows[1] === last && contains(columns, [column, column]),
      );
    if (!list) return null;
    // The row can be a discount, or belong to the next quarter, which has its own total above the list.
    const isRead = formulasIn(injector, workbook).some(
      (other) =>
        !(other.sheet === sheet && contains(rows, [other.row, other.row])) &&
        referencesIn(other.formula).some(
          (reference) =>
            isOfSheet(reference, sheet, other) &&
            overlaps(reference.rows, rows) &&
            // An average of the whole column doesn't tell whose item it is.
            (/(?:SUM|SUBTOTAL)\(/i.test(other.formula) || !contains(reference.rows, list.rows)) &&
            contains(reference.columns, [column, column]),
        ),
    );
    return isRead ? null : { ...items, list: list.rows, isBelowTotal: true };
  }

  /**
   * Adds a new column to the row totals on its right, and to the total of the whole table in their column. Totals further to
   * the right with the same range grow together with them, for example the average. In =SUM(Months), the name grows.
   */
  function totalsWithNewColumns(workbook: Workbook, { redoMutations }: UndoStep) {
    const insertion = redoMutations.find(({ id }) => id === InsertColMutation.id)?.params as IInsertColMutationParams;
    const sheet = insertion && workbook.getSheetBySheetId(insertion.subUnitId);
    if (!sheet) return { totals: [], names: [] };
    const { startColumn, endColumn } = insertion.range;
    const isRowTotal = ({ rows }: Reference, total: Total) => rows[0] === total.row && rows[1] === total.row;
    const endsAtNewColumn = (reference: Reference, total: Total) =>
      reference.isRange && reference.columns[1] === startColumn - 1 && isOfSheet(reference, sheet, total);
    const beside = formulasWithRanges(workbook).filter((total) => total.sheet === sheet && total.column > endColumn);
    const readBy = (total: Total) => referencesIn(withoutNames(injector, sheet, total.formula));
    const nextTotals = beside.filter(({ column }) => column === endColumn + 1);
    const rowTotals = nextTotals.flatMap((total) =>
      readBy(total).filter((reference) => isRowTotal(reference, total) && endsAtNewColumn(reference, total)),
    );
    const starts = new Set(rowTotals.map(({ columns }) => columns[0]));
    const grows = (reference: Reference, total: Total) => {
      const [start, end] = reference.columns;
      // The total below a single column doesn't grow.
      return starts.has(start) && endsAtNewColumn(reference, total) && (start < end || isRowTotal(reference, total));
    };
    const grownRangesOf = (total: Total) =>
      readBy(total)
        .filter((reference) => grows(reference, total))
        .map((reference) => `${total.row},${placeOf(reference)}`);
    const grownRanges = new Set(nextTotals.flatMap(grownRangesOf));
    const growing = beside.filter((total) => grownRangesOf(total).some((range) => grownRanges.has(range)));
    const withNewColumns = (reference: Reference): Reference => ({
      ...reference,
      columns: [reference.columns[0], endColumn],
    });
    const grown = new Set(
      growing.flatMap((total) =>
        readBy(total)
          .filter((reference) => grows(reference, total))
          .map(placeOf),
      ),
    );
    const names = definedNames(injector, workbook.getUnitId()).flatMap((name) => {
      const content = mapReferences(name.formulaOrRefString, (reference) =>
        reference.tab === sheet.getName() && grown.has(placeOf(reference)) ? withNewColumns(reference) : reference,
      );
      return content === name.formulaOrRefString ? [] : { name, content };
    });
    const totals = changed(growing, (total) =>
      mapReferences(total.formula, (reference) => (grows(reference, total) ? withNewColumns(reference) : reference)),
    );
    return { totals, names };
  }
}

const hasFormulas = ({ sheet, rows, columns }: PastedCells) =>
  rows.some((row) => columns.some((column) => sheet.getCellRaw(row, column)?.f || sheet.getCellRaw(row, column)?.si));

const placeOf = ({ rows, columns }: Reference) => [...rows, ...columns].join();

function changed(totals: readonly Total[], change: (total: Total) => string): Total[] {
  return totals.flatMap((total) => {
    const formula = change(total);
    return formula === total.formula ? [] : { ...total, formula };
  });
}

/** The title of a section is a text without a number after it. It is often in the first column only. */
function isHeading(sheet: Worksheet, row: number): boolean {
  const cells = Object.values(sheet.getCellMatrix().getRow(row) ?? {});
  const first = cells.findIndex((cell) => !isNullCell(cell) && !hasAmount(cell));
  return first >= 0 && !cells.slice(first).some(hasAmount);
}

/** Headings can also contain numbers, for example the area of the room, but no amount in the column that is added up. */
function isBelowHeading(sheet: Worksheet, column: number, first: number): boolean {
  const hasContent = (row: number) =>
    Object.values(sheet.getCellMatrix().getRow(row) ?? {}).some((cell) => !isNullCell(cell));
  const above = rowsBetween(-1, first).findLast(hasContent);
  if (above === undefined) return false;
  const namesItems = [namesColumn, isHeadingNumber].some((isName) => isName(sheet, above, column));
  return namesItems || !hasAmount(sheet.getCellRaw(above, column));
}

const textsInRow = (sheet: Worksheet, row: number) =>
  Object.values(sheet.getCellMatrix().getRow(row) ?? {}).map((cell) => cell?.v);

/** Returns the rows after the first one and before the last one. */
function rowsBetween(first: number, last: number): number[] {
  return Array.from({ length: Math.max(last - first - 1, 0) }, (_, index) => first + 1 + index);
}

/** The total below the list also contains the items of a pasted quote, which has its own total. */
function isListOf({ rows: [start, end] }: Reference, { rows, list }: Items, isBelow = true): boolean {
  return end === list[1] && (start === list[0] || (isBelow && start < list[0] && rows[0] > end));
}

/** Returns the formula with the new items, or unchanged if it isn't a total of their list. */
function formulaWithItems(total: Total, items: Items): string {
  const { sheet, column, rows, list } = items;
  const isInColumn = total.sheet === sheet && total.column === column;
  const isBelow = isInColumn && total.row >= rows[1];
  const isAbove = isInColumn && items.isBelowTotal && total.row < list[0];
  if (!isBelow && !isAbove && !isSummary(total.formula)) return total.formula;
  let grows = false;
  let readsItems = false;
  const formula = mapReferences(total.formula, (reference) => {
    if (!isOfSheet(reference, sheet, total)) return reference;
    const isOfColumn = contains(reference.columns, [column, column]);
    const isRead = reference.isRange ? contains(reference.rows, rows) : overlaps(reference.rows, rows);
    readsItems ||= isOfColumn && isRead;
    if (!reference.isRange || !isListOf(reference, items, isBelow)) return reference;
    if (!isOfColumn && !EQUAL_RANGES.test(total.formula) && hasOldAmount(items, reference.columns)) return reference;
    grows ||= isOfColumn;
    return { ...reference, rows: [Math.min(reference.rows[0], rows[0]), Math.max(list[1], rows[1])] };
  });
  return grows && !readsItems ? formula : total.formula;
}

/** These functions return #VALUE! or a wrong sum if their ranges differ in length. */
const EQUAL_RANGES = /SUMPRODUCT\(|(?:SUM|COUNT|AVERAGE|MIN|MAX)IFS?\(/i;

/** A running total such as =SUMIF(B$2:B9,B9,E$2:E9) ends in its own row. */
function isSummary(formula: string): boolean {
  const isRunning = ({ areRowsFixed: [isFirstFixed, isLastFixed] }: Reference) => isFirstFixed && !isLastFixed;
  return /(?:SUM|COUNT|AVERAGE|MIN|MAX)IFS?\(/i.test(formula) && !referencesIn(formula).some(isRunning);
}

/** In =SUM(B2:B9)+SUM(E2:E9), the total of the second list may be beside the new item of the first one. */
function hasOldAmount({ sheet, rows, isNew }: Items, columns: Span): boolean {
  for (let column = columns[0]; column <= columns[1]; column += 1)
    for (let row = rows[0]; row <= rows[1]; row += 1)
      if (!isNew(row, column) && hasAmount(sheet.getCellRaw(row, column))) return true;
  return false;
}
