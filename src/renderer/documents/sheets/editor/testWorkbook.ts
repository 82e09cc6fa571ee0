/** Opens workbooks in tests, with the editor's formulas and commands, but without its screen. */
import {
  AUTO_FILL_APPLY_TYPE,
  AutoFillCommand,
  type CalculationMode,
  FormulaDataModel,
  InsertColCommand,
  InsertRangeMoveDownCommand,
  InsertRowCommand,
  MoveColsCommand,
  MoveRangeCommand,
  MoveRowsCommand,
  RemoveColCommand,
  RemoveRowCommand,
  ReorderRangeCommand,
  SetRangeValuesCommand,
  SetStyleCommand,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  BooleanNumber,
  Direction,
  type ICellData,
  ICommandService,
  type Injector,
  type IRange,
  IUniverInstanceService,
  type IWorkbookData,
  type IWorksheetData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  RANGE_TYPE,
  RedoCommand,
  UndoCommand,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

/** The workbook has the id "w". The first tab is shown. */
export function openTestWorkbook(
  tabs: Record<string, Partial<IWorksheetData>>,
  formulaOptions?: { initialFormulaComputing: CalculationMode },
) {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  univer.registerPlugin(UniverSheetsPlugin);
  univer.registerPlugin(UniverFormulaEnginePlugin);
  univer.registerPlugin(UniverSheetsFormulaPlugin, formulaOptions);
  const sheets = Object.entries(tabs).map(([name, tab]) => [
    name,
    { id: name, name, rowCount: 9, columnCount: 9, ...tab },
  ]);
  const workbook = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, {
    id: 'w',
    sheetOrder: Object.keys(tabs),
    sheets: Object.fromEntries(sheets),
  });
  const injector = univer.__getInjector();
  injector.get(LifecycleService).stage = LifecycleStages.Rendered;
  injector.get(IUniverInstanceService).focusUnit('w');
  return { workbook, injector, commands: injector.get(ICommandService), close: () => univer.dispose() };
}

export type Value = string | number | null;
const toCell = (value: Value): ICellData => (String(value).startsWith('=') ? { f: String(value) } : { v: value });

/** Opens a workbook with these tabs and rows, and returns functions that edit the first tab like a user. */
export function openEditedWorkbook(tabs: Record<string, Value[][]>, prepare: (injector: Injector) => void) {
  const sheets = Object.entries(tabs).map(([name, rows]) => {
    const cellsOf = (row: Value[]) =>
      Object.fromEntries(row.flatMap((value, column) => (value === null ? [] : [[column, toCell(value)]])));
    const cellData = Object.fromEntries(rows.map((row, index) => [index, cellsOf(row)]));
    return [name, { rowCount: 200, columnCount: 40, cellData }];
  });
  const { workbook, injector, commands, close } = openTestWorkbook(Object.fromEntries(sheets));
  prepare(injector);
  const formulas = injector.get(FormulaDataModel);
  const [shown = ''] = Object.keys(tabs);
  const ids = { unitId: 'w', subUnitId: shown };
  const cell = (row: number, column = 0, endRow = row, endColumn = column) => ({
    startRow: row,
    startColumn: column,
    endRow,
    endColumn,
  });
  const wholeRows = (row: number, last = row) => ({ ...cell(row, 0, last, 39), rangeType: RANGE_TYPE.ROW });
  const wholeColumns = (column: number, last = column) => ({
    ...cell(0, column, 199, last),
    rangeType: RANGE_TYPE.COLUMN,
  });
  return {
    formula: (row: number, column = 0, tab = shown) => formulas.getFormulaStringByCell(row, column, tab, 'w') ?? null,
    value: (row: number, column = 0, tab = shown) =>
      workbook.getSheetBySheetId(tab)?.getCellRaw(row, column)?.v ?? null,
    write: (row: number, column: number, rows: Value[][]) =>
      commands.syncExecuteCommand(SetRangeValuesCommand.id, {
        ...ids,
        range: cell(row, column, row + rows.length - 1, column + (rows[0]?.length ?? 1) - 1),
        value: rows.map((values) => values.map(toCell)),
      }),
    makeBold: (range: IRange) =>
      commands.syncExecuteCommand(SetStyleCommand.id, {
        ...ids,
        range,
        style: { type: 'bl', value: BooleanNumber.TRUE },
      }),
    fillDown: (row: number, column: number, endRow: number) =>
      commands.executeCommand(AutoFillCommand.id, {
        ...ids,
        sourceRange: cell(row, column),
        targetRange: cell(row, column, endRow),
        applyType: AUTO_FILL_APPLY_TYPE.COPY,
      }),
    /** The target includes the source. */
    fill: (sourceRange: IRange, targetRange: IRange) =>
      commands.executeCommand(AutoFillCommand.id, { ...ids, sourceRange, targetRange }),
    dragRows: (from: number, to: number, last = from) => {
      const [fromRange, toRange] = [wholeRows(from, last), wholeRows(to, to + last - from)];
      return commands.executeCommand(MoveRowsCommand.id, { fromRange, toRange, range: fromRange });
    },
    dragColumn: (from: number, to: number, last = from) => {
      const [fromRange, toRange] = [wholeColumns(from, last), wholeColumns(to, to + last - from)];
      return commands.executeCommand(MoveColsCommand.id, { fromRange, toRange, range: fromRange });
    },
    cut: (from: IRange, to: IRange, fromSubUnitId = shown) =>
      commands.executeCommand(MoveRangeCommand.id, { fromRange: from, toRange: to, fromSubUnitId, toSubUnitId: shown }),
    insertRow: (row: number, last = row) =>
      commands.executeCommand(InsertRowCommand.id, { ...ids, range: wholeRows(row, last), direction: Direction.UP }),
    insertColumn: (column: number, last = column) =>
      commands.executeCommand(InsertColCommand.id, {
        ...ids,
        range: wholeColumns(column, last),
        direction: Direction.LEFT,
      }),
    insertCells: (range: IRange) => commands.executeCommand(InsertRangeMoveDownCommand.id, { range }),
    removeRow: (row: number, last = row) =>
      commands.executeCommand(RemoveRowCommand.id, { ...ids, range: wholeRows(row, last) }),
    removeColumn: (column: number, last = column) =>
      commands.executeCommand(RemoveColCommand.id, { ...ids, range: wholeColumns(column, last) }),
    reorder: (range: IRange, order: Record<number, number>) =>
      commands.executeCommand(ReorderRangeCommand.id, { ...ids, range, order }),
    cell,
    injector,
    undo: () => commands.syncExecuteCommand(UndoCommand.id),
    redo: () => commands.syncExecuteCommand(RedoCommand.id),
    close,
  };
}
