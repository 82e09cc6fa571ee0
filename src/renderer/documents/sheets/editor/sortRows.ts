/**
 * Sorts the table around the selected cell by its column. Headings, totals and hidden rows stay where they are. If the table
 * has subtotals, only the section of the selected cell is sorted.
 */
import {
  expandToContinuousRange,
  getPrimaryForRange,
  ReorderRangeCommand,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  CommandType,
  extractPureTextFromCell,
  type FUniver,
  type ICellData,
  ICommandService,
  type Injector,
  type IRange,
  IResourceLoaderService,
  IUniverInstanceService,
  type Nullable,
  RANGE_TYPE,
  Rectangle,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { columnName, hasFormulas } from '../../../../shared/office/sheetFormulas.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { isBoldHeading, isHeadingNumber, isNumberedColumn, isYear, MIN_DAYS, namesAllColumns } from './columnNames.ts';
import { copiedSubtotals, hasSumName, lastBeforeCopiedTotals } from './copiedTotals.ts';
import { columnsAcrossGaps } from './emptyColumns.ts';
import { contains, indexesFrom, referencesIn, type Span } from './formulaReferences.ts';
import { linkedColumns } from './linkedColumns.ts';
import type { Place } from './listHeadings.ts';
import { formulaReader } from './namesInFormulas.ts';
import { itemsWithBalances } from './runningBalances.ts';
import { splitsRanges } from './sortedReferences.ts';
import type { Sorting } from './sortedResults.ts';

export interface SortTexts {
  ascending: string;
  descending: string;
  /** Shown while the results of a large workbook are checked. */
  running: string;
}

export type SortProblem =
  'besideGap' | 'byBalance' | 'closed' | 'dependsOnOrder' | 'mergedCells' | 'notCalculated' | 'noTable' | 'readOnly';

/**
 * Calculates a sorted copy of the workbook, and returns whether all items and sums keep their results, or null if it can't be
 * calculated.
 */
type ResultCheck = (workbook: WorkbookSnapshot, sorting: Sorting) => Promise<boolean | null>;

interface SortConditions {
  isEditable: () => boolean;
  keepsResults: ResultCheck;
}

interface SortMenuOptions extends SortConditions {
  texts: SortTexts;
  onRefused: (problem: SortProblem) => void;
}

type FormulaAt = (row: number, column: number) => string;

/**
 * Adds both directions to the menus of cells and columns. The returned function waits until the chosen sorting is finished,
 * because checking a large workbook takes seconds.
 */
export function addSortMenu(api: FUniver, injector: Injector, options: SortMenuOptions): () => Promise<unknown> {
  const { texts, onRefused } = options;
  let clicked: Place | null = null;
  let finished: Promise<unknown> = Promise.resolve();
  api.addEvent(api.Event.CellPointerDown, ({ row, column }) => {
    clicked = { row, column };
  });
  for (const direction of ['ascending', 'descending'] as const)
    for (const menu of ['contextMenu.mainArea', 'contextMenu.colHeader']) {
      const sort = async () => {
        const place = menu === 'contextMenu.mainArea' ? clicked : null;
        const problem = await sortTable(injector, direction === 'descending', options, place);
        if (problem) onRefused(problem);
      };
      const action = () => {
        const sorting = sort();
        finished = Promise.allSettled([finished, sorting]);
        return sorting;
      };
      api
        .createMenu({ id: `sort-${direction}-${menu}`, title: texts[direction], action })
        .appendTo([menu, 'contextMenu.data']);
    }
  return () => finished;
}

/** `clicked` is the cell with the menu. If it is in a larger selection, for example after pasting, it chooses the column. */
export async function sortTable(
  injector: Injector,
  isDescending: boolean,
  { isEditable, keepsResults }: SortConditions,
  clicked: Place | null = null,
): Promise<SortProblem | null> {
  const units = injector.get(IUniverInstanceService);
  const commands = injector.get(ICommandService);
  const resources = injector.get(IResourceLoaderService);
  const { range: selected, primary } = injector.get(SheetsSelectionsService).getCurrentLastSelection() ?? {};
  const shown = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
  if (!shown || !selected) return 'noTable';
  const [unitId, subUnitId] = [shown.getUnitId(), shown.getActiveSheet().getSheetId()];
  const isSelected = ({ row, column }: Place) =>
    Rectangle.contains(selected, { startRow: row, endRow: row, startColumn: column, endColumn: column });
  const column = clicked && isSelected(clicked) ? clicked.column : (primary?.actualColumn ?? selected.startColumn);

  for (;;) {
    const workbook = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getSheetBySheetId(subUnitId);
    // The user has left the sheet while the results were checked.
    if (!workbook) return 'closed';
    // Somebody else has deleted the tab.
    if (!sheet) return null;
    if (!isEditable()) return 'readOnly';
    const sorting = planSorting(injector, workbook, sheet, { selected, column, isDescending });
    if (!sorting || typeof sorting === 'string') return sorting;
    let isEdited = false;
    const edits = commands.onCommandExecuted(({ type }, options) => {
      isEdited ||= type === CommandType.MUTATION && !options?.onlyLocal;
    });
    const snapshot = resources.saveUnit(unitId) as unknown as WorkbookSnapshot;
    const isKept = !hasFormulas(snapshot) || (await keepsResults(snapshot, { sheetId: subUnitId, ...sorting }));
    edits.dispose();
    // The user may have typed meanwhile, or a newer version may have appeared.
    if (isEdited || units.getUnit(unitId) !== workbook || !isEditable()) continue;
    if (isKept === null) return 'notCalculated';
    if (!isKept) return 'dependsOnOrder';

    const { range, order } = sorting;
    commands.syncExecuteCommand(ReorderRangeCommand.id, { unitId, subUnitId, range, order });
    // The column can have several sections, so show which of them was sorted.
    if (selected.rangeType === RANGE_TYPE.COLUMN) {
      const primary = getPrimaryForRange({ ...range, startColumn: column }, sheet);
      const selections = [{ range, primary, style: null }];
      commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId, subUnitId, selections });
    }
    return null;
  }
}

