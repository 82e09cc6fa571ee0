/** Creates a self-contained HTML document with the sheets of a workbook, for printing and PDF files. */
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import type { BorderLine, CellRange, CellStyle } from '../../../../shared/office/workbookSnapshot.ts';
import { isSafeLink } from '../../../../shared/records/safeLinks.ts';
import type { FormattedPart } from './formattedParts.ts';
import { colorOf } from './snapshotStyles.ts';

export interface PrintedCell {
  text: string;
  /** The width of the text on one line, in pixels. */
  textWidth: number;
  /** The alignment of a cell that sets none. */
  align: 'left' | 'center' | 'right';
  style: CellStyle;
  /** Set if the text has several formats. */
  parts?: readonly FormattedPart[];
  link?: string | undefined;
  /** The bar of a conditional format. */
  bar?: PrintedBar;
  /** The icon of a conditional format, as a data URL. */
  icon?: string;
}

export interface PrintedBar {
  color: string;
  isGradient: boolean;
  /** In percent of the cell. Negative bars grow from `start` to the left. */
  start: number;
  length: number;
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

interface PlacedSheet extends PrintedSheet {
  /** The width between the margins of the paper, in pixels of the sheet. */
  paperWidth: number;
  /**
   * Merged cells whose color is drawn row by row. At the end of a page, the cells themselves continue below the last row up to
   * the edge of the paper.
   */
  coloredByRow: readonly CellRange[];
}

interface DocumentOptions {
  title: string;
  language: string;
  /** The font that is embedded, as CSS. */
  fontFaceCss: string;
}

/** The space between the margins of A4, in pixels. */
const PAGE = { portrait: 703, landscape: 1032 };
/** Texts that continue beyond the last column get this much space before they wrap at the edge of the paper. */
const MIN_OPEN_TEXT = 200;
const GRID = '1px solid #d9d9d9';
const ALIGNMENTS: Readonly<Record<number, string>> = { 1: 'left', 2: 'center', 3: 'right', 4: 'justify', 6: 'justify' };
const VERTICAL: Readonly<Record<number, string>> = { 1: 'top', 2: 'middle' };
const CLIP = 2;
const WRAP = 3;
/** On both sides of a cell. */
const PADDING = 3;
const ICON = 15;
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
  // A row with a merged cell would only break below the whole cell, and leave the rest of the page empty.
  const styles = `${fontFaceCss}
@page portrait{size:A4 portrait;margin:12mm}
@page landscape{size:A4 landscape;margin:12mm}
body{margin:0;color:#000;font:11pt/1.25 Arial,"Pretendard Variable",sans-serif;print-color-adjust:exact}
section+section{break-before:page}
h2{margin:0 0 8px;font-size:11pt}
table{border-collapse:collapse;table-layout:fixed;isolation:isolate}
tr:has(i){position:relative}
tr:not(:has(>[rowspan])){break-inside:avoid}
i{position:absolute;z-index:-1;bottom:0}
td{box-sizing:border-box;padding:0 ${PADDING}px;overflow:hidden;white-space:pre}`;
  const sections = filled.map((sheet) => sheetSection(sheet, filled.length > 1));
  return `<!doctype html><html lang="${language}"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${styles}</style></head><body>${sections.join('')}</body></html>`;
}

/** Wide sheets are turned, and scaled down until all columns fit on the page. */
function sheetSection(sheet: PrintedSheet, hasName: boolean): string {
  const width = sum(sheet.columns);
  const needed = Math.max(width, endOfOpenTexts(sheet));
  const side = needed > PAGE.portrait ? 'landscape' : 'portrait';
  const zoom = Math.min(1, PAGE[side] / needed);
  const coloredByRow = sheet.merges.filter(
    (merge) => merge.endRow > merge.startRow && fillOf(sheet, merge) && hasCellInEachRow(sheet, merge),
  );
  const placed = { ...sheet, paperWidth: PAGE[side] / zoom, coloredByRow };
  const columns = sheet.columns.filter(Boolean).map((column) => `<col style="width:${column}px">`);
  const rows = sheet.rows.map((_, row) => rowHtml(placed, row));
  // Cells can't continue from the header into the body.
  const isClosed = sheet.merges.every(({ startRow, endRow }) => startRow >= sheet.headRows || endRow < sheet.headRows);
  const headRows = isClosed ? sheet.headRows : 0;
  const head = rows.slice(0, headRows).join('');
  return `<section style="page:${side}">${hasName ? `<h2>${escapeHtml(sheet.name)}</h2>` : ''}<table style="zoom:${zoom.toFixed(4)};width:${width}px"><colgroup>${columns.join('')}</colgroup>${head && `<thead>${head}</thead>`}<tbody>${rows.slice(headRows).join('')}</tbody></table></section>`;
}

