/** Opens workbooks in tests, with the editor's formulas and commands, but without its screen. */
import {
  type CalculationMode,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  IUniverInstanceService,
  type IWorkbookData,
  type IWorksheetData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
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