/** Returns null if the rows are sorted already. */
function planSorting(
  injector: Injector,
  workbook: Workbook,
  sheet: Worksheet,
  { selected, column, isDescending }: { selected: IRange; column: number; isDescending: boolean },
): Pick<Sorting, 'range' | 'order'> | SortProblem | null {
  const table = findTable(sheet, formulaReader(injector, sheet), selected, column);
  const { items, balances } = itemsWithBalances(injector, sheet, table.items);
  const rows = table.rows.filter((row) => contains([items.startRow, items.endRow], [row, row]));
  const isMerged = (within: IRange) => sheet.getMergeData().some((merge) => Rectangle.intersects(merge, within));
  // A section with a single item is sorted already.
  const isSorted = rows.length === 1 && table.range.endRow > table.range.startRow;
  if (rows.length < 2) return isMerged(table.range) ? 'mergedCells' : isSorted ? null : 'noTable';
  if (table.isUnclear) return 'besideGap';
  if (isMerged(items)) return 'mergedCells';
  if (balances.some((balance) => balance.column === column)) return 'byBalance';
  const sorted = sortedRows(rows, (row) => valueIn(sheet.getCellRaw(row, column)), isDescending);
  const order = Object.fromEntries(rows.map((row, index) => [row, sorted[index] ?? row]));
  if (balances.some(({ canBeSorted }) => !canBeSorted) || splitsRanges(injector, workbook, sheet, items, order))
    return 'dependsOnOrder';
  return { range: items, order };
}

interface Table {
  range: IRange;
  /** The visible rows with items. */
  rows: readonly number[];
  /** The cells that are sorted. */
  items: IRange;
  /** Whether cells behind an empty column could belong to the items, too. */
  isUnclear: boolean;
}

