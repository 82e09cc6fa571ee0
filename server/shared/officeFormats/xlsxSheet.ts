/** Writes one sheet of an Excel workbook. */

import { excelFormulaText } from '../../../src/shared/office/excelFormulaText.ts';
import { columnName, type FormulaOf, formulasOf } from '../../../src/shared/office/sheetFormulas.ts';
import {
  type CellRange,
  type CellSnapshot,
  SHEET_MAX_COLUMNS,
  SHEET_MAX_ROWS,
  type SheetSnapshot,
} from '../../../src/shared/office/workbookSnapshot.ts';
import { finiteNumberOf } from '../../../src/shared/records/looseValues.ts';
import { RELATIONSHIPS } from './openXmlParts.ts';
import type { StyleBook } from './xlsxStyles.ts';
import { element, escapeXml } from './xml.ts';

/**
 * The style sheet part uses this namespace too. Its module imports the constant from here, while
 * the import in the other direction is only a type, so the two don't depend on each other in a
 * circle at run time.
 */
export const SPREADSHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

/** The workbook stores each text once. Cells refer to it by its index, in order of first use. */
export type SharedStrings = Map<string, number>;

/**
 * Both lists grow while cells are written, and the cells hold plain indexes into them. Write the
 * parts for styles and strings from the same two lists, after the last sheet that uses them.
 */
interface WorkbookLists {
  styles: StyleBook;
  strings: SharedStrings;
}

const DEFAULT_COLUMN_PX = 72;
/**
 * In points, unlike the column default above, which is in pixels.
 */
const DEFAULT_ROW_HEIGHT = 16.5;
/**
 * Rejects keys such as "01" or "-1". "01" would become the same number as "1" and would also break
 * the ascending order, because JavaScript doesn't treat it as an integer key.
 */
const INDEX = /^(?:0|[1-9]\d*)$/;

export function sheetXml(sheet: SheetSnapshot, lists: WorkbookLists, { isFirst = false } = {}): string {
  const merges = (sheet.mergeData ?? []).filter(isMergeable);
  const { xml: rows, lastRow, lastColumn } = rowsXml(sheet, lists);
  // A merged range can reach beyond the last cell that has data. With cells up to B3 and a merge
  // of A1:D2, the used range ends at D3.
  const end = cellRef(
    merges.reduce((last, { endRow }) => Math.max(last, endRow), lastRow),
    merges.reduce((last, { endColumn }) => Math.max(last, endColumn), lastColumn),
  );
  const view = { tabSelected: isFirst ? 1 : undefined, workbookViewId: 0 };
  const columns = columnsXml(sheet);
  return element(
    'worksheet',
    { xmlns: SPREADSHEET, 'xmlns:r': RELATIONSHIPS },
    element('dimension', { ref: `A1:${end}` }),
    element('sheetViews', {}, element('sheetView', view, paneXml(sheet))),
    element('sheetFormatPr', {
      defaultColWidth: pxToWidth(finiteNumberOf(sheet.defaultColumnWidth) || DEFAULT_COLUMN_PX),
      defaultRowHeight: DEFAULT_ROW_HEIGHT,
    }),
    columns.length > 0 ? element('cols', {}, ...columns) : '',
    element('sheetData', {}, rows),
    merges.length > 0 ? element('mergeCells', { count: merges.length }, ...merges.map(mergeXml)) : '',
    element('pageMargins', { left: 0.7, right: 0.7, top: 0.75, bottom: 0.75, header: 0.3, footer: 0.3 }),
  );
}

/**
 * Both indexes start at 0, so row 4 and column 2 give C5.
 */
export function cellRef(row: number, column: number): string {
  return columnName(column) + (row + 1);
}

/** Excel measures widths in characters of its standard font, plus five pixels of padding. */
function pxToWidth(pixels: number): number {
  // For example, the default of 72 pixels gives 67 / 7, rounded to 9.57. Columns of 12 pixels or
  // less get the minimum of 1.
  return Math.max(1, Math.round(((pixels - 5) / 7) * 100) / 100);
}

