/**
 * Adds a new last row of a table to the total below it. If the user inserts a row above =SUM(E2:E9) and types a price,
 * the range still ends with the row above, so the total would miss that price without any warning.
 */
import {
  AUTO_FILL_APPLY_TYPE,
  AUTO_FILL_HOOK_TYPE,
  COPY_TYPE,
  FormulaDataModel,
  IAutoFillService,
  type ISetRangeValuesCommandParams,
  ISheetClipboardService,
  type ISheetDiscreteRangeLocation,
  SetRangeValuesCommand,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  Direction,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  isFormulaString,
  isNullCell,
  type Nullable,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import { PASTES_WITHOUT_VALUES } from './pastedCells.ts';

export function addNewRowsToTotals(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const formulas = injector.get(FormulaDataModel);
  /** The cell that the user is filling. If it has a value already, the user may have left it out of the total. */
  let filled: { row: number; column: number } | null = null;

  const currentSheet = () => units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();

  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetRangeValuesCommand.id) return;
    const { range } = params as ISetRangeValuesCommandParams;
    filled = null;
    if (!range || range.startRow !== range.endRow || range.startColumn !== range.endColumn) return;
    const { startRow: row, startColumn: column } = range;
    if (isNullCell(currentSheet()?.getCellRaw(row, column))) filled = { row, column };
  });

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id }) {
      const none = { redos: [], undos: [] };
      const sheet = currentSheet();
      if (id !== SetRangeValuesCommand.id || !filled || !sheet) return none;
      const { row, column } = filled;
      filled = null;
      const added = sheet.getCellRaw(row, column);
      const [unitId, subUnitId] = [sheet.getUnitId(), sheet.getSheetId()];
      const formula = formulas.getFormulaStringByCell(row + 1, column, subUnitId, unitId);
      if (!formula || !(added?.f || added?.t === CellValueType.NUMBER)) return none;
      const longer = withNewRow(formula, { row, column, f: added.f });
      if (longer === formula) return none;
      return totalChange(sheet, { row: row + 1, column, formula: longer });
    },
  });

  // The amounts of a new row, such as =C9*D9, are usually filled down or copied from the row above.
  injector.get(IAutoFillService).addHook({
    id: 'add-filled-rows-to-totals',
    type: AUTO_FILL_HOOK_TYPE.APPEND,
    onFillData: ({ source, target, ...ids }, direction, applyType) =>
      direction === Direction.DOWN && applyType !== AUTO_FILL_APPLY_TYPE.ONLY_FORMAT
        ? totalsWithCopies({ ...ids, range: source }, { ...ids, range: target })
        : { redos: [], undos: [] },
  });
  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'add-pasted-rows-to-totals',
    onPasteCells: (from, to, _cells, { copyType, pasteType }) =>
      copyType !== COPY_TYPE.CUT && !PASTES_WITHOUT_VALUES.includes(pasteType)
        ? totalsWithCopies(from, to)
        : { redos: [], undos: [] },
    onPastePlainText({ range, ...ids }, text) {
      if (isFormulaString(text)) return { redos: [], undos: [] };
      // The editor writes the text only into the first selected cell.
      return totalsWithCopies(null, { ...ids, range: { rows: range.rows.slice(0, 1), cols: range.cols.slice(0, 1) } });
    },
  });

  /**
   * Adds the copies of cells to the totals below them. Call it before the copies are written. `from` is null if they come
   * from another program.
   */
  function totalsWithCopies(from: ISheetDiscreteRangeLocation | null, to: ISheetDiscreteRangeLocation) {
    const sheet = units.getUnit<Workbook>(to.unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(to.subUnitId);
    const { rows, cols } = to.range;
    const below = (rows.at(-1) ?? 0) + 1;
    // Tables of other programs often end with their own total, which has no formula here.
    if (!from && rows.length > 1) return { redos: [], undos: [] };
    const changes = cols.flatMap((column, index) => {
      const total = formulas.getFormulaStringByCell(below, column, to.subUnitId, to.unitId);
      if (!sheet || !total || !rows.every((row) => isNullCell(sheet.getCellRaw(row, column)))) return [];
      if (from && isCopyOfTotal(from, index)) return [];
      const formula = rows.reduce((longer, row) => withNewRow(longer, { row, column }), total);
      return formula === total ? [] : totalChange(sheet, { row: below, column, formula });
    });
    return { redos: changes.flatMap(({ redos }) => redos), undos: changes.flatMap(({ undos }) => undos) };
  }

  function isCopyOfTotal({ unitId, subUnitId, range }: ISheetDiscreteRangeLocation, index: number): boolean {
    const row = range.rows.at(-1) ?? 0;
    // A copy can be pasted into several columns at once.
    const column = range.cols[index % range.cols.length] ?? 0;
    return readsOtherRows(formulas.getFormulaStringByCell(row, column, subUnitId, unitId) ?? '', { row, column });
  }
}

function totalChange(sheet: Worksheet, { row, column, formula }: { row: number; column: number; formula: string }) {
  const { f = null, si = null, v = null } = sheet.getCellRaw(row, column) ?? {};
  const [unitId, subUnitId] = [sheet.getUnitId(), sheet.getSheetId()];
  const setTotal = (cell: object) => [
    { id: SetRangeValuesMutation.id, params: { unitId, subUnitId, cellValue: { [row]: { [column]: cell } } } },
  ];
  return { redos: setTotal({ f: formula, si: null }), undos: setTotal({ f, si, v }) };
}

/**
 * Extends the ranges that end right above the new row, if one of them is in the column of the new cell. Indexes start at 0,
 * so `row` is the number of the row above.
 */
export function withNewRow(
  total: string,
  { row, column, f }: { row: number; column: number; f?: Nullable<string> },
): string {
  if (readsOtherRows(f ?? '', { row, column })) return total;
  const name = columnName(column);
  const ranges = new RegExp(`(?<![\\p{L}\\d_.$!'])(\\$?([A-Z]+)\\$?\\d+:\\$?([A-Z]+)\\$?)${row}(?!\\d)`, 'giu');
  const isOfColumn = ([, , first, last]: RegExpExecArray) => [first, last].every((one) => one?.toUpperCase() === name);
  // Extend the ranges of other columns too: SUMIFS and SUMPRODUCT return #VALUE! if their ranges differ in length.
  return [...total.matchAll(ranges)].some(isOfColumn) ? total.replace(ranges, `$1${row + 1}`) : total;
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
