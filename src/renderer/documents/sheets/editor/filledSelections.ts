/**
 * Fills all selected cells with Ctrl+Enter as if the user had typed into each of them. The editor would write =B2*C2 into every
 * row, show dates as 46,028 below the first cell, hide amounts in cells that are covered by merged ones, and ignore all areas
 * except the last one.
 */
import {
  IEditorBridgeService,
  type ISetRangeValuesCommandParams,
  KeyCode,
  MetaKeys,
  SetCellEditVisibleOperation,
  SetRangeValuesCommand,
  SetWorksheetActiveOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  CanceledError,
  CellValueType,
  type ICellData,
  ICommandService,
  type Injector,
  type IRange,
  IUniverInstanceService,
  ObjectMatrix,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import { replacesFormat } from './cellInput.ts';
import { inOneUndoStep } from './oneUndoStep.ts';

const FILL_KEYS = [MetaKeys.CTRL_COMMAND | KeyCode.ENTER, MetaKeys.MAC_CTRL | KeyCode.ENTER];

export function fillSelectionsWithKey(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  commands.beforeCommandExecuted(({ id, params }) => {
    const operation = params as { visible: boolean; keycode?: number } | undefined;
    if (id !== SetCellEditVisibleOperation.id || !FILL_KEYS.includes(operation?.keycode ?? 0)) return;
    const open = injector.get(IEditorBridgeService).getEditLocation();
    const workbook = open && units.getUnit<Workbook>(open.unitId, UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getSheetBySheetId(open?.sheetId ?? '');
    if (!open || !sheet) return;
    const ids = { unitId: open.unitId, subUnitId: open.sheetId };
    // A cell of another tab was chosen for the formula. The editor would return from there too late.
    if (workbook?.getActiveSheet() !== sheet) commands.syncExecuteCommand(SetWorksheetActiveOperation.id, ids);
    inOneUndoStep(injector, open.unitId, () => {
      // Without one of these keys, only the open cell is written.
      commands.syncExecuteCommand(id, { ...operation, keycode: KeyCode.UNKNOWN });
      const ranges = selections.getCurrentSelections().map(({ range }) => range);
      const value = filledCells(sheet, open, ranges).getMatrix();
      const fill: ISetRangeValuesCommandParams = { ...ids, value };
      if (Object.keys(value).length > 0) commands.syncExecuteCommand(SetRangeValuesCommand.id, fill);
    });
    throw new CanceledError();
  });
}

/** Returns the content of the first cell for the other ones, with moved references. */
function filledCells(
  sheet: Worksheet,
  first: { row: number; column: number },
  ranges: readonly IRange[],
): ObjectMatrix<ICellData> {
  const { f = null, v = null, p = null, t = null } = sheet.getCellRaw(first.row, first.column) ?? {};
  const patternAt = (row: number, column: number) => sheet.getComposedCellStyle(row, column).n?.pattern;
  const format = t === CellValueType.NUMBER && !f ? patternAt(first.row, first.column) : undefined;
  const cells = new ObjectMatrix<ICellData>();
  // This leaves out cells that are covered by merged ones.
  for (const range of ranges)
    for (const { row, col } of sheet.iterateByRow(range, false)) {
      if (row === first.row && col === first.column) continue;
      const content = f
        ? { f: movedFormula(f, row - first.row, col - first.column), v: null, p: null }
        : { f, v, p, t };
      const isNewFormat = format && replacesFormat(format, patternAt(row, col));
      cells.setValue(row, col, { ...content, si: null, ...(isNewFormat && { s: { n: { pattern: format } } }) });
    }
  return cells;
}
