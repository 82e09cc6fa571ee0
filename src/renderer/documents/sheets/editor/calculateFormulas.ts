/**
 * Calculates all formulas of a workbook without an editor. If the user leaves a sheet right after typing, its editor is
 * closed before it has the new results.
 */
import {
  CalculationMode,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  type Injector,
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import type { CellStyle, WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { UNKNOWN_FUNCTION, whenCalculated } from './calculation.ts';
import { correctFormulas } from './correctFormulas.ts';
import { clearEmptyTexts } from './emptyCells.ts';
import { askBeforeLoadingImages } from './linkedImages.ts';

/** Returns the workbook with its old results if the calculation takes too long. */
export function calculateFormulas(workbook: WorkbookSnapshot): Promise<WorkbookSnapshot> {
  return readCalculated(workbook, (calculated) => withResults(workbook, calculated));
}

interface CalculationOptions {
  /** Edits the workbook before it is calculated. */
  change?: (injector: Injector) => void;
  longestMs?: number;
}

export async function readCalculated<Result>(
  workbook: WorkbookSnapshot,
  read: (calculated: Workbook, injector: Injector) => Result,
  { change, longestMs }: CalculationOptions = {},
): Promise<Result> {
  // In every language, functions such as PMT return amounts in won, as in the open editor.
  const univer = new Univer({ locale: LocaleType.KO_KR, locales: { [LocaleType.KO_KR]: {} } });
  try {
    univer.registerPlugin(UniverSheetsPlugin);
    univer.registerPlugin(UniverFormulaEnginePlugin);
    univer.registerPlugin(UniverSheetsFormulaPlugin, { initialFormulaComputing: CalculationMode.FORCED });
    // The calculation changes the object that it receives, so pass a copy.
    const copy = structuredClone(workbook);
    clearEmptyTexts(copy);
    const calculated = univer.createUnit<Partial<IWorkbookData>, Workbook>(
      UniverInstanceType.UNIVER_SHEET,
      copy as unknown as Partial<IWorkbookData>,
    );
    const injector = univer.__getInjector();
    correctFormulas(injector);
    // Nobody sees the images of a closed workbook.
    askBeforeLoadingImages(injector, () => {});
    change?.(injector);
    // Without this, the calculation would wait until the workbook is drawn.
    injector.get(LifecycleService).stage = LifecycleStages.Rendered;
    await whenCalculated(injector, longestMs);
    return read(calculated, injector);
  } finally {
    univer.dispose();
  }
}

function withResults(workbook: WorkbookSnapshot, calculated: Workbook): WorkbookSnapshot {
  const { hasOldResults: _, ...result } = structuredClone(workbook);
  const { sheets } = calculated.save() as unknown as WorkbookSnapshot;
  for (const [sheetId, { cellData = {} }] of Object.entries(result.sheets)) {
    for (const [row, cells] of Object.entries(cellData)) {
      for (const [column, cell] of Object.entries(cells ?? {})) {
        const next = sheets[sheetId]?.cellData?.[row]?.[column];
        if (!cell || !next || !(cell.f || cell.si)) continue;
        // Files of other programs may use functions that are unknown here. Their stored results are better than an error.
        if (next.v === UNKNOWN_FUNCTION && cell.v != null) continue;
        // Links have their result only in `p`. Without it, each card would calculate the sheet again.
        Object.assign(cell, { v: next.v, t: next.t, p: next.p });
        // Dates get their format from the calculation.
        if (next.s !== cell.s) cell.s = calculated.getStyles().getStyleByCell(next as ICellData) as CellStyle;
      }
    }
  }
  return result;
}