/** `known` are the columns that belong to the table although there are empty ones between them. */
function findTable(
  sheet: Worksheet,
  formulaAt: FormulaAt,
  selected: IRange,
  column: number,
  known: Span = selected.rangeType === RANGE_TYPE.COLUMN
    ? [selected.startColumn, selected.endColumn]
    : [column, column],
): Table {
  const range = tableRange(sheet, selected, column, known);
  // A first column that numbers the rows stays where it is, so that it still counts from 1.
  const first = range.startColumn;
  const isNumbering = (row: number, column: number) =>
    column === first && first < range.endColumn && countsOn(formulaAt(row, column), columnName(first), row);
  const rows = itemRows(
    sheet,
    range,
    (row, column) => (isNumbering(row, column) ? '' : formulaAt(row, column)),
    selected,
  );
  const columns: Span = [first, range.endColumn];
  const [start, endColumn] = linkedColumns(formulaAt, rows, columns, sheet.getLastColumnWithContent());
  // Selected cells are sorted alone, even if they are calculated with others on their left.
  if (tableRange(sheet, selected, start).startColumn < first)
    return findTable(sheet, formulaAt, selected, start, [start, start]);
  const isChosen = range === selected;
  // Ctrl+A selects the cells up to the next empty column.
  const endsAtGap = !isChosen || Rectangle.equals(expandTable(sheet, selected), selected);
  const across = endsAtGap ? columnsAcrossGaps(sheet, formulaAt, rows, [start, endColumn]) : null;
  if (across && !contains([start, endColumn], across.columns)) {
    const [startColumn, endColumn] = across.columns;
    const wider = isChosen ? { ...selected, startColumn, endColumn } : selected;
    return findTable(sheet, formulaAt, wider, column, across.columns);
  }
  const startColumn = rows.some((row) => isNumbering(row, first)) ? first + 1 : first;
  const items = { startRow: rows[0] ?? 0, endRow: rows.at(-1) ?? 0, startColumn, endColumn };
  return { range, rows, items, isUnclear: !isChosen && Boolean(across?.isUnclear) };
}

/**
 * Returns whether the formula adds 1 to the cell above, such as =A2+1, =IF(B3="","",A2+1) or =MAX(A$2:A2)+1, or counts the
 * rows up to its own, such as =COUNTA(B$2:B3). A total doesn't include its own row.
 */
function countsOn(formula: string, column: string, row: number): boolean {
  const addsOne = new RegExp(`(?<![\\p{L}\\d!])\\$?${column}${row}\\)?\\+1(?![\\d.])`, 'iu');
  const countsRows = new RegExp(`(?:COUNTA?|ROWS|SUBTOTAL)\\([^()]*\\$\\d+:\\$?[A-Z]{1,3}${row + 1}\\)`, 'iu');
  return addsOne.test(formula) || countsRows.test(formula);
}

/** The text of a cell with several lines or formats is in `p`, and its `v` is empty. */
function valueIn(cell: Nullable<ICellData>): ICellData['v'] {
  return cell?.p ? extractPureTextFromCell(cell) : cell?.v;
}

/** Several selected rows are sorted alone. Otherwise, the table ends at the next empty row and column. */
function tableRange(
  sheet: Worksheet,
  selected: IRange,
  column: number,
  [startColumn, endColumn]: Span = [column, column],
): IRange {
  const last = sheet.getLastRowWithContent();
  const isPart = selected.endRow > selected.startRow && selected.endRow <= last;
  if (isPart && selected.endColumn > selected.startColumn) return selected;
  let row = selected.startRow;
  while (row < last && valueIn(sheet.getCellRaw(row, column)) == null) row += 1;
  const table = expandTable(sheet, { startRow: row, endRow: row, startColumn, endColumn });
  return isPart ? { ...table, startRow: selected.startRow, endRow: selected.endRow } : table;
}

function expandTable(sheet: Worksheet, range: IRange): IRange {
  return expandToContinuousRange(range, { left: true, right: true, up: true, down: true }, sheet);
}

