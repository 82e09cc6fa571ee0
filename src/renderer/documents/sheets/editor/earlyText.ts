/** Enters text that was typed before the editor was ready. Enter and Tab lead to the next cells. */
import {
  DeviceInputEventType,
  IEditorBridgeService,
  KeyCode,
  SetCellEditVisibleOperation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { CellValueType, type FUniver, type ICellData, type Injector, isFormulaString } from '@univerjs/presets';

export function enterEarlyText(api: FUniver, injector: Injector, text: string): void {
  const workbook = api.getActiveWorkbook();
  const sheet = workbook?.getActiveSheet();
  const first = sheet?.getActiveRange();
  if (!text || !workbook || !sheet || !first) return;
  const cells = text
    .split('\n')
    .flatMap((line, row) => line.split('\t').map((typed, column) => ({ typed, row, column })));
  const last = cells.at(-1);
  for (const entry of cells) {
    const { typed, row, column } = entry;
    const cell = sheet.getRange(first.getRow() + row, first.getColumn() + column);
    const { startRow, startColumn } = cell.getRange();
    if (typed) {
      // The same conversion as for other typed text. Otherwise, "10%" would be a text that sums leave out.
      const value = injector
        .get(SheetInterceptorService)
        .onWriteCell(workbook.getWorkbook(), sheet.getSheet(), startRow, startColumn, cellOf(typed, entry === last));
      if (value) cell.setValue(value);
    }
    cell.activate();
  }
  if (!last?.typed) return;
  // The user may only have paused. In a cell that isn't open, the next letters would replace the text.
  api.syncExecuteCommand(SetCellEditVisibleOperation.id, {
    visible: true,
    eventType: DeviceInputEventType.Keyboard,
    // Places the caret behind the text.
    keycode: KeyCode.F2,
    unitId: workbook.getId(),
  });
  // The editor only converts the text of an open cell if it has changed.
  if (isForcedText(last.typed)) injector.get(IEditorBridgeService).changeEditorDirty(true);
}

/** As in other spreadsheets, an apostrophe stores a number as text and is not part of it. */
const isForcedText = (typed: string) => /^['＇]/.test(typed);

function cellOf(typed: string, staysOpen: boolean): ICellData {
  if (isFormulaString(typed)) return { f: typed };
  // Keep the apostrophe in an open cell. Otherwise, "'1-2" would become a date if the user continues to type.
  return isForcedText(typed) && !staysOpen ? { v: typed.slice(1), t: CellValueType.FORCE_STRING } : { v: typed };
}
