/** The table model for boards, pages and slides: rows and columns with relative sizes, cells, and merged cells. */

import { codedError } from '../../errors/codedError.ts';
import { finiteNumberOf, isRecord, type LooseRecord, recordOf } from '../../records/looseValues.ts';
import { isFrozenCopy, isSameValue } from '../content/plainValues.ts';
import type { Size } from '../model.ts';
import { type TextRun, validTextRuns } from './textRuns.ts';

export type TableCell = {
  text: string;
  textAlign: string;
  verticalAlign: string;
  textColor: string;
  backgroundColor: string;
  fontFamily: string;
  /** In pixels. */
  fontSize: number;
  fontWeight: number;
  fontStyle: string;
  underline: boolean;
  linethrough: boolean;
  /** Only in slides. A cell without them is drawn with the default grid, a side without a border has no line. */
  borders?: TableCellBorders;
  /** Only in slides. */
  textRuns?: TextRun[];
};

export type TableCellBorders = Partial<Record<TableSide, TableBorder>>;

/** Lengths are in pixels. */
export type TableBorder = { color: string; width: number; dash?: number[] };

type TableSide = (typeof TABLE_SIDES)[number];

export type TableMerge = { row: number; column: number; rowSpan: number; columnSpan: number };

export type TableModel = {
  rows: number;
  columns: number;
  rowHeights: number[];
  columnWidths: number[];
  /** All cells, row by row. Null for an empty cell. */
  cells: (TableCell | null)[];
  merges: TableMerge[];
};

/** `endRow` and `endColumn` are inclusive. */
export interface TableRect {
  row: number;
  column: number;
  endRow: number;
  endColumn: number;
}

export interface TableSelection extends TableRect {
  /**
   * "editing" means that the text of the cell is being edited, so its editor handles the keys. "entered" means that the user
   * has finished a text in the last row with Enter, see `isRowAwaited`.
   */
  mode: TableSelectionMode;
}

export type TableSelectionMode = 'cell' | 'editing' | 'entered' | 'row' | 'column' | 'table';

export interface VisibleTableCell {
  row: number;
  column: number;
  rowSpan: number;
  columnSpan: number;
  cell: TableCell;
}

export const MAX_TABLE_ROWS = 200;
export const MAX_TABLE_COLUMNS = 50;
export const TABLE_SCHEMA_UNSUPPORTED = 'table_schema_unsupported';

export const EMPTY_CELL: Readonly<TableCell> = Object.freeze({
  text: '',
  textAlign: 'left',
  verticalAlign: 'middle',
  textColor: '',
  backgroundColor: '',
  fontFamily: '',
  fontSize: 14,
  fontWeight: 400,
  fontStyle: 'normal',
  underline: false,
  linethrough: false,
});

export const TABLE_SIDES = ['top', 'right', 'bottom', 'left'] as const;

const CELL_FIELDS = Object.keys(EMPTY_CELL) as Exclude<keyof TableCell, 'borders' | 'textRuns'>[];
const NATURAL_TRACK: Size = { width: 120, height: 40 };
const SELECTION_MODES: readonly unknown[] = ['cell', 'editing', 'entered', 'row', 'column', 'table'];

export function createTable(rows: number, columns: number): TableModel {
  return normalizeTable({ rows, columns });
}

/**
 * Returns a valid table. Throws if the table may come from a newer version, because normalizing it could delete data.
 */
export function normalizeTable(value: unknown): TableModel {
  const { schemaVersion = 1, rows, columns, rowHeights, columnWidths, cells, merges } = recordOf(value);
  if (schemaVersion !== 1 || !isCount(rows, MAX_TABLE_ROWS) || !isCount(columns, MAX_TABLE_COLUMNS)) {
    throw codedError(TABLE_SCHEMA_UNSUPPORTED);
  }
  const given: unknown[] = Array.isArray(cells) ? cells : [];
  return {
    rows,
    columns,
    rowHeights: trackSizes(rowHeights, rows),
    columnWidths: trackSizes(columnWidths, columns),
    cells: Array.from({ length: rows * columns }, (_, index) => storedCell(given[index])),
    merges: validMerges(merges, { rows, columns }),
  };
}

