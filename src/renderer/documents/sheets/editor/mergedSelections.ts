/**
 * Selects merged cells completely if a key or the name box leads to one of them. Otherwise, the editor would search only
 * in that cell and find nothing, and a fill color would cover only a part of a title. After a click, Enter leads below the
 * first of the merged cells. The editor would remember the clicked column, and a list below a title would begin there.
 */
import {
  getPrimaryForRange,
  type ISetSelectionsOperationParams,
  SelectionMoveType,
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
  // Keys only report where they lead.
  let isPressed = false;
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetSelectionsOperation.id) return;
    const operation = params as ISetSelectionsOperationParams;
    if (operation.type === SelectionMoveType.MOVE_START) isPressed = true;
    const isClick = isPressed && operation.type === SelectionMoveType.MOVE_END;
    if (operation.type === SelectionMoveType.MOVE_END) isPressed = false;
    const workbook = units.getUnit<Workbook>(operation.unitId, UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getSheetBySheetId(operation.subUnitId);
    if (!sheet) return;
    operation.selections = operation.selections.map((selection) => {
      const { startRow, endRow, startColumn, endColumn } = selection.range;
      if (isClick && selection.primary?.isMerged) {
        const { primary } = selection;
        const first = { actualRow: primary.startRow, actualColumn: primary.startColumn, isMergedMainCell: true };
        return { ...selection, primary: { ...primary, ...first } };
      }
      const merged = startRow === endRow && startColumn === endColumn && sheet.getMergedCell(startRow, startColumn);
      if (!merged) return selection;
      const range = { ...selection.range, ...merged };
      return { ...selection, range, primary: getPrimaryForRange(range, sheet) };
    });
  });
}
