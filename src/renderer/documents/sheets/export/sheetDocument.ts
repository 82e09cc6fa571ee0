/** Creates a self-contained HTML document with the sheets of a workbook, for printing and PDF files. */
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import type { CellRange, CellStyle } from '../../../../shared/office/workbookSnapshot.ts';
import { colorOf } from './snapshotStyles.ts';

export interface PrintedCell {
  text: string;
  /** The alignment of a cell that sets none. */
  align: 'left' | 'center' | 'right';
  style: CellStyle;
}

export interface PrintedSheet {
  name: string;
  /** The widths of the columns in pixels, 0 for hidden ones. */
  columns: readonly number[];
  /** The heights of the rows in pixels, 0 for hidden ones. */
  rows: readonly number[];
  /** By row and column. */
  cells: readonly (readonly PrintedCell[])[];
  merges: readonly CellRange[];
  /** The number of frozen rows. They are repeated on every page. */
  headRows: number;
  hasGrid: boolean;
}

interface DocumentOptions {
  title: string;
  language: string;
  /** The font that is embedded, as CSS. */
  fontFaceCss: string;
}

/** The space between the margins of A4, in pixels. */
const PAGE = { portrait: 703, landscape: 1032 };
const GRID = '1px solid #d9d9d9';
const ALIGNMENTS: Readonly<Record<number, string>> = { 1: 'left', 2: 'center', 3: 'right', 4: 'justify', 6: 'justify' };
const VERTICAL: Readonly<Record<number, string>> = { 1: 'top', 2: 'middle' };
const WRAP = 3;
/** The looks of border lines by the number that the editor stores. */
const LINES = [
  '',
  ...['1px solid', '1px dotted', '1px dotted', '1px dashed', '1px dashed', '1px dashed', '3px double', '2px solid'],
  ...['2px dashed', '2px dashed', '2px dashed', '2px dashed', '3px solid'],
];

/** Returns null if all sheets are empty. */
export function sheetDocument(sheets: readonly PrintedSheet[], options: DocumentOptions): string | null {
  const filled = sheets.filter(({ columns, rows }) => sum(columns) > 0 && sum(rows) > 0);
  if (filled.length === 0) return null;
  const { title, language, fontFaceCss } = options;
  const styles = `${fontFaceCss}
@page portrait{size:A4 portrait;margin:12mm}
@page landscape{size:A4 landscape;margin:12mm}
body{margin:0;color:#000;font:11pt/1.25 Arial,"Pretendard Variable",sans-serif;print-color-adjust:exact}
section+section{break-before:page}
h2{margin:0 0 8px;font-size:11pt}
table{border-collapse:collapse;table-layout:fixed}
tr{break-inside:avoid}
td{box-sizing:border-box;padding:0 3px;overflow:hidden;white-space:pre}`;
  const sections = filled.map((sheet) => sheetSection(sheet, filled.length > 1));
  return `<!doctype html><html lang="${language}"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${styles}</style></head><body>${sections.join('')}</body></html>`;
}

/** Wide sheets are turned, and scaled down until all columns fit on the page. */
function sheetSection(sheet: PrintedSheet, hasName: boolean): string {
  const width = sum(sheet.columns);
  const side = width > PAGE.portrait ? 'landscape' : 'portrait';
  const zoom = Math.min(1, PAGE[side] / width);
  const columns = sheet.columns.filter(Boolean).map((column) => `<col style="width:${column}px">`);
  const rows = sheet.rows.map((_, row) => rowHtml(sheet, row));
  const head = rows.slice(0, sheet.headRows).join('');
  return `<section style="page:${side}">${hasName ? `<h2>${escapeHtml(sheet.name)}</h2>` : ''}<table style="zoom:${zoom.toFixed(4)};width:${width}px"><colgroup>${columns.join('')}</colgroup>${head && `<thead>${head}</thead>`}<tbody>${rows.slice(sheet.headRows).join('')}</tbody></table></section>`;
}

function rowHtml(sheet: PrintedSheet, row: number): string {
  const height = sheet.rows[row];
  if (!height) return '';
  const cells = sheet.columns.map((width, column) => (width ? cellHtml(sheet, row, column) : ''));
  return `<tr style="height:${height}px">${cells.join('')}</tr>`;
}

