import {
  AUTO_FILL_APPLY_TYPE,
  AutoFillCommand,
  COPY_TYPE,
  type ISheetClipboardHook,
  ISheetClipboardService,
  MoveRangeCommand,
  MoveRowsCommand,
  PREDEFINED_HOOK_NAME,
  SetRangeValuesCommand,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  ICommandService,
  IUniverInstanceService,
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  ObjectMatrix,
  RANGE_TYPE,
  UndoCommand,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { addNewRowsToTotals, readsOtherRows, withNewRow } from './growingTotals.ts';

/** Opens a sheet with these cells in column A, and returns the total of that column after each step. */
function openColumn(cells: readonly (string | number | null)[]) {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  univer.registerPlugin(UniverSheetsPlugin);
  univer.registerPlugin(UniverFormulaEnginePlugin);
  univer.registerPlugin(UniverSheetsFormulaPlugin);
  const toCell = (value: string | number) => (String(value).startsWith('=') ? { f: String(value) } : { v: value });
  const cellData = Object.fromEntries(
    cells.flatMap((value, row) => (value === null ? [] : [[row, { 0: toCell(value) }]])),
  );
  const workbook = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, {
    id: 'w',
    sheetOrder: ['s'],
    sheets: { s: { id: 's', rowCount: 20, columnCount: 9, cellData } },
  });
  const injector = univer.__getInjector();
  injector.get(LifecycleService).stage = LifecycleStages.Rendered;
  injector.get(IUniverInstanceService).focusUnit('w');
  const addClipboardHook = vi.fn<(hook: ISheetClipboardHook) => void>();
  injector.add([ISheetClipboardService, { useValue: { addClipboardHook } as never }]);
  addNewRowsToTotals(injector);
  const commands = injector.get(ICommandService);
  const row = (index: number) => ({ startRow: index, endRow: index, startColumn: 0, endColumn: 0 });
  const ids = { unitId: 'w', subUnitId: 's' };
  return {
    commands,
    row,
    ids,
    hook: () => addClipboardHook.mock.lastCall?.[0],
    total: () => workbook.getSheetBySheetId('s')?.getCellRaw(cells.length - 1, 0)?.f,
    allFormulas: () =>
      cells
        .map((_, index) => workbook.getSheetBySheetId('s')?.getCellRaw(index, 0)?.f)
        .filter(Boolean)
        .join(' '),
    type: (index: number, value: string | number) =>
      commands.syncExecuteCommand(SetRangeValuesCommand.id, { ...ids, range: row(index), value: toCell(value) }),
    undo: () => commands.syncExecuteCommand(UndoCommand.id),
    close: () => univer.dispose(),
  };
}

const place = (...rows: number[]) => ({ unitId: 'w', subUnitId: 's', range: { rows, cols: [0] } });
const PASTE = { pasteType: PREDEFINED_HOOK_NAME.DEFAULT_PASTE, copyType: COPY_TYPE.COPY };

test('adds cells that are filled down or pasted to the total below them', async () => {
  const { commands, row, ids, hook, total, undo, close } = openColumn([5, 7, null, '=SUM(A1:A2)']);
  const fill = { sourceRange: row(1), targetRange: { ...row(1), endRow: 2 }, applyType: AUTO_FILL_APPLY_TYPE.COPY };
  await commands.executeCommand(AutoFillCommand.id, { ...ids, ...fill });
  expect(total()).toBe('=SUM(A1:A3)');
  undo();
  expect(total()).toBe('=SUM(A1:A2)');
  const pastes = [
    hook()?.onPasteCells?.(place(1), place(2), new ObjectMatrix(), PASTE),
    hook()?.onPasteCells?.(null, place(2), new ObjectMatrix(), PASTE),
    hook()?.onPastePlainText?.(place(2), '12,500', PASTE),
  ];
  for (const pasted of pastes)
    expect(pasted?.redos.map(({ params }) => params)).toMatchObject([
      { cellValue: { 3: { 0: { f: '=SUM(A1:A3)' } } } },
    ]);
  close();
});

test.each<[string, (string | number | null)[], [row: number, value: string | number][], string]>([
  ['one new last row', [5, 7, null, '=SUM(A1:A2)'], [[2, 8]], '=SUM(A1:A3)'],
  ['an item with a formula', [5, 7, null, '=SUM(A1:A2)'], [[2, '=B3*2']], '=SUM(A1:A3)'],
  [
    'new last rows from top to bottom',
    [5, null, null, null, '=SUM(A1:A1)'],
    [
      [1, 8],
      [2, 9],
      [3, 1],
    ],
    '=SUM(A1:A4)',
  ],
  [
    'new last rows from bottom to top',
    [5, null, null, '=SUM(A1:A1)'],
    [
      [2, 8],
      [1, 9],
    ],
    '=SUM(A1:A3)',
  ],
  ['a row below a price without a number', [5, 'TBD', null, '=SUM(A1:A1)'], [[2, 8]], '=SUM(A1:A3)'],
  [
    'new first rows',
    ['Price', null, null, 5, '=SUM(A4:A4)'],
    [
      [1, 8],
      [2, 9],
    ],
    '=SUM(A2:A4)',
  ],
  ['the first row of a section', [5, '=SUM(A1:A1)', null, null, 7, '=SUM(A5:A5)'], [[3, 8]], '=SUM(A4:A5)'],
  ['no year above the heading', ['Estimate', null, 'Price', 5, '=SUM(A4:A4)'], [[1, 2026]], '=SUM(A4:A4)'],
  ['no year in the heading', [null, 5, '=SUM(A2:A2)'], [[0, 2026]], '=SUM(A2:A2)'],
  ['no discount', [5, null, '=SUM(A1:A1)-A2'], [[1, 1]], '=SUM(A1:A1)-A2'],
  ['no subtotal', [5, null, null, '=SUM(A1:A1)'], [[2, '=A1*0.1']], '=SUM(A1:A1)'],
  ['no row below an amount that was left out', [5, 3, null, '=SUM(A1:A1)'], [[2, 8]], '=SUM(A1:A1)'],
])('adds to the total: %s', (_name, cells, entries, expected) => {
  const { total, type, undo, close } = openColumn(cells);
  for (const [row, value] of entries) type(row, value);
  expect(total()).toBe(expected);
  for (const _entry of entries) undo();
  expect(total()).toBe(cells.at(-1));
  close();
});

