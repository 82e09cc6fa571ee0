/** Converts ranges and dates of the spreadsheet editor. */
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import { type CellRange, SHEET_MAX_COLUMNS, SHEET_MAX_ROWS } from '../../../../shared/office/workbookSnapshot.ts';

/**
 * The types of ranges. The default type contains single cells; the others contain whole rows, whole columns or the
 * whole sheet.
 */
const ROWS = 1;
const COLUMNS = 2;
const ALL = 3;

export type SnapshotRange = Partial<CellRange> & { rangeType?: number };

export function clampRangeToSheet(
  range: SnapshotRange | null | undefined,
  { rowCount, columnCount }: { rowCount?: number | undefined; columnCount?: number | undefined },
): CellRange | undefined {
  if (!range) return undefined;
  const coversRows = range.rangeType === COLUMNS || range.rangeType === ALL;
  const coversColumns = range.rangeType === ROWS || range.rangeType === ALL;
  const lastRow = Math.min(SHEET_MAX_ROWS, rowCount || SHEET_MAX_ROWS) - 1;
  const lastColumn = Math.min(SHEET_MAX_COLUMNS, columnCount || SHEET_MAX_COLUMNS) - 1;
  const clamped = {
    startRow: coversRows ? 0 : Number(range.startRow),
    endRow: coversRows ? lastRow : Math.min(Number(range.endRow), SHEET_MAX_ROWS - 1),
    startColumn: coversColumns ? 0 : Number(range.startColumn),
    endColumn: coversColumns ? lastColumn : Math.min(Number(range.endColumn), SHEET_MAX_COLUMNS - 1),
  };
  const { startRow, endRow, startColumn, endColumn } = clamped;
  const isRange = startRow >= 0 && startColumn >= 0 && endRow >= startRow && endColumn >= startColumn;
  return isRange && Object.values(clamped).every(Number.isInteger) ? clamped : undefined;
}

export function addressOf({ startRow, startColumn, endRow, endColumn }: CellRange): string {
  const first = `${columnName(startColumn)}${startRow + 1}`;
  const last = `${columnName(endColumn)}${endRow + 1}`;
  return first === last ? first : `${first}:${last}`;
}

const DAY_MS = 86_400_000;
/** The serial number of 1970-01-01. */
const UNIX_EPOCH_DAY = 25_569;
const DATE = /^(\d{4})\s*[-/.]\s*(\d{1,2})\s*[-/.]\s*(\d{1,2})\.?(?:[ T]\s*(\d{1,2}):(\d{2})(?::(\d{2}))?)?$/;

/** Parses a serial number or a typed date. Excel has no time zones, so all dates are in UTC. */
export function dateFromSheetValue(value: unknown): Date | undefined {
  const text = String(value ?? '').trim();
  if (text === '') return undefined;
  const serial = Number(text);
  if (Number.isFinite(serial)) return new Date(Math.round((serial - UNIX_EPOCH_DAY) * DAY_MS));
  const [year = 0, month = 0, day = 0, hours = 0, minutes = 0, seconds = 0] =
    DATE.exec(text)
      ?.slice(1)
      .map((part) => Number(part ?? 0)) ?? [];
  const date = new Date(Date.UTC(year, month - 1, day, hours, minutes, seconds));
  // Reject impossible dates such as 2024-13-05, which JavaScript would convert to another date.
  const isReal = date.getUTCFullYear() === year && date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
  return month > 0 && isReal && hours < 24 && minutes < 60 && seconds < 60 ? date : undefined;
}
