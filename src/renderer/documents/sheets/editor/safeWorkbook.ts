/** Prepares a stored workbook for the editor. In a shared project, anybody can have written it, also with other programs. */
import {
  type CellRange,
  SHEET_MAX_COLUMNS,
  SHEET_MAX_ROWS,
  type SheetSnapshot,
  type WorkbookSnapshot,
} from '../../../../shared/office/workbookSnapshot.ts';

/** The editor draws all frozen rows and columns, also those that no window has space for. */
const MAX_FROZEN = 100;
/** The editor needs memory for each merged cell. */
const MAX_MERGED_CELLS = 1_000_000;

/** Without these limits, a wrong number would freeze the window. Returns a copy, because the editor changes its workbook. */
export function safeWorkbook(workbook: WorkbookSnapshot): WorkbookSnapshot {
  // Loading an image would tell another server that the sheet was opened.
  const withoutLinkedImages = (name: string, value: unknown) =>
    name === 'source' && !/^data:/i.test(String(value)) ? '' : value;
  const copy: WorkbookSnapshot = JSON.parse(JSON.stringify(workbook), withoutLinkedImages);
  let mergedCells = 0;
  const isMergeable = ({ startRow, endRow, startColumn, endColumn }: CellRange) => {
    const [rows, columns] = [endRow - startRow + 1, endColumn - startColumn + 1];
    if (![startRow, endRow, startColumn, endColumn].every(Number.isInteger)) return false;
    if (startRow < 0 || startColumn < 0 || rows < 1 || columns < 1) return false;
    mergedCells += rows * columns;
    return mergedCells <= MAX_MERGED_CELLS;
  };

  const safeSheet = ({ freeze, ...sheet }: SheetSnapshot): SheetSnapshot => ({
    ...sheet,
    rowCount: safeCount(sheet.rowCount, SHEET_MAX_ROWS),
    columnCount: safeCount(sheet.columnCount, SHEET_MAX_COLUMNS),
    mergeData: sheet.mergeData?.filter(isMergeable) ?? [],
    ...(Math.max(freeze?.xSplit ?? 0, freeze?.ySplit ?? 0) <= MAX_FROZEN && { freeze }),
  });
  return {
    ...copy,
    sheets: Object.fromEntries(Object.entries(copy.sheets).map(([id, sheet]) => [id, safeSheet(sheet)])),
  };
}

/** The editor uses its default size if there is no valid count. */
const safeCount = (count: unknown, most: number) => (Number(count) >= 1 ? Math.min(Number(count), most) : undefined);