function endOfOpenTexts(sheet: PrintedSheet): number {
  let end = 0;
  for (const [row, height] of sheet.rows.entries()) {
    if (!height) continue;
    for (const [column, cell] of (sheet.cells[row] ?? []).entries()) {
      if (!sheet.columns[column] || !cell.text || !isOpenText(sheet, rangeOf(sheet, row, column), cell)) continue;
      end = Math.max(end, sum(sheet.columns.slice(0, column)) + Math.min(cell.textWidth, MIN_OPEN_TEXT));
    }
  }
  return end;
}

/** Returns whether nothing follows the text in its row, so that it can continue up to the edge of the paper. */
function isOpenText(sheet: PrintedSheet, range: CellRange, cell: PrintedCell): boolean {
  const { tb } = cell.style;
  const isLimited = tb === CLIP || tb === WRAP || cell.align === 'right' || turnCss(cell.style) !== '';
  return !isLimited && roomOf(sheet, range, cell) === Infinity;
}

function rowHtml(sheet: PlacedSheet, row: number): string {
  const height = sheet.rows[row];
  if (!height) return '';
  const cells = sheet.columns.map((width, column) => (width ? cellHtml(sheet, row, column) : ''));
  return `<tr style="height:${height}px">${cells.join('').replace('>', () => `>${colorsOfRow(sheet, row)}`)}</tr>`;
}

function colorsOfRow(sheet: PlacedSheet, row: number): string {
  const { columns } = sheet;
  const ranges = columns.map((_, column) => rangeOf(sheet, row, column));
  const colors = ranges.map((range, column) => {
    const color = range.startColumn === column && isColoredByRow(sheet, range) && fillOf(sheet, range);
    if (!color) return '';
    const left = sum(columns.slice(0, column));
    const width = sum(columns.slice(column, range.endColumn + 1));
    // Without an overlap, PDF viewers show thin lines between the rows.
    const top = row === range.startRow ? 0 : -1;
    return `<i style="top:${top}px;left:${left}px;width:${width}px;background:${color}"></i>`;
  });
  return colors.join('');
}

/** The cells beside a merged one have to be colored in the same way. Otherwise, their colors would cover the borders. */
function isColoredByRow({ coloredByRow }: PlacedSheet, range: CellRange): boolean {
  const { startRow, endRow } = range;
  const isBeside = coloredByRow.some((merge) => startRow >= merge.startRow && startRow <= merge.endRow);
  return coloredByRow.includes(range) || (startRow === endRow && isBeside);
}

function fillOf({ cells }: Pick<PrintedSheet, 'cells'>, { startRow, startColumn }: CellRange) {
  return cssColor(cells[startRow]?.[startColumn]?.style.bg);
}

/** The colors of a row are in its first cell. Some rows consist only of merged cells that begin above. */
function hasCellInEachRow(sheet: PrintedSheet, { startRow, endRow }: CellRange): boolean {
  return sheet.rows.slice(startRow, endRow + 1).every((height, index) => {
    const row = startRow + index;
    return !height || sheet.columns.some((width, column) => width && rangeOf(sheet, row, column).startRow === row);
  });
}

function cellHtml(sheet: PlacedSheet, row: number, column: number): string {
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
  const width = sum(sheet.columns.slice(startColumn, endColumn + 1));
  const room = cell.style.tb === CLIP ? width : roomOf(sheet, range, cell);
  const isOpen = room > width;
  const look = isColoredByRow(sheet, range) ? { ...cell, style: { ...cell.style, bg: null } } : cell;
  const css = [textCss(look), isOpen && 'overflow:visible', borderCss(sheet, range)].filter(Boolean).join(';');
  const toEdge = sheet.paperWidth - sum(sheet.columns.slice(0, startColumn));
  const content =
    cell.textWidth > toEdge && isOpenText(sheet, range, cell)
      ? `<div style="width:${Math.floor(toEdge) - 2 * PADDING}px;white-space:pre-wrap;overflow-wrap:anywhere">${contentHtml(cell, Infinity)}</div>`
      : contentHtml(cell, isOpen ? room : Infinity);
  return `<td${attributes} style="${escapeHtml(css)}">${content}</td>`;
}

/**
 * Returns the width for the text. As on the screen, it continues over empty cells up to the next text or merged cell, and
 * numbers are never cut off.
 */
function roomOf(
  { columns, cells, merges }: PrintedSheet,
  { startRow, endRow, startColumn, endColumn }: CellRange,
  { align, style }: PrintedCell,
): number {
  if (align === 'right' || turnCss(style)) return Infinity;
  const rows = cells.slice(startRow, endRow + 1);
  const mergesBeside = merges.filter((merge) => merge.startRow <= endRow && merge.endRow >= startRow);
  const isTaken = (column: number) =>
    rows.some((row) => row[column]?.text) ||
    mergesBeside.some((merge) => column >= merge.startColumn && column <= merge.endColumn);
  const next = columns.findIndex((width, column) => column > endColumn && width && isTaken(column));
  return next < 0 ? Infinity : sum(columns.slice(startColumn, next));
}