/** Returns the rows between the heading and the totals, or those of one section between its title and subtotal. */
function itemRows(sheet: Worksheet, range: IRange, formulaAt: FormulaAt, selected: IRange): number[] {
  const { startRow, endRow } = range;
  const columns = columnsOf(range).filter((column) =>
    indexesFrom(startRow, endRow).some((row) => valueIn(sheet.getCellRaw(row, column)) != null),
  );
  const isText = (row: number, column: number) =>
    typeof valueIn(sheet.getCellRaw(row, column)) === 'string' || isHeadingNumber(sheet, row, column);
  const isEmpty = (row: number, column: number) => valueIn(sheet.getCellRaw(row, column)) == null;
  const isMerged = (row: number) => columns.some((column) => sheet.getMergedCell(row, column));
  const rowsOfRange = indexesFrom(startRow, endRow);
  // Some amounts have no result yet, or an error because a price is unknown.
  const isNumber = (row: number, column: number) =>
    formulaAt(row, column) !== '' || (!isText(row, column) && !isEmpty(row, column));
  const lastNumbers = new Map(columns.map((column) => [column, rowsOfRange.findLast((row) => isNumber(row, column))]));
  const hasNumberBelow = (row: number, column: number) => row < (lastNumbers.get(column) ?? row);
  const isChosen = selected.startRow < selected.endRow && selected.endRow === endRow;
  // No number tells the heading of an address list from its items. Almost all lists with several columns have one, and users
  // who select the rows can sort the others.
  const isTextList =
    !isChosen &&
    columns.length > 1 &&
    rowsOfRange.every((row) => columns.every((column) => isText(row, column) || isEmpty(row, column)));
  const hasAmount = (row: number) =>
    columns.some(
      (column) => typeof valueIn(sheet.getCellRaw(row, column)) === 'number' && !isNumberedColumn(sheet, row, column),
    );
  const isHeading = (row: number) =>
    row < endRow &&
    (isBoldHeading(sheet, row, columns) ||
      (namesAllColumns(sheet, row, columns) && hasAmount(row + 1)) ||
      (isTextList && columns.every((column) => isText(row, column))) ||
      (columns.every((column) => isText(row, column) || isEmpty(row, column)) &&
        columns.some((column) => isText(row, column) && hasNumberBelow(row, column))));
  // Titles above the heading are often merged, or have only one text.
  let first = Math.max(startRow, sheet.getFreeze().startRow);
  while (first < endRow && isMerged(first)) first += 1;
  const cellsIn = (row: number) => columns.filter((column) => !isEmpty(row, column)).length;
  const hasOnlyNames = (row: number, within = columns) =>
    within.every((column) => {
      const value = valueIn(sheet.getCellRaw(row, column));
      return typeof value !== 'number' || isText(row, column) || isYear(value);
    });
  // The date or an exchange rate is often directly above the heading, in a row with fewer cells. Years are often above
  // "Budget" and "Expenses".
  const isAboveHeading = (row: number) => !isHeading(row) && (cellsIn(row) < cellsIn(row + 1) || hasOnlyNames(row));
  // The units can be in a second row, for example "(m²)" and "(won)".
  const continuesHeading = (row: number) => {
    const filled = columns.filter((column) => !isEmpty(row, column));
    const isAboveNumbers =
      filled.length > 0 && filled.every((column) => isText(row, column) && hasNumberBelow(row, column));
    return row < endRow && (isAboveNumbers || (isBoldHeading(sheet, row, columns) && !hasAmount(row)));
  };
  const hasOneText = (row: number) => cellsIn(row) === 1;
  let heading = first;
  while (heading < endRow && (hasOneText(heading) || isAboveHeading(heading))) heading += 1;
  if (isHeading(heading)) first = heading;
  if (isHeading(first) && sheet.getFreeze().startRow !== first) first += 1;
  while (continuesHeading(first)) first += 1;
  // The heading can have a second row, with the days below their weekdays.
  const days = columns.filter((column) => isNumberedColumn(sheet, first, column));
  if (days.length >= MIN_DAYS && !hasAmount(first)) first += 1;
  let last = endRow;
  const totals = totalRows(formulaAt, columns, [first, endRow]);
  while (last > first && totals.has(last)) last -= 1;
  const valuesIn = (row: number) => columns.map((column) => valueIn(sheet.getCellRaw(row, column)));
  last = lastBeforeCopiedTotals(valuesIn, [first, last]);
  // If subtotals moved with the items, they would add up other rows than before.
  const [top, end] = [first, last];
  const rangesAt = (row: number) =>
    columns
      .flatMap((column) => rangesIn(formulaAt(row, column), columns))
      .filter(([from, to]) => from >= top && to <= end);
  const isAboveItems = (row: number) => rangesAt(row).some(([from]) => from > row);
  const copied = copiedSubtotals(valuesIn, [top, end]);
  const isSubtotal = (row: number) =>
    rangesAt(row).some(([from, to]) => from > row || to < row) ||
    copied.has(row) ||
    (totals.has(row) && hasSumName(valuesIn(row)));
  const subtotals = Array.from({ length: end - top + 1 }, (_, index) => top + index).filter(isSubtotal);
  let item = Math.max(selected.startRow, top);
  while (isAboveItems(item)) item += 1;
  const next = subtotals.find((row) => row >= item);
  const previous = subtotals.findLast((row) => row < item);
  if (next !== undefined) last = next - 1;
  if (previous !== undefined) {
    // A total above the table leaves out its heading.
    const below = rangesAt(previous).flatMap(([from]) => (from > previous ? from : []));
    first = below.length > 0 ? Math.min(...below) : previous + 1;
  }
  while (subtotals.length > 0 && first < last && hasOneText(first)) first += 1;
  // What the total below leaves out is another heading. Beside its text, it can contain the area of the room.
  const addedColumns = columns.filter((column) => rangesIn(formulaAt(last + 1, column), columns).length > 0);
  const added = addedColumns.flatMap((column) => rangesIn(formulaAt(last + 1, column), columns));
  const firstAdded = Math.min(...added.flatMap(([from]) => (from >= first && from <= last ? from : [])), last);
  while (added.length > 0 && first < firstAdded && hasOnlyNames(first, addedColumns)) first += 1;
  return indexesFrom(first, last).filter((row) => sheet.getRowVisible(row));
}