export function normalizeCell(value: unknown): TableCell {
  const given = recordOf(value);
  const cell: Record<string, unknown> = { ...EMPTY_CELL };
  for (const field of CELL_FIELDS) cell[field] = fieldOf(given[field], EMPTY_CELL[field]);
  if (isRecord(given.borders)) cell.borders = validBorders(given.borders);
  const textRuns = validTextRuns(given.textRuns, String(cell.text));
  if (textRuns.length > 0) cell.textRuns = textRuns;
  return cell as TableCell;
}

/** Also changes the size of empty cells, where the user may write later. */
export function withFontSizes(model: TableModel, change: (fontSize: number) => number): TableModel {
  const resized = (cell: TableCell | null) => ({
    ...EMPTY_CELL,
    ...cell,
    fontSize: change((cell ?? EMPTY_CELL).fontSize),
  });
  return { ...model, cells: model.cells.map(resized) };
}

/** Limits the selection to the table and extends it to whole merged cells. */
export function normalizeTableSelection(value: unknown, table: TableModel): TableSelection {
  const selection = recordOf(value);
  const mode = SELECTION_MODES.includes(selection.mode) ? (selection.mode as TableSelectionMode) : 'cell';
  const [lastRow, lastColumn] = [table.rows - 1, table.columns - 1];
  const row = within(selection.row, 0, lastRow);
  const column = within(selection.column, 0, lastColumn);
  const rect = {
    row,
    column,
    endRow: within(selection.endRow ?? row, row, lastRow),
    endColumn: within(selection.endColumn ?? column, column, lastColumn),
  };
  if (mode === 'row' || mode === 'table') Object.assign(rect, { column: 0, endColumn: lastColumn });
  if (mode === 'column' || mode === 'table') Object.assign(rect, { row: 0, endRow: lastRow });
  return { ...expandRectToMerges(rect, visibleTableCells(table)), mode };
}

/** Returns the cells in reading order, without those that a merged cell covers. */
export function visibleTableCells(table: TableModel): VisibleTableCell[] {
  const covered = new Set<number>();
  const anchors = new Map<number, TableMerge>();
  for (const merge of table.merges) {
    anchors.set(cellIndex(table, merge.row, merge.column), merge);
    for (let row = merge.row; row < merge.row + merge.rowSpan; row += 1) {
      for (let column = merge.column; column < merge.column + merge.columnSpan; column += 1) {
        covered.add(cellIndex(table, row, column));
      }
    }
  }
  const cells = table.cells.map((cell, index) => {
    const merge = anchors.get(index);
    const row = Math.floor(index / table.columns);
    const column = index % table.columns;
    return { row, column, rowSpan: merge?.rowSpan ?? 1, columnSpan: merge?.columnSpan ?? 1, cell: cell ?? EMPTY_CELL };
  });
  return cells.filter((_, index) => !covered.has(index) || anchors.has(index));
}

/** Returns the smallest rectangle that contains the given one and all merged cells that it overlaps. */
export function expandRectToMerges<Rect extends TableRect>(rect: Rect, cells: readonly VisibleTableCell[]): Rect {
  const merged = cells.filter(({ rowSpan, columnSpan }) => rowSpan > 1 || columnSpan > 1).map(rectOf);
  let expanded = rect;
  for (let grown = true; grown; ) {
    grown = false;
    for (const merge of merged) {
      if (!overlaps(expanded, merge) || contains(expanded, merge)) continue;
      grown = true;
      expanded = {
        ...expanded,
        row: Math.min(expanded.row, merge.row),
        column: Math.min(expanded.column, merge.column),
        endRow: Math.max(expanded.endRow, merge.endRow),
        endColumn: Math.max(expanded.endColumn, merge.endColumn),
      };
    }
  }
  return expanded;
}

export function cellIndex({ columns }: Pick<TableModel, 'columns'>, row: number, column: number): number {
  return row * columns + column;
}

/** The size of a new table, also used for tables without a size. */
export function naturalTableSize({ rows, columns }: Pick<TableModel, 'rows' | 'columns'>): Size {
  return { width: columns * NATURAL_TRACK.width, height: rows * NATURAL_TRACK.height };
}

