/** Enters text that was typed before the editor was ready. Enter and Tab lead to the next cells. */
import {
  DeviceInputEventType,
  KeyCode,
  SetCellEditVisibleOperation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { type FUniver, type Injector, isFormulaString } from '@univerjs/presets';

export function enterEarlyText(api: FUniver, injector: Injector, text: string): void {
  const workbook = api.getActiveWorkbook();
  const sheet = workbook?.getActiveSheet();
  const first = sheet?.getActiveRange();
  if (!text || !workbook || !sheet || !first) return;
  const cells = text
    .split('\n')
    .flatMap((line, row) => line.split('\t').map((typed, column) => ({ typed, row, column })));
  for (const { typed, row, column } of cells) {
    const cell = sheet.getRange(first.getRow() + row, first.getColumn() + column);
    const { startRow, startColumn } = cell.getRange();
    if (typed) {
      const given = isFormulaString(typed) ? { f: typed } : { v: typed };
      // The same conversion as for other typed text. Otherwise, "10%" would be a text that sums leave out.
      const value = injector
        .get(SheetInterceptorService)
        .onWriteCell(workbook.getWorkbook(), sheet.getSheet(), startRow, startColumn, given);
      if (value) cell.setValue(value);
    }
    cell.activate();
  }
  if (!cells.at(-1)?.typed) return;
  // The user may only have paused. In a cell that isn't open, the next letters would replace the text.
  api.syncExecuteCommand(SetCellEditVisibleOperation.id, {
    visible: true,
    eventType: DeviceInputEventType.Keyboard,
    // Places the caret behind the text.
    keycode: KeyCode.F2,
    unitId: workbook.getId(),
  });
}