/**
 * Returns the rows that add up several others, and those that are based on such a total, for example the VAT. An item can read
 * another one, too, if both have the same price.
 */
function totalRows(formulaAt: FormulaAt, columns: readonly number[], [first, last]: Span): Set<number> {
  const totals = new Set<number>();
  for (let row = first; row <= last; row += 1) {
    const isTotal = columns.some((column) => {
      const above = referencesIn(formulaAt(row, column)).filter(
        ({ tab, rows, columns: [from] }) => tab === null && columns.includes(from) && rows[0] >= first && rows[1] < row,
      );
      const added = new Set(above.flatMap(({ columns: [from], rows }) => (from === column ? rows : [])));
      return added.size > 1 || above.some(({ isRange, rows }) => isRange || totals.has(rows[0]));
    });
    if (isTotal) totals.add(row);
  }
  return totals;
}

function columnsOf({ startColumn, endColumn }: IRange): number[] {
  return Array.from({ length: endColumn - startColumn + 1 }, (_, index) => startColumn + index);
}

/** Returns the first and the last row of each range that begins in these columns. A price list beside the table doesn't. */
function rangesIn(formula: string, columns: readonly number[]): Span[] {
  return referencesIn(formula)
    .filter((reference) => reference.isRange && reference.tab === null && columns.includes(reference.columns[0]))
    .map(({ rows }) => rows);
}

/** Numbers come before texts, and empty cells are always last. */
export function sortedRows(
  rows: readonly number[],
  valueAt: (row: number) => unknown,
  isDescending: boolean,
): number[] {
  const { compare } = new Intl.Collator(['ko', 'en'], { numeric: true });
  const direction = isDescending ? -1 : 1;
  const isEmpty = (value: unknown) => value === undefined || value === null || value === '';
  return rows.toSorted((rowA, rowB) => {
    const [a, b] = [valueAt(rowA), valueAt(rowB)];
    if (isEmpty(a) || isEmpty(b)) return Number(isEmpty(a)) - Number(isEmpty(b));
    if (typeof a === 'number' && typeof b === 'number') return direction * (a - b);
    if (typeof a === 'number' || typeof b === 'number') return direction * (typeof a === 'number' ? -1 : 1);
    return direction * compare(String(a), String(b));
  });
}