function cellHtml(sheet: PrintedSheet, row: number, column: number): string {
  const range = rangeOf(sheet, row, column);
  const { startRow, startColumn, endRow, endColumn } = range;
  const isShown = (sizes: readonly number[], start: number, end: number, index: number) =>
    sizes.slice(start, end + 1).findIndex(Boolean) === index - start;
  // A merged cell is written at its first visible row and column.
  if (!isShown(sheet.rows, startRow, endRow, row) || !isShown(sheet.columns, startColumn, endColumn, column)) return '';
  const cell = sheet.cells[startRow]?.[startColumn];
  if (!cell) return '<td></td>';
  const spans = [
    ['colspan', sheet.columns.slice(startColumn, endColumn + 1).filter(Boolean).length],
    ['rowspan', sheet.rows.slice(startRow, endRow + 1).filter(Boolean).length],
  ] as const;
  const attributes = spans.map(([name, count]) => (count > 1 ? ` ${name}="${count}"` : '')).join('');
  // As on the screen, a text continues over empty cells, and numbers are never cut off.
  const isOpen = cell.align === 'right' || !sheet.cells[startRow]?.[endColumn + 1]?.text;
  const css = [textCss(cell), isOpen && 'overflow:visible', borderCss(sheet, range)].filter(Boolean).join(';');
  return `<td${attributes} style="${escapeHtml(css)}">${escapeHtml(cell.text)}</td>`;
}

function rangeOf({ merges }: PrintedSheet, row: number, column: number): CellRange {
  const merge = merges.find(
    ({ startRow, endRow, startColumn, endColumn }) =>
      row >= startRow && row <= endRow && column >= startColumn && column <= endColumn,
  );
  return merge ?? { startRow: row, endRow: row, startColumn: column, endColumn: column };
}

function textCss({ style, align }: PrintedCell): string {
  const { bl, it, ul, st, fs, ff, ht, vt, tb } = style;
  const lines = [ul?.s === 1 && 'underline', st?.s === 1 && 'line-through'].filter(Boolean).join(' ');
  // Names of fonts come from imported files, so remove everything that could end the value.
  const family = typeof ff === 'string' ? ff.replace(/[^\p{L}\p{N} _-]/gu, '') : '';
  return [
    `text-align:${ALIGNMENTS[ht ?? 0] ?? align}`,
    `vertical-align:${VERTICAL[vt ?? 0] ?? 'bottom'}`,
    bl === 1 && 'font-weight:bold',
    it === 1 && 'font-style:italic',
    lines && `text-decoration:${lines}`,
    fs && `font-size:${Number(fs)}pt`,
    family && `font-family:"${family}","Pretendard Variable",sans-serif`,
    tb === WRAP && 'white-space:pre-wrap;overflow-wrap:anywhere',
    cssColor(style.cl) && `color:${cssColor(style.cl)}`,
    cssColor(style.bg) && `background:${cssColor(style.bg)}`,
  ]
    .filter(Boolean)
    .join(';');
}

/**
 * Each line is drawn by the cell before it. If both neighbors had a line of their own, the browser would choose one, and
 * could show the grid in place of a border.
 */
function borderCss({ cells, hasGrid }: PrintedSheet, { startRow, startColumn, endRow, endColumn }: CellRange): string {
  const lineOf = (row: number, column: number, side: 'l' | 'r' | 't' | 'b') => {
    const line = cells[row]?.[column]?.style.bd?.[side];
    const look = LINES[line?.s ?? 0];
    return look ? `${look} ${cssColor(line?.cl) ?? '#000'}` : undefined;
  };
  const grid = hasGrid ? GRID : 'none';
  const lines = {
    right: lineOf(endRow, endColumn, 'r') ?? lineOf(startRow, endColumn + 1, 'l') ?? grid,
    bottom: lineOf(endRow, endColumn, 'b') ?? lineOf(endRow + 1, startColumn, 't') ?? grid,
    ...(startColumn === 0 && { left: lineOf(startRow, 0, 'l') ?? grid }),
    ...(startRow === 0 && { top: lineOf(0, startColumn, 't') ?? grid }),
  };
  return Object.entries(lines)
    .map(([side, line]) => `border-${side}:${line}`)
    .join(';');
}

function cssColor(color: CellStyle['cl']): string | undefined {
  const argb = colorOf(color)?.argb;
  return argb && `#${argb.slice(2)}`;
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