test.each<[string, (string | number | null)[], from: number, to: number, string, string | null]>([
  // The last two columns are the totals after dragging a row, and after cutting and pasting its cells.
  ['the first item to the last place', ['Price', 5, 7, 9, null, '=SUM(A2:A4)'], 1, 4, '=SUM(A2:A4)', '=SUM(A2:A5)'],
  ['the last item to the first place', ['Price', null, 5, 7, 9, '=SUM(A3:A5)'], 4, 1, '=SUM(A2:A5)', '=SUM(A2:A5)'],
  ['the first item into the table', ['Price', 5, 7, null, 9, '=SUM(A2:A5)'], 1, 3, '=SUM(A2:A5)', '=SUM(A2:A5)'],
  ['the last item below an empty row', [5, 7, 9, null, null, '=SUM(A1:A3)'], 2, 4, '=SUM(A1:A4)', '=SUM(A1:A5)'],
  ['an item into another table', [5, 7, '=SUM(A1:A2)', 4, 3, '=SUM(A4:A5)'], 1, 4, '=SUM(A1:A1) =SUM(A3:A5)', null],
  ['an item back up', [5, 7, '=SUM(A1:A2)', 4, 3, '=SUM(A4:A5)'], 3, 1, '=SUM(A1:A3) =SUM(A5:A5)', null],
  ['an item above the heading', [1, 'Price', 5, 7, 9, '=SUM(A3:A5)'], 2, 0, '=SUM(A4:A5)', null],
])('keeps totals complete after moving %s', async (_name, cells, from, to, afterDrag, afterCut) => {
  for (const [id, expected] of [
    [MoveRowsCommand.id, afterDrag],
    [MoveRangeCommand.id, afterCut],
  ] as const) {
    if (expected === null) continue;
    const { commands, row, allFormulas, undo, close } = openColumn(cells);
    const before = allFormulas();
    const ranges = { fromRange: row(from), toRange: row(to) };
    const selected = { ...row(from), endColumn: 8, rangeType: RANGE_TYPE.ROW };
    await commands.executeCommand(id, { ...ranges, range: selected, fromSubUnitId: 's', toSubUnitId: 's' });
    expect(allFormulas()).toBe(expected);
    undo();
    expect(allFormulas()).toBe(before);
    close();
  }
});

test.each([
  [['Oak', 500], ['Ash', 500], '=SUM(A1:A3)'],
  [['Oak', 500], ['합계', 500], null],
  [['', 500], ['', '1,000'], ['', '1,500원'], null],
])('adds rows of other programs to the total, unless they end with their own: %j %j %j', (...args) => {
  const rows = args.filter((row) => Array.isArray(row));
  const { hook, close } = openColumn([5, ...rows.map(() => null), '=SUM(A1:A1)']);
  const cells = new ObjectMatrix<ICellData>();
  for (const [row, [name, price]] of rows.entries()) {
    cells.setValue(row, 0, { v: price });
    cells.setValue(row, 1, { v: name });
  }
  const pasted = hook()?.onPasteCells?.(null, place(...rows.map((_, row) => row + 1)), cells, PASTE);
  const expected = args.at(-1);
  expect(pasted?.redos.map(({ params }) => params)).toMatchObject(
    expected ? [{ cellValue: { [rows.length + 1]: { 0: { f: expected } } } }] : [],
  );
  close();
});

test.each([
  ['=SUM($E$2:$E$9)*1.1', '=C10*D10', '=SUM($E$2:$E$10)*1.1'],
  ['=SUMIFS(E2:E9,$B$2:$B$9,"Oak")', null, '=SUMIFS(E2:E10,$B$2:$B$10,"Oak")'],
  ['=SUM(E2:E9)', '=C10*$H$1', '=SUM(E2:E10)'],
  ['=SUM(E2:E9)', "=거실!E20+SUM('Bath 2'!E2:E9)", '=SUM(E2:E10)'],
  // These are no items of the table, or not the range above.
  ['=SUM(E2:E9)', '=SUM(E2:E9)*0.1', '=SUM(E2:E9)'],
  ['=SUM(E2:E9)', '=$D$8*0.1', '=SUM(E2:E9)'],
  ['=SUM(E2:E90)', null, '=SUM(E2:E90)'],
  ['=SUM(AE2:AE9)', null, '=SUM(AE2:AE9)'],
  ['=SUM(Sheet2!E2:E9)', null, '=SUM(Sheet2!E2:E9)'],
])('changes the total %s to fit a new row 10 with %s', (total, f, expected) => {
  const cell = { row: 9, column: 4 };
  expect(readsOtherRows(f ?? '', cell) ? total : withNewRow(total, cell)).toBe(expected);
});
