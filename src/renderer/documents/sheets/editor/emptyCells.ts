/**
 * Keeps empty cells of a pasted table empty. The editor stores them as empty strings, so =C2*D2 would be #VALUE! if
 * the quantity is missing, COUNTA would count them, and a double click on the fill handle would stop at them.
 */
import { type ISetRangeValuesMutationParams, SetRangeValuesMutation } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, ICommandService, type Injector, ObjectMatrix } from '@univerjs/presets';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';

/** Returns false for the empty result of a formula, and for a cell that only contains an apostrophe. */
function isEmptyText({ v, t, f, si }: Pick<ICellData, 'v' | 't' | 'f' | 'si'>): boolean {
  return v === '' && t !== CellValueType.FORCE_STRING && !f && !si;
}

export function keepPastedCellsEmpty(injector: Injector): void {
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }, options) => {
    if (id !== SetRangeValuesMutation.id || options?.applyFormulaCalculationResult) return;
    new ObjectMatrix((params as ISetRangeValuesMutationParams).cellValue).forValue((_row, _column, cell) => {
      if (cell && isEmptyText(cell)) cell.v = null;
    });
  });
}

/** Corrects the cells of sheets that were stored before. Changes the object that it receives. */
export function clearEmptyTexts(workbook: WorkbookSnapshot): void {
  for (const { cellData } of Object.values(workbook.sheets))
    for (const cells of Object.values(cellData ?? {}))
      for (const cell of Object.values(cells ?? {}))
        if (cell && isEmptyText(cell as ICellData)) Object.assign(cell, { v: null, t: null });
}
