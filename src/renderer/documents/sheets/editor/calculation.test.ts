import {
  CalculationMode,
  SetFormulaCalculationResultMutation,
  SetRangeValuesMutation,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  ICommandService,
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { expect, test } from 'vitest';
import { dropResultsOfMovedFormulas, keepResultsOfUnknownFunctions, whenCalculated } from './calculation.ts';

test('keeps stored results of unknown functions if the user types before the first calculation ends', async () => {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  univer.registerPlugin(UniverSheetsPlugin);
  univer.registerPlugin(UniverFormulaEnginePlugin);
  univer.registerPlugin(UniverSheetsFormulaPlugin, { initialFormulaComputing: CalculationMode.FORCED });
  const cells = [{ v: 5 }, { f: '=OTHERPROGRAM(A1)', v: 7 }, { f: '=A1*2', v: 1 }];
  const workbook = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, {
    id: 'w',
    sheetOrder: ['s'],
    sheets: { s: { id: 's', rowCount: 9, columnCount: 9, cellData: { 0: { ...cells } } } },
  });
  const injector = univer.__getInjector();
  const shown = () => Object.values(workbook.save().sheets.s?.cellData?.[0] ?? {}).map((cell) => cell?.v);
  async function type(column: number, cell: ICellData): Promise<void> {
    const params = { unitId: 'w', subUnitId: 's', cellValue: { 0: { [column]: cell } } };
    injector.get(ICommandService).syncExecuteCommand(SetRangeValuesMutation.id, params);
    await whenCalculated(injector);
  }

  keepResultsOfUnknownFunctions(injector);
  injector.get(LifecycleService).stage = LifecycleStages.Rendered;
  await type(3, { f: '=TYPO()' });
  expect(shown()).toEqual([5, 7, 10, '#NAME?']);
  // The stored result belongs to the previous value of A1.
  await type(0, { v: 6 });
  expect(shown()).toEqual([6, '#NAME?', 12, '#NAME?']);

  // The user has inserted a column during the calculation, so the formula is no longer in this cell.
  dropResultsOfMovedFormulas(injector);
  const late = { unitData: { w: { s: { 0: { 0: { v: 99 }, 2: { v: 13 }, 4: { v: 99 } } } } }, unitOtherData: {} };
  injector.get(ICommandService).syncExecuteCommand(SetFormulaCalculationResultMutation.id, late);
  expect(shown()).toEqual([6, '#NAME?', 13, '#NAME?']);
  univer.dispose();
});
