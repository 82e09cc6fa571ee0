/** Used by the editor's name box. See `scripts/sheetEditorRepair.ts`. */
import { deserializeRangeWithSheet } from '@univerjs/preset-sheets-core';
import type { Workbook, Worksheet } from '@univerjs/presets';

/** Returns the tab of an address such as Prices!F4, or undefined if no visible tab has this name. */
export function tabOfAddress(workbook: Workbook, address: string): Worksheet | undefined {
  const name = deserializeRangeWithSheet(address).sheetName.toLowerCase();
  if (!name) return workbook.getActiveSheet();
  return workbook.getSheets().find((sheet) => sheet.getName().toLowerCase() === name && !sheet.isSheetHidden());
}