function contentHtml({ text, parts, link, align, style }: PrintedCell, room: number): string {
  const words = parts
    ? parts
        .map((part) => `<span style="${escapeHtml(fontCss(part.style ?? {}))}">${escapeHtml(part.text)}</span>`)
        .join('')
    : escapeHtml(text);
  const html = isSafeLink(link) ? `<a href="${escapeHtml(link)}">${words}</a>` : words;
  const side = ALIGNMENTS[style.ht ?? 0] ?? align;
  const margin = { center: ';margin:auto', right: ';margin-left:auto' }[side] ?? '';
  const end = `width:max-content;max-width:${room - 2 * PADDING}px;overflow:hidden${margin}`;
  const css = turnCss(style) || (room < Infinity && style.tb !== WRAP && end);
  return css && text ? `<div style="${css}">${html}</div>` : html;
}

/** Returns an empty string for horizontal texts. */
function turnCss(style: CellStyle): string {
  const { a: angle = 0, v } = style.tr ?? {};
  if (v === 1) return 'display:inline-block;writing-mode:vertical-rl;text-orientation:upright';
  // The text begins in a corner of the cell and continues across the lines.
  if (isTilted(style))
    return `display:inline-block;margin-left:1em;transform-origin:0 ${angle < 0 ? 100 : 0}%;rotate:${Number(angle)}deg`;
  return angle
    ? `display:inline-block;writing-mode:vertical-rl;text-orientation:sideways;rotate:${angle < 0 ? 180 : 0}deg`
    : '';
}

/** Returns false for horizontal and vertical texts. */
function isTilted({ tr }: CellStyle): boolean {
  return tr?.v !== 1 && (tr?.a ?? 0) % 90 !== 0;
}

function rangeOf({ merges }: PrintedSheet, row: number, column: number): CellRange {
  const merge = merges.find(
    ({ startRow, endRow, startColumn, endColumn }) =>
      row >= startRow && row <= endRow && column >= startColumn && column <= endColumn,
  );
  return merge ?? { startRow: row, endRow: row, startColumn: column, endColumn: column };
}

function textCss({ style, align, bar, icon }: PrintedCell): string {
  const { ht, vt, tb, tr } = style;
  const isTurnedDown = (tr?.a ?? 0) > 0;
  return [
    `text-align:${ALIGNMENTS[ht ?? 0] ?? align}`,
    `vertical-align:${isTilted(style) ? (isTurnedDown ? 'top' : 'bottom') : (VERTICAL[vt ?? 0] ?? 'bottom')}`,
    tb === WRAP && 'white-space:pre-wrap;overflow-wrap:anywhere',
    fontCss(style),
    fillCss(style, [icon && `url("${icon}") ${PADDING}px 50%/${ICON}px no-repeat`, bar && barCss(bar)]),
    icon && `padding-left:${ICON + 2 * PADDING}px`,
  ]
    .filter(Boolean)
    .join(';');
}

function fontCss({ bl, it, ul, st, fs, ff, cl }: CellStyle): string {
  const lines = [ul?.s === 1 && 'underline', st?.s === 1 && 'line-through'].filter(Boolean).join(' ');
  // Names of fonts come from imported files, so remove everything that could end the value.
  const family = typeof ff === 'string' ? ff.replace(/[^\p{L}\p{N} _-]/gu, '') : '';
  return [
    bl === 1 && 'font-weight:bold',
    it === 1 && 'font-style:italic',
    lines && `text-decoration:${lines}`,
    fs && `font-size:${Number(fs)}pt`,
    family && `font-family:"${family}","Pretendard Variable",sans-serif`,
    cssColor(cl) && `color:${cssColor(cl)}`,
  ]
    .filter(Boolean)
    .join(';');
}

/** Diagonal lines are a part of the background. `marks` are the icon and the bar of a conditional format. */
function fillCss({ bg, bd }: CellStyle, marks: readonly (string | undefined)[]): string {
  const lines = [diagonalCss(bd?.tl_br, 'top right'), diagonalCss(bd?.bl_tr, 'bottom right')];
  const layers = [...lines, ...marks, cssColor(bg)];
  return layers.some(Boolean) ? `background:${layers.filter(Boolean).join()}` : '';
}

function barCss({ color: given, isGradient, start, length }: PrintedBar): string | undefined {
  const color = cssColor({ rgb: given });
  if (!color) return undefined;
  const width = Math.max(1, Math.abs(length));
  const left = length < 0 ? start - width : start;
  // A position of 100% means that the right edges meet.
  const position = width < 100 ? (left / (100 - width)) * 100 : 0;
  const side = length < 0 ? 'left' : 'right';
  return `linear-gradient(to ${side},${color},${isGradient ? '#fff' : color}) ${position.toFixed(2)}% 50%/${width.toFixed(2)}% 80% no-repeat`;
}

/** The middle of a gradient to a corner leads through the two other corners. */
function diagonalCss(line: BorderLine | null | undefined, corner: string): string | undefined {
  const color = cssColor(line?.cl) ?? '#000';
  return line?.s
    ? `linear-gradient(to ${corner},#0000 calc(50% - .5px),${color} 0 calc(50% + .5px),#0000 0)`
    : undefined;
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