/** Doesn't use `element()`, which would be too slow for millions of cells. */
function rowsXml(sheet: SheetSnapshot, lists: WorkbookLists) {
  const { cellData = {} } = sheet;
  const formulaOf = formulasOf(sheet);
  let lastRow = 0;
  let lastColumn = 0;
  const names: string[] = [];
  const rows = indexesOf(cellData, SHEET_MAX_ROWS).map((row) => {
    const cells = cellData[row] ?? {};
    // Rows come in ascending order, so the last assignment to `lastRow` is the highest row with a
    // cell. Columns start over in each row and therefore need the maximum. Names are kept across
    // rows, so each is computed once.
    const cellsXml = indexesOf(cells, SHEET_MAX_COLUMNS).map((column) => {
      lastRow = row;
      lastColumn = Math.max(lastColumn, column);
      names[column] ??= columnName(column);
      const cell = cells[column] ?? {};
      return cellXml(`${names[column]}${row + 1}`, cell, formulaOf(cell, row, column), lists);
    });
    return `<row r="${row + 1}">${cellsXml.join('')}</row>`;
  });
  return { xml: rows.join(''), lastRow, lastColumn };
}

function cellXml(
  ref: string,
  cell: CellSnapshot,
  formula: ReturnType<FormulaOf>,
  { styles, strings }: WorkbookLists,
): string {
  const { v: value, t: type } = cell;
  // Comes before the returns below, so that formulas and empty cells keep their format as well.
  // Index 0 is the default format and needs no attribute.
  const format = styles.cellXf(cell.s);
  const start = `<c r="${ref}"${format > 0 ? ` s="${format}"` : ''}`;
  // No value is written: Excel calculates the whole workbook when it opens.
  if (formula) return `${start}><f>${escapeXml(excelFormulaText(formula.slice(1)))}</f></c>`;
  // Type 3 marks a boolean even if the value is stored as the number 1 or 0, so this check must
  // come before the one for numbers.
  if (type === 3 || typeof value === 'boolean') return `${start} t="b"><v>${value ? 1 : 0}</v></c>`;
  // Type 2 marks a number. If no finite number results, a string is still written as text below,
  // and other values leave a cell with only its format.
  const number = typeof value === 'number' || type === 2 ? finiteNumberOf(value) : null;
  if (number !== null) return `${start}><v>${number}</v></c>`;
  // An empty string counts as text only if the cell has type 1.
  if (typeof value !== 'string' || (value === '' && type !== 1)) return `${start}/>`;
  // The size of the map is the next free index: after two different texts, a new one gets 2, while
  // the first one still gets 0. This works only as long as entries are never removed.
  const place = strings.get(value) ?? strings.size;
  if (place === strings.size) strings.set(value, place);
  return `${start} t="s"><v>${place}</v></c>`;
}

function columnsXml({ columnData = {} }: SheetSnapshot): string[] {
  return indexesOf(columnData, SHEET_MAX_COLUMNS).flatMap((column) => {
    const width = columnData[column]?.w;
    // Columns without a usable width are left out and get the sheet's default width.
    if (typeof width !== 'number' || !Number.isFinite(width) || width <= 0) return [];
    return element('col', { min: column + 1, max: column + 1, width: pxToWidth(width), customWidth: 1 });
  });
}

function paneXml({ freeze }: SheetSnapshot): string {
  const rows = Math.max(0, freeze?.ySplit ?? 0);
  const columns = Math.max(0, freeze?.xSplit ?? 0);
  if (rows === 0 && columns === 0) return '';
  const side = columns > 0 ? 'Right' : 'Left';
  // `topLeftCell` is the first cell that scrolls. One frozen row gives A2 and the pane
  // `bottomLeft`; two frozen columns give C1 and `topRight`; both together give C2 and
  // `bottomRight`.
  return element('pane', {
    xSplit: columns || undefined,
    ySplit: rows || undefined,
    topLeftCell: cellRef(rows, columns),
    activePane: `${rows > 0 ? 'bottom' : 'top'}${side}`,
    state: 'frozen',
  });
}

/** Excel reports the file as damaged and drops data if a merged range is invalid. */
function isMergeable({ startRow, startColumn, endRow, endColumn }: CellRange): boolean {
  const isInside = [startRow, startColumn, endRow, endColumn].every((index) => Number.isInteger(index) && index >= 0);
  // A range of a single cell is dropped, too, since it merges nothing.
  const isRange = endRow >= startRow && endColumn >= startColumn && (endRow > startRow || endColumn > startColumn);
  return isInside && isRange && endRow < SHEET_MAX_ROWS && endColumn < SHEET_MAX_COLUMNS;
}

function mergeXml({ startRow, startColumn, endRow, endColumn }: CellRange): string {
  return element('mergeCell', { ref: `${cellRef(startRow, startColumn)}:${cellRef(endRow, endColumn)}` });
}

/** Returns the valid row or column indexes below the limit. JavaScript objects keep integer keys in ascending order. */
function indexesOf(record: object, limit: number): number[] {
  const indexes = Object.keys(record).filter((key) => INDEX.test(key));
  return indexes.map(Number).filter((index) => index < limit);
}
