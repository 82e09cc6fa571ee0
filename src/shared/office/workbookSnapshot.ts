/**
 * The format in which the sheet editor stores workbooks. Contains only the parts that are needed to create files.
 * Indexes start at 0.
 */
import { recordOf } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';

export interface WorkbookSnapshot {
  /** Sheet ids in the order of the tabs. */
  sheetOrder: readonly string[];
  sheets: Readonly<Record<string, SheetSnapshot>>;
  styles?: Readonly<Record<string, CellStyle | null>>;
  /** True if the results of formulas don't include the last edits, because the calculation took too long. */
  hasOldResults?: boolean;
  [field: string]: unknown;
}

export interface SheetSnapshot {
  name: string;
  /** The cells by row index and column index. */
  cellData?: Readonly<Record<string, Readonly<Record<string, CellSnapshot | null>>>>;
  mergeData?: readonly CellRange[];
  freeze?: { xSplit?: number; ySplit?: number };
  columnData?: Readonly<Record<string, { w?: number; hd?: number; s?: unknown } | null>>;
  /** In pixels, like the widths of single columns. */
  defaultColumnWidth?: number;
  /** Images above the cells, which only Excel files show. */
  excelImages?: readonly ExcelImage[];
  [field: string]: unknown;
}

export interface ExcelImage {
  /** The data URL of a PNG image. */
  png: string;
  row: number;
  column: number;
  /** The distance from the left edge of the column, in pixels like the size. */
  left: number;
  width: number;
  height: number;
}

/** The end row and column are included. */
export interface CellRange {
  startRow: number;
  startColumn: number;
  endRow: number;
  endColumn: number;
}

export interface CellSnapshot {
  v?: string | number | boolean | null;
  /** The type of the value: 1 text, 2 number, 3 boolean, 4 text that looks like a number. */
  t?: number | null;
  /** Starts with "=". */
  f?: string | null;
  /** The id of the formula that was filled into this cell. See `sheetFormulas.ts`. */
  si?: string | null;
  /** The key of a style in the workbook, or a style object. */
  s?: unknown;
  [field: string]: unknown;
}

export interface CellStyle {
  /** Bold and italic are on if the value isn't 0; strikethrough and underline if their `s` isn't 0. */
  bl?: number;
  it?: number;
  st?: { s?: number };
  ul?: { s?: number };
  /** Font size in points. */
  fs?: number;
  cl?: ColorValue | null;
  bg?: ColorValue | null;
  /** The lines around the cell, and the two diagonal ones. */
  bd?: Partial<Record<'l' | 'r' | 't' | 'b' | 'tl_br' | 'bl_tr', BorderLine | null>> | null;
  n?: { pattern?: string } | null;
  /** 1 left, 2 center, 3 right. */
  ht?: number;
  /** 1 top, 2 middle, 3 bottom. */
  vt?: number;
  /** 2 means that the text ends with its cell, 3 that it wraps. */
  tb?: number;
  /** 1 if the text becomes smaller until it fits. */
  stf?: number;
  /** The text is turned clockwise by `a` degrees. If `v` is 1, its letters are below each other. */
  tr?: { a?: number; v?: number } | null;
  [field: string]: unknown;
}

export interface BorderLine {
  s?: number;
  cl?: ColorValue | null;
}

export interface ColorValue {
  rgb?: string | null;
}

/** The largest sheet that Excel can open. */
export const SHEET_MAX_ROWS = 1_048_576;
export const SHEET_MAX_COLUMNS = 16_384;

/**
 * Returns whether the editor shows nothing of a row or column. Many people hide costs by dragging a column until it has no
 * width, so don't check only the flag of the menu.
 */
export function isRowOrColumnHidden(line: unknown): boolean {
  const { hd, w, h, ah, ia } = recordOf(line);
  const height = ia === 0 ? h : (ah ?? h);
  return hd === 1 || w === 0 || height === 0;
}

/** Returns whether hidden tabs, rows or columns contain anything, for example costs. */
export function hasHiddenContent({ sheetOrder, sheets }: WorkbookSnapshot): boolean {
  return sheetOrder.some((id) => {
    const sheet = memberOf(sheets, id);
    if (!sheet) return false;
    const { hidden, cellData = {}, columnData = {}, rowData } = sheet;
    const isHidden = (row: string, column: string) =>
      hidden === 1 || isRowOrColumnHidden(recordOf(rowData)[row]) || isRowOrColumnHidden(columnData[column]);
    return Object.entries(cellData).some(([row, cells]) =>
      Object.entries(cells ?? {}).some(([column, cell]) => hasContent(cell) && isHidden(row, column)),
    );
  });
}

const hasContent = (cell: CellSnapshot | null) => Boolean(cell?.f || cell?.si || cell?.p || (cell?.v ?? '') !== '');
