/**
 * Keeps totals complete when items are added or moved. If the user inserts a row above =SUM(E2:E9) and types a price, the
 * range still ends with the row above, so the total would miss that price without any warning. The same happens to a new
 * first row, and to rows that are moved to the first or last place.
 */
import {
  AUTO_FILL_APPLY_TYPE,
  AUTO_FILL_HOOK_TYPE,
  COPY_TYPE,
  FormulaDataModel,
  IAutoFillService,
  type IMoveRangeCommandParams,
  type ISetRangeValuesCommandParams,
  ISheetClipboardService,
  type ISheetDiscreteRangeLocation,
  MoveRangeCommand,
  MoveRowsCommand,
  SetRangeValuesCommand,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  Direction,
  type ICellData,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  isFormulaString,
  isNullCell,
  type Nullable,
  ObjectMatrix,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import { PASTES_WITHOUT_VALUES } from './pastedCells.ts';

/** Indexes start at 0. */
type Rows = readonly [first: number, last: number];

export function addNewRowsToTotals(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const formulas = injector.get(FormulaDataModel);
  const none = { redos: [], undos: [] };
  /** The cell that the user is filling. If it has an amount already, the user may have left it out of the total. */
  let filled: { row: number; column: number } | null = null;

  const currentSheet = () => units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();

  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetRangeValuesCommand.id) return;
    const { range } = params as ISetRangeValuesCommandParams;
    filled = null;
    if (!range || range.startRow !== range.endRow || range.startColumn !== range.endColumn) return;
    const { startRow: row, startColumn: column } = range;
    if (!hasAmount(currentSheet()?.getCellRaw(row, column))) filled = { row, column };
  });

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      const sheet = currentSheet();
      if (!sheet) return none;
      if (id === MoveRowsCommand.id || id === MoveRangeCommand.id)
        return totalsAfterMove(sheet, params as IMoveRangeCommandParams, id === MoveRowsCommand.id);
      if (id !== SetRangeValuesCommand.id || !filled) return none;
      const { row, column } = filled;
      filled = null;
      const added = sheet.getCellRaw(row, column);
      if (!hasAmount(added) || readsOtherRows(added?.f ?? '', { row, column })) return none;
      return changeFormulas(sheet, totalsWithRows(sheet, column, [row, row]));
    },
  });

  // The amounts of a new row, such as =C9*D9, are usually filled down or copied from the row above.
  injector.get(IAutoFillService).addHook({
    id: 'add-filled-rows-to-totals',
    type: AUTO_FILL_HOOK_TYPE.APPEND,
    onFillData: ({ source, target, ...ids }, direction, applyType) =>
      direction === Direction.DOWN && applyType !== AUTO_FILL_APPLY_TYPE.ONLY_FORMAT
        ? totalsWithCopies({ ...ids, range: source }, { ...ids, range: target })
        : none,
  });
  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'add-pasted-rows-to-totals',
    onPasteCells: (from, to, cells, { copyType, pasteType }) =>
      copyType !== COPY_TYPE.CUT && !PASTES_WITHOUT_VALUES.includes(pasteType)
        ? totalsWithCopies(from, to, cells)
        : none,
    onPastePlainText({ range, ...ids }, text) {
      if (isFormulaString(text)) return none;
      // The editor writes the text only into the first selected cell.
      return totalsWithCopies(null, { ...ids, range: { rows: range.rows.slice(0, 1), cols: range.cols.slice(0, 1) } });
    },
  });

  /**
   * Adds the copies of cells to the totals. Call it before the copies are written. `from` is null if they come from another
   * program.
   */
  function totalsWithCopies(
    from: ISheetDiscreteRangeLocation | null,
    to: ISheetDiscreteRangeLocation,
    cells?: ObjectMatrix<ICellData>,
  ) {
    const sheet = units.getUnit<Workbook>(to.unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(to.subUnitId);
    const { rows, cols } = to.range;
    const [first, last] = [rows[0], rows.at(-1)];
    if (!sheet || first === undefined || last === undefined) return none;
    const changes = cols.flatMap((column, index) => {
      if (rows.some((row) => hasAmount(sheet.getCellRaw(row, column)))) return [];
      if (from ? includesCopyOfTotal(from, index) : cells && includesPastedTotal(cells, index)) return [];
      return totalsWithRows(sheet, column, [first, last]);
    });
    return changeFormulas(sheet, changes);
  }

  function includesCopyOfTotal({ unitId, subUnitId, range }: ISheetDiscreteRangeLocation, index: number): boolean {
    // A copy can be pasted into several columns at once.
    const column = range.cols[index % range.cols.length] ?? 0;
    return range.rows.some((row) =>
      readsOtherRows(formulas.getFormulaStringByCell(row, column, subUnitId, unitId) ?? '', { row, column }),
    );
  }

  function formulaIn(sheet: Worksheet, row: number, column: number): string {
    return formulas.getFormulaStringByCell(row, column, sheet.getSheetId(), sheet.getUnitId()) ?? '';
  }

  /**
   * Returns the totals that have to include these rows of a column, with their new formulas. The rows are either next to the
   * items, or only empty cells are between them.
   */
  function totalsWithRows(sheet: Worksheet, column: number, [first, last]: Rows): Total[] {
    const end = sheet.getLastRowWithContent();
    const cellAt = (row: number) => sheet.getCellRaw(row, column);
    let above = first - 1;
    while (above >= 0 && !hasAmount(cellAt(above))) above -= 1;
    let below = last + 1;
    while (below <= end && !hasAmount(cellAt(below))) below += 1;
    const totals: Total[] = [];
    for (let row = below; row <= end; row += 1) {
      const formula = formulaIn(sheet, row, column);
      // In =SUM(E2:E7)-E8, the last cell is a discount, not an item.
      if (readsCell(formula, column, [first, last])) return [];
      if (formula) totals.push({ row, column, formula });
    }

    const addLast = (formula: string) => withNewRow(formula, { row: first, column, above, last });
    const isAboveTotal = totals[0]?.row === below && addLast(totals[0].formula) !== totals[0].formula;
    if (isAboveTotal) return changed(totals, addLast);

    // The first items are below a heading, or below the subtotal and the title of another section.
    let heading = first - 1;
    while (heading > above && isNullCell(cellAt(heading))) heading -= 1;
    const isBelowSubtotal =
      above < first - 1 && readsOtherRows(formulaIn(sheet, above, column), { row: above, column });
    if (heading === above && !isBelowSubtotal) return [];
    let items = last + 1;
    while (items < below && isNullCell(cellAt(items))) items += 1;
    return changed(totals, (formula) =>
      resizeRanges(formula, column, ([from, to]) => [from > last && from <= items ? first : from, to]),
    );
  }

  /**
   * The editor makes a range shorter if its first or last row is moved, even if the row stays in the table. It also loses
   * the last item if a row is dragged above it from another table. Call this before the rows are moved.
   */
  function totalsAfterMove(sheet: Worksheet, params: IMoveRangeCommandParams, areWholeRows: boolean) {
    const { fromRange, toRange, fromSubUnitId = sheet.getSheetId(), toSubUnitId = fromSubUnitId } = params;
    if (fromSubUnitId !== sheet.getSheetId() || toSubUnitId !== fromSubUnitId) return none;
    if (!areWholeRows && fromRange.startColumn !== toRange.startColumn) return none;
    const from: Rows = [fromRange.startRow, fromRange.endRow];
    // Whole rows are inserted before the target row. Cells replace the target cells.
    const to: Rows = [toRange.startRow, areWholeRows ? toRange.startRow - 1 : toRange.endRow];
    const affected: Rows = [Math.min(from[0], to[0]), Math.max(from[1], to[1])];
    const extended = new Map<number, Total[]>();
    const changes: Total[] = [];
    const cells = formulas.getSheetFormulaData(sheet.getUnitId(), sheet.getSheetId());
    new ObjectMatrix(cells ?? {}).forValue((row, column) => {
      if (!areWholeRows && contains(affected, [row, row])) return;
      const formula = formulaIn(sheet, row, column);
      // The editor updates these references.
      if (readsCell(formula, null, affected)) return;
      const ranges = rangesIn(formula).filter((rows) => rows[0] <= affected[1] && rows[1] >= affected[0]);
      const isOfTable = ranges.length > 0 && ranges.every((rows) => contains(rows, from) && !contains(from, rows));
      const isMovedColumn = areWholeRows || (column >= fromRange.startColumn && column <= fromRange.endColumn);
      if (isMovedColumn && !extended.has(column)) extended.set(column, totalsWithMovedRows(sheet, column, from, to));
      const longer = extended.get(column)?.find((total) => total.row === row);
      if (longer && (isOfTable || !areWholeRows)) changes.push(longer);
      else if (areWholeRows && ranges.length > 0)
        changes.push({ row, column, formula: mapRanges(formula, (rows) => rowsAfterMove(rows, from, to[0])) });
      else if (isOfTable && ranges.every((rows) => contains(rows, to))) changes.push({ row, column, formula });
    });
    return changeFormulas(sheet, changes, (row) => (areWholeRows ? rowsAfterMove([row, row], from, to[0])[0] : row));
  }

  function totalsWithMovedRows(sheet: Worksheet, column: number, from: Rows, to: Rows): Total[] {
    for (let row = to[0]; row <= to[1]; row += 1) if (hasAmount(sheet.getCellRaw(row, column))) return [];
    for (let row = from[0]; row <= from[1]; row += 1)
      if (readsOtherRows(formulaIn(sheet, row, column), { row, column })) return [];
    return totalsWithRows(sheet, column, to);
  }
}

