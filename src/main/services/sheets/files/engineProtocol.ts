/**
 * The messages between the program and the process that reads and converts spreadsheets. Each message is one line of
 * JSON.
 */
import type { CellRange } from '../../../../shared/office/workbookSnapshot.ts';

export type EngineRequest =
  /** For xls and ods files. */
  | { command: 'convert_workbook'; path: string; targetPath: string }
  | { command: 'convert_csv'; path: string; targetPath: string; title: string }
  | { command: 'remove_macros'; path: string; targetPath: string }
  | { command: 'drop_odf_formulas'; path: string; targetPath: string }
  | { command: 'open'; path: string; locale: string }
  | { command: 'read_range'; sessionId: string; sheetId: string; range: CellRange }
  | { command: 'close'; sessionId: string };

export interface EngineSheet {
  id: string;
  hidden: boolean;
  rowCount: number;
  columnCount: number;
  /** Widths are in characters. Zero means the default. */
  columnWidths: { startColumn: number; endColumn: number; width: number; hidden: boolean }[];
  defaultColumnWidth: number;
  /** In points. */
  defaultRowHeight: number;
  showGridLines: boolean;
  mergedRanges: CellRange[];
}

export interface EngineStyle {
  bold?: boolean | undefined;
  italic?: boolean | undefined;
  underline?: boolean | undefined;
  strikethrough?: boolean | undefined;
  /** "#" and six hexadecimal digits. */
  fontColor?: string | undefined;
  fillColor?: string | undefined;
  horizontalAlignment?: string | undefined;
  wrapsText?: boolean | undefined;
  fontSize?: number | undefined;
  numberFormat?: string | undefined;
}

export interface EngineCell {
  row: number;
  column: number;
  value: string | number | boolean | null;
  styleIndex: number;
}

export interface EngineRow {
  row: number;
  height: number;
  hidden: boolean;
}

export interface OpenedWorkbook {
  sessionId: string;
  sheets: EngineSheet[];
  styles: EngineStyle[];
}

export interface ReadRange {
  cells: EngineCell[];
  rows: EngineRow[];
}