/** The size of a new table whose column widths are multiples of a default column. Those of pasted tables fit their texts. */
export function newTableSize({ rows, columnWidths }: Pick<TableModel, 'rows' | 'columnWidths'>): Size {
  const columns = columnWidths.reduce((sum, width) => sum + width, 0);
  return naturalTableSize({ rows, columns });
}

export function contains(rect: TableRect, inner: TableRect): boolean {
  return (
    rect.row <= inner.row &&
    rect.column <= inner.column &&
    rect.endRow >= inner.endRow &&
    rect.endColumn >= inner.endColumn
  );
}

export function overlaps(first: TableRect, second: TableRect): boolean {
  return (
    first.row <= second.endRow &&
    first.endRow >= second.row &&
    first.column <= second.endColumn &&
    first.endColumn >= second.column
  );
}

export function rectOf({ row, column, rowSpan, columnSpan }: TableMerge): TableRect {
  return { row, column, endRow: row + rowSpan - 1, endColumn: column + columnSpan - 1 };
}

function isCount(value: unknown, limit: number): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= limit;
}

function trackSizes(value: unknown, count: number): number[] {
  const sizes: unknown[] = Array.isArray(value) ? value : [];
  return Array.from({ length: count }, (_, index) => {
    const size = finiteNumberOf(sizes[index]) ?? 0;
    return size > 0 ? size : 1;
  });
}

/**
 * Cells that are known to be valid. They stay the same objects, so that editing one cell doesn't copy and render all
 * others.
 */
const validCells = new WeakSet<object>();

function storedCell(value: unknown): TableCell | null {
  if (!isRecord(value)) return null;
  if (validCells.has(value)) return value as TableCell;
  const cell = normalizeCell(value);
  if (!cell.borders && CELL_FIELDS.every((field) => cell[field] === EMPTY_CELL[field])) return null;
  if (!isFrozenCopy(value) || !isSameValue(cell, value)) return cell;
  validCells.add(value);
  return value as TableCell;
}

function validBorders(given: LooseRecord): TableCellBorders {
  return Object.fromEntries(
    TABLE_SIDES.flatMap((side) => {
      const { color, width, dash } = recordOf(given[side]);
      if (typeof color !== 'string' || !(Number(width) > 0 && Number(width) < Infinity)) return [];
      const isDashed = Array.isArray(dash) && dash.every((length) => Number(length) > 0 && Number(length) < Infinity);
      return [[side, { color, width, ...(isDashed && { dash }) }]];
    }),
  );
}

function fieldOf(value: unknown, empty: string | number | boolean): unknown {
  const usable = typeof value === typeof empty && (typeof value !== 'number' || (Number.isFinite(value) && value > 0));
  return usable ? value : empty;
}

/** If two merged cells overlap, the first one is kept. */
function validMerges(value: unknown, { rows, columns }: Pick<TableModel, 'rows' | 'columns'>): TableMerge[] {
  const sound: TableMerge[] = [];
  const table = { row: 0, column: 0, endRow: rows - 1, endColumn: columns - 1 };
  for (const candidate of Array.isArray(value) ? value.filter(isRecord) : []) {
    const merge = readMerge(candidate);
    if (!merge || !contains(table, rectOf(merge)) || merge.rowSpan * merge.columnSpan === 1) continue;
    if (!sound.some((other) => overlaps(rectOf(other), rectOf(merge)))) sound.push(merge);
  }
  return sound;
}

function readMerge({ row, column, rowSpan, columnSpan }: LooseRecord): TableMerge | null {
  const values = [row, column, rowSpan, columnSpan];
  const isValid = values.every(Number.isInteger) && Number(rowSpan) > 0 && Number(columnSpan) > 0;
  return isValid ? ({ row, column, rowSpan, columnSpan } as TableMerge) : null;
}

function within(value: unknown, low: number, high: number): number {
  const number = Math.trunc(Number(value));
  return Number.isFinite(number) ? Math.min(Math.max(number, low), high) : low;
}
