/**
 * Calculates all formulas of a workbook without an editor. If the user leaves a sheet right after typing, its editor is
 * closed before it has the new results.
 */
import {
  CalculationMode,
  FormulaCalculationSessionService,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { FUNCTIONS } from './formulaFunctions.ts';

export async function calculateFormulas(workbook: WorkbookSnapshot): Promise<WorkbookSnapshot> {
  const univer = new Univer({ locale: LocaleType.KO_KR, locales: { [LocaleType.KO_KR]: {} } });
  try {
    univer.registerPlugin(UniverSheetsPlugin);
    univer.registerPlugin(UniverFormulaEnginePlugin, { function: FUNCTIONS });
    univer.registerPlugin(UniverSheetsFormulaPlugin, { initialFormulaComputing: CalculationMode.FORCED });
    const { hasOldResults: _, ...data } = workbook;
    const calculated = univer.createUnit<Partial<IWorkbookData>, Workbook>(
      UniverInstanceType.UNIVER_SHEET,
      data as unknown as Partial<IWorkbookData>,
    );
    const injector = univer.__getInjector();
    // Without this, the calculation would wait until the workbook is drawn.
    injector.get(LifecycleService).stage = LifecycleStages.Rendered;
    await injector.get(FormulaCalculationSessionService).waitForLatestApplied();
    return calculated.save() as unknown as WorkbookSnapshot;
  } finally {
    univer.dispose();
  }
}
