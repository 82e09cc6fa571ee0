/** The form in which the sheet editor keeps its workbooks, as far as files are made from it. Indexes count from 0. */

export interface WorkbookSnapshot {
  /** Ids in the order of the tabs. */
  sheetOrder: readonly string[];
  sheets: Readonly<Record<string, SheetSnapshot>>;
  styles?: Readonly<Record<string, CellStyle | null>>;
  [field: string]: unknown;
}

export interface SheetSnapshot {
  name: string;
  /** Rows by index, and in them cells by column. */
  cellData?: Readonly<Record<string, Readonly<Record<string, CellSnapshot | null>>>>;
  mergeData?: readonly CellRange[];
  freeze?: { xSplit?: number; ySplit?: number };
  columnData?: Readonly<Record<string, { w?: number; hd?: number; s?: unknown } | null>>;
  /** In pixels, like those of single columns. */
  defaultColumnWidth?: number;
  [field: string]: unknown;
}

/** Both ends belong to it. */
export interface CellRange {
  startRow: number;
  startColumn: number;
  endRow: number;
  endColumn: number;
}

export interface CellSnapshot {
  v?: string | number | boolean | null;
  /** What the value is: 1 text, 2 number, 3 truth value, 4 text that looks like a number. */
  t?: number | null;
  /** Begins with "=". */
  f?: string | null;
  /** Names the formula that was filled into this cell; see `sheetFormulas.ts`. */
  si?: string | null;
  /** Key into the workbook's styles, or a style of its own. */
  s?: unknown;
  [field: string]: unknown;
}

export interface CellStyle {
  /** Bold and italic when not 0; strikethrough and underline when their `s` is not. */
  bl?: number;
  it?: number;
  st?: { s?: number };
  ul?: { s?: number };
  /** Font size in points. */
  fs?: number;
  cl?: ColorValue | null;
  bg?: ColorValue | null;
  bd?: Partial<Record<'l' | 'r' | 't' | 'b', { s?: number; cl?: ColorValue | null } | null>> | null;
  n?: { pattern?: string } | null;
  /** 1 left, 2 center, 3 right. */
  ht?: number;
  /** 1 top, 2 middle, 3 bottom. */
  vt?: number;
  /** 3 wraps. */
  tb?: number;
  [field: string]: unknown;
}

export interface ColorValue {
  rgb?: string | null;
}

/** The largest sheet that Excel opens. */
export const SHEET_MAX_ROWS = 1_048_576;
export const SHEET_MAX_COLUMNS = 16_384;
