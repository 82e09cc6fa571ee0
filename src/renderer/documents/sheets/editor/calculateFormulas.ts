/**
 * Calculates all formulas of a workbook without an editor. If the user leaves a sheet right after typing, its editor is
 * closed before it has the new results.
 */
import {
  CalculationMode,
  SetFormulaCalculationNotificationMutation,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import type { CellSnapshot, WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';

const LONGEST_CALCULATION_MS = 5_000;
const UNKNOWN_FUNCTION = '#NAME?';

/** Returns the workbook with its old results if the calculation takes too long. */
export async function calculateFormulas(workbook: WorkbookSnapshot): Promise<WorkbookSnapshot> {
  const locale = Object.values(LocaleType).find((type) => type === workbook.locale) ?? LocaleType.KO_KR;
  const univer = new Univer({ locale, locales: { [locale]: {} } });
  try {
    univer.registerPlugin(UniverSheetsPlugin);
    univer.registerPlugin(UniverFormulaEnginePlugin);
    univer.registerPlugin(UniverSheetsFormulaPlugin, { initialFormulaComputing: CalculationMode.FORCED });
    const { promise: isCalculated, resolve } = Promise.withResolvers<boolean>();
    univer
      .__getInjector()
      .get(ICommandService)
      .onCommandExecuted(({ id, params }) => {
        // The other notifications only report the progress.
        const isEnd =
          id === SetFormulaCalculationNotificationMutation.id && params && 'functionsExecutedState' in params;
        if (isEnd) resolve(true);
      });
    const timer = setTimeout(() => resolve(false), LONGEST_CALCULATION_MS);
    // The calculation changes the object that it receives, so pass a copy.
    const copy = structuredClone(workbook) as unknown as Partial<IWorkbookData>;
    const calculated = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, copy);
    // Without this, the calculation would wait until the workbook is drawn.
    univer.__getInjector().get(LifecycleService).stage = LifecycleStages.Rendered;
    const isComplete = await isCalculated;
    clearTimeout(timer);
    return isComplete ? withResults(workbook, calculated.save() as unknown as WorkbookSnapshot) : workbook;
  } finally {
    univer.dispose();
  }
}

function withResults(workbook: WorkbookSnapshot, calculated: WorkbookSnapshot): WorkbookSnapshot {
  const result = structuredClone(workbook);
  for (const [sheetId, { cellData = {} }] of Object.entries(result.sheets)) {
    for (const [row, cells] of Object.entries(cellData)) {
      for (const [column, cell] of Object.entries(cells ?? {})) {
        const next = calculated.sheets[sheetId]?.cellData?.[row]?.[column];
        if (cell && next && (cell.f || cell.si)) takeResult(cell, next);
      }
    }
  }
  return result;
}

function takeResult(cell: CellSnapshot, { v, t }: CellSnapshot): void {
  // Files of other programs may use functions that are unknown here. Their stored results are better than an error.
  if (v === UNKNOWN_FUNCTION && cell.v != null) return;
  Object.assign(cell, { v, t });
}
