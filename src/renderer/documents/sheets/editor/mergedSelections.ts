/**
 * Selects merged cells completely if a key or the name box leads to one of them. Otherwise, the editor would search only
 * in that cell and find nothing, and a fill color would cover only a part of a title.
 */
import {
  getPrimaryForRange,
  type ISetSelectionsOperationParams,
  SetSelectionsOperation,
} from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  type Injector,
  IUniverInstanceService,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

export function selectMergedCells(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetSelectionsOperation.id) return;
    const operation = params as ISetSelectionsOperationParams;
    const workbook = units.getUnit<Workbook>(operation.unitId, UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getSheetBySheetId(operation.subUnitId);
    if (!sheet) return;
    operation.selections = operation.selections.map((selection) => {
      const { startRow, endRow, startColumn, endColumn } = selection.range;
      const merged = startRow === endRow && startColumn === endColumn && sheet.getMergedCell(startRow, startColumn);
      if (!merged) return selection;
      const range = { ...selection.range, ...merged };
      return { ...selection, range, primary: getPrimaryForRange(range, sheet) };
    });
  });
}
