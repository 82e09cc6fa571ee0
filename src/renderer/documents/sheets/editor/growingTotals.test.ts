import {
  AUTO_FILL_APPLY_TYPE,
  AutoFillCommand,
  COPY_TYPE,
  type ISheetClipboardHook,
  ISheetClipboardService,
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
  UndoCommand,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { addNewRowsToTotals, withNewRow } from './growingTotals.ts';

test.each<ICellData>([{ v: 8 }, { f: '=B3*2' }])('adds %o in an inserted row to the total below it', async (value) => {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  univer.registerPlugin(UniverSheetsPlugin);
  univer.registerPlugin(UniverFormulaEnginePlugin);
  univer.registerPlugin(UniverSheetsFormulaPlugin);
  const rows = [{ v: 5 }, { v: 7 }, null, { f: '=SUM(A1:A2)' }];
  const cellData = Object.fromEntries(rows.flatMap((cell, row) => (cell ? [[row, { 0: cell }]] : [])));
  const workbook = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, {
    id: 'w',
    sheetOrder: ['s'],
    sheets: { s: { id: 's', rowCount: 9, columnCount: 9, cellData } },
  });
  const injector = univer.__getInjector();
  injector.get(LifecycleService).stage = LifecycleStages.Rendered;
  injector.get(IUniverInstanceService).focusUnit('w');
  const addClipboardHook = vi.fn<(hook: ISheetClipboardHook) => void>();
  injector.add([ISheetClipboardService, { useValue: { addClipboardHook } as never }]);
  addNewRowsToTotals(injector);
  const commands = injector.get(ICommandService);
  const total = () => workbook.getSheetBySheetId('s')?.getCellRaw(3, 0)?.f;

  const range = { startRow: 2, endRow: 2, startColumn: 0, endColumn: 0 };
  commands.syncExecuteCommand(SetRangeValuesCommand.id, { unitId: 'w', subUnitId: 's', range, value });
  expect(total()).toBe('=SUM(A1:A3)');
  commands.syncExecuteCommand(UndoCommand.id);
  expect(total()).toBe('=SUM(A1:A2)');

  const row = (index: number) => ({ startRow: index, endRow: index, startColumn: 0, endColumn: 0 });
  const fill = { sourceRange: row(1), targetRange: { ...row(1), endRow: 2 }, applyType: AUTO_FILL_APPLY_TYPE.COPY };
  await commands.executeCommand(AutoFillCommand.id, { unitId: 'w', subUnitId: 's', ...fill });
  expect(total()).toBe('=SUM(A1:A3)');
  commands.syncExecuteCommand(UndoCommand.id);
  expect(total()).toBe('=SUM(A1:A2)');

  const place = (index: number) => ({ unitId: 'w', subUnitId: 's', range: { rows: [index], cols: [0] } });
  const hook = addClipboardHook.mock.lastCall?.[0];
  const payload = { pasteType: PREDEFINED_HOOK_NAME.DEFAULT_PASTE, copyType: COPY_TYPE.COPY };
  const pastes = [
    hook?.onPasteCells?.(place(1), place(2), new ObjectMatrix(), payload),
    hook?.onPasteCells?.(null, place(2), new ObjectMatrix(), payload),
    hook?.onPastePlainText?.(place(2), '12,500', payload),
  ];
  for (const pasted of pastes)
    expect(pasted?.redos.map(({ params }) => params)).toMatchObject([
      { cellValue: { 3: { 0: { f: '=SUM(A1:A3)' } } } },
    ]);
  univer.dispose();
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
  expect(withNewRow(total, { row: 9, column: 4, f })).toBe(expected);
});
