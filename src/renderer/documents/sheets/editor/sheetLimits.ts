/**
 * Limits the sizes in a workbook before the editor shows it. The editor needs memory for each row, column and merged cell, so
 * a wrong number in a shared sheet would freeze the window of everybody who opens it.
 */
import {
  SHEET_MAX_COLUMNS,
  SHEET_MAX_ROWS,
  type SheetSnapshot,
  type WorkbookSnapshot,
} from '../../../../shared/office/workbookSnapshot.ts';
import { listOf } from '../../../../shared/records/looseValues.ts';
import { clampRangeToSheet, type SnapshotRange } from '../export/snapshotRanges.ts';

/** More than a merged column in each of two sheets of full length. */
const MAX_MERGED_CELLS = 2_500_000;

export function withinSheetLimits(workbook: WorkbookSnapshot): WorkbookSnapshot {
  let mergedCells = 0;

  function limited(sheet: SheetSnapshot): SheetSnapshot {
    const rowCount = limitedCount(sheet.rowCount, SHEET_MAX_ROWS);
    const columnCount = limitedCount(sheet.columnCount, SHEET_MAX_COLUMNS);
    const mergeData = listOf(sheet.mergeData).flatMap((range) => {
      const area = clampRangeToSheet(range as SnapshotRange, { rowCount, columnCount });
      if (!area) return [];
      mergedCells += (area.endRow - area.startRow + 1) * (area.endColumn - area.startColumn + 1);
      return mergedCells <= MAX_MERGED_CELLS ? [{ ...(range as SnapshotRange), ...area }] : [];
    });
    return { ...sheet, rowCount, columnCount, mergeData };
  }

  const sheets = Object.entries(workbook.sheets).map(([id, sheet]) => [id, limited(sheet)]);
  return { ...workbook, sheets: Object.fromEntries(sheets) };
}

/** The editor uses its default size if there is no valid count. */
function limitedCount(count: unknown, most: number): number | undefined {
  return typeof count === 'number' && count >= 1 ? Math.min(Math.floor(count), most) : undefined;
}
