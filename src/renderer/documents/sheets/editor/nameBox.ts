/** Used by the editor's name box, and for links to cells. See `scripts/sheetEditorRepair.ts`. */
import {
  deserializeRangeWithSheet,
  getPrimaryForRange,
  isReferenceStringWithEffectiveColumn,
  ScrollToCellCommand,
  SetSelectionsOperation,
  SetWorksheetActiveOperation,
} from '@univerjs/preset-sheets-core';
import { type ICommandService, isValidRange, type Workbook, type Worksheet } from '@univerjs/presets';

/** Returns the tab of an address such as Prices!F4, or undefined if no visible tab has this name. */
export function tabOfAddress(workbook: Workbook, address: string): Worksheet | undefined {
  const name = deserializeRangeWithSheet(address).sheetName.toLowerCase();
  if (!name) return workbook.getActiveSheet();
  return workbook.getSheets().find((sheet) => sheet.getName().toLowerCase() === name && !sheet.isSheetHidden());
}

/**
 * Selects cells immediately. The editor's own commands take some milliseconds, in which typed letters would reach the cell
 * that was selected before. Returns false if there are no such cells.
 */
export function selectAddress(commands: ICommandService, workbook: Workbook, address: string): boolean {
  const sheet = tabOfAddress(workbook, address);
  const { range } = deserializeRangeWithSheet(address);
  if (!sheet || !isReferenceStringWithEffectiveColumn(address) || !isValidRange(range, sheet)) return false;
  const ids = { unitId: workbook.getUnitId(), subUnitId: sheet.getSheetId() };
  if (sheet !== workbook.getActiveSheet()) commands.syncExecuteCommand(SetWorksheetActiveOperation.id, ids);
  const selections = [{ range, primary: getPrimaryForRange(range, sheet), style: null }];
  commands.syncExecuteCommand(SetSelectionsOperation.id, { ...ids, selections });
  // The editor shows the end of the range. If that is too far from the cell in which the user types, show this cell instead.
  const first = { ...range, endRow: range.startRow, endColumn: range.startColumn };
  for (const shown of [range, first]) void commands.executeCommand(ScrollToCellCommand.id, { range: shown });
  return true;
}