/** Returns the new rows of a range after the rows `from` were dragged above the row `target`. */
function rowsAfterMove(rows: Rows, from: Rows, target: number): Rows {
  const count = from[1] - from[0] + 1;
  const place = target > from[0] ? Math.max(from[0], target - count) : target;
  if (contains(from, rows)) return [rows[0] + place - from[0], rows[1] + place - from[0]];
  const movedAbove = (row: number) => Math.min(Math.max(row - from[0], 0), count);
  const [first, last] = [rows[0] - movedAbove(rows[0]), rows[1] - movedAbove(rows[1] + 1)];
  // At the edge of a table, only its own rows stay in the range.
  const isInside = contains(rows, from) ? place >= first && place <= last + 1 : place > first && place <= last;
  if (isInside) return [first, last + count];
  return place <= first ? [first + count, last + count] : [first, last];
}

function contains(outer: Rows, inner: Rows): boolean {
  return outer[0] <= inner[0] && outer[1] >= inner[1];
}

interface Total {
  row: number;
  column: number;
  formula: string;
}

function changed(totals: readonly Total[], change: (formula: string) => string): Total[] {
  return totals.flatMap((total) => {
    const formula = change(total.formula);
    return formula === total.formula ? [] : [{ ...total, formula }];
  });
}

/** Call it before the cells are moved. `rowAfter` returns the row of a total when the change is executed. */
function changeFormulas(sheet: Worksheet, totals: readonly Total[], rowAfter = (row: number) => row) {
  const [unitId, subUnitId] = [sheet.getUnitId(), sheet.getSheetId()];
  const setCell = ({ row, column }: Total, cell: ICellData) => ({
    id: SetRangeValuesMutation.id,
    params: { unitId, subUnitId, cellValue: { [row]: { [column]: cell } } },
  });
  return {
    redos: totals.map((total) => setCell({ ...total, row: rowAfter(total.row) }, { f: total.formula, si: null })),
    undos: totals.map((total) => {
      const { f = null, si = null, v = null } = sheet.getCellRaw(total.row, total.column) ?? {};
      return setCell(total, { f, si, v });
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

/**
 * Extends the ranges that end in the row `above` the new rows or in the empty rows between, if one of them is in their
 * column.
 */
export function withNewRow(
  total: string,
  { row, column, above = row - 1, last = row }: { row: number; column: number; above?: number; last?: number },
): string {
  return resizeRanges(total, column, ([from, to]) => [from, to >= above && to < row ? last : to]);
}

/** A range of this tab. */
const RANGE = /(?<![\p{L}\d_.$!'])(\$?([A-Z]{1,3})\$?)(\d+)(:\$?([A-Z]{1,3})\$?)(\d+)(?!\d)/giu;

/** Changes the rows of all ranges, but only if a range of this column changes. */
function resizeRanges(formula: string, column: number, resize: (rows: Rows) => Rows): string {
  const name = columnName(column);
  let isOfColumn = false;
  // Resize the ranges of other columns too: SUMIFS and SUMPRODUCT return #VALUE! if their ranges differ in length.
  const resized = mapRanges(formula, (rows, names) => {
    const result = resize(rows);
    const isResized = result[0] !== rows[0] || result[1] !== rows[1];
    if (isResized && names.every((one) => one.toUpperCase() === name)) isOfColumn = true;
    return result;
  });
  return isOfColumn ? resized : formula;
}

function mapRanges(formula: string, map: (rows: Rows, columns: readonly string[]) => Rows): string {
  return formula.replace(RANGE, (_range, start, startName, from, end, endName, to) => {
    const [first, last] = map([Number(from) - 1, Number(to) - 1], [startName, endName]);
    return `${start}${first + 1}${end}${last + 1}`;
  });
}

function rangesIn(formula: string): Rows[] {
  return [...formula.matchAll(RANGE)].map(([, , , from, , , to]) => [Number(from) - 1, Number(to) - 1]);
}

/**
 * Returns whether the formula reads one of these cells alone, not as part of a range. If `column` is null, it can be in any
 * column.
 */
function readsCell(formula: string, column: number | null, [first, last]: Rows): boolean {
  const cells = formula
    .replace(OTHER_TAB, '')
    .replace(RANGE, '')
    .matchAll(/\$?([A-Z]{1,3})\$?(\d+)/gi);
  return [...cells].some(
    ([, name, row]) =>
      (column === null || name?.toUpperCase() === columnName(column)) && Number(row) > first && Number(row) <= last + 1,
  );
}

/** A cell or range of another tab, such as the sum of a room in =Kitchen!E20. */
const OTHER_TAB = /(?:'(?:[^']|'')+'|[\p{L}\d_.]+)!\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?/giu;

/**
 * Returns whether the formula is a total, a subtotal or a tax, not an item of the table. An item can also read a fixed cell,
 * such as the exchange rate in =C10*$H$1, and other tabs.
 */
export function readsOtherRows(formula: string, { row, column }: { row: number; column: number }): boolean {
  const name = columnName(column);
  const read = [...formula.replace(OTHER_TAB, '').matchAll(/\$?([A-Z]{1,3})(\$?)(\d+)/gi)];
  const others = read.filter(([, , , number]) => Number(number) !== row + 1);
  const areFixed = others.every(([, letters, dollar]) => dollar && letters?.toUpperCase() !== name);
  return others.length > 0 && (others.length === read.length || !areFixed);
}
