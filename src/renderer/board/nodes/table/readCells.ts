/**
 * Reads table cells from the clipboard. Cells from a board keep their formatting; from other programs only the text, its
 * alignment, bold text and colors are used.
 */
import { applyTableCommand, fitsTable, type TableBlock } from '../../../../shared/board/table/tableCommands.ts';
import {
  createTable,
  EMPTY_CELL,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  normalizeTable,
  type TableCell,
  type TableMerge,
  type TableModel,
} from '../../../../shared/board/table/tableModel.ts';
import { TABLE_ATTRIBUTE, textToLines } from '../../../../shared/board/table/tableTransfer.ts';
import { cssColorToHex } from '../../../ui/cssColor.ts';
import { firstTextOf, textsOf, textWithLines } from '../../text/copiedLines.ts';
import { withShownText } from '../../text/shownText.ts';
import { createStyleReader } from './copiedStyles.ts';
import { withoutLayoutTables } from './layoutTables.ts';
import { correctSpreadsheetTables, removeEmptyRest } from './spreadsheetTables.ts';

type Transfer = Pick<DataTransfer, 'getData'>;

interface CopiedCells extends TableBlock {
  /** Only if the cells come from a board or slides. */
  columnWidths?: readonly number[];
}

/** Reads cells for a paste into a table. Any text is accepted. */
export function readCells(transfer: Transfer): CopiedCells | null {
  const table = parse(transfer).querySelector('table');
  const block = table && blockOf(table);
  if (block?.cells.length) return block;
  const text = transfer.getData('text/plain');
  if (!text) return null;
  const lines = textToLines(text).slice(0, MAX_READ_ROWS);
  return { cells: lines.map((line) => line.slice(0, MAX_READ_COLUMNS).map((cell) => ({ text: cell }))) };
}

/** Reads cells for a paste into an open cell. Returns null for a text, which belongs at the caret. */
export function readSeveralCells(transfer: Transfer): TableBlock | null {
  const body = parse(transfer);
  const isTable = body.childNodes.length
    ? tableAlone(body)?.matches('table')
    : transfer.getData('text/plain').includes('\t');
  const block = isTable ? readCells(transfer) : null;
  return block && block.cells.flat().length > 1 ? block : null;
}

/**
 * Returns the text if a single cell was copied, otherwise null. Excel adds a line break to the plain text of a cell, and
 * quotes if it has several lines.
 */
export function readSingleCell(transfer: Transfer): string | null {
  if (!hasOnlyCells(transfer) || readSeveralCells(transfer)) return null;
  return readCells(transfer)?.cells[0]?.[0]?.text || null;
}

export interface PastedTable {
  table: TableModel;
  /** False if the clipboard contains more cells than a table can have. */
  isWhole: boolean;
}

/** Reads a new table for a paste onto the board. Returns null unless the clipboard contains only a table or an estimate. */
export function readWholeTable(transfer: Transfer): PastedTable | null {
  const body = parse(transfer);
  const lines = body.childNodes.length ? [] : textToLines(transfer.getData('text/plain'));
  const isEven = lines.length > 1 && lines.every(({ length }) => length > 1 && length === lines[0]?.length);
  const block = tableAlone(body) || isEven ? readCells(transfer) : null;
  const isTable = block && block.cells.reduce((count, line) => count + line.length, 0) > 1;
  const model = isTable && applyTableCommand(createTable(1, 1), null, { action: 'paste-cells', payload: block })?.model;
  if (!model) return null;
  const columnWidths = widthsFor(model, block.columnWidths);
  return { table: { ...model, columnWidths }, isWhole: fitsTable(block) };
}

/**
 * Returns whether only cells with text were copied. Spreadsheets also put an image of them on the clipboard, even of a
 * single cell.
 */
export function hasOnlyCells(transfer: Transfer): boolean {
  const table = tableAlone(parse(transfer));
  return Boolean(table?.matches('table') && table.textContent.trim()) && !table?.querySelector('img');
}

/** An estimate is also read as one table, without its title and notes. */
const TABLES = 'table, .page-estimate';

/** Returns the tables in copied HTML that has no layout tables. Google Docs, Word and mails wrap them in other elements. */
export function tablesIn(body: Element): Element[] {
  return [...body.querySelectorAll(TABLES)].filter((table) => !table.parentElement?.closest(TABLES));
}

function parse(transfer: Transfer): HTMLElement {
  // `DOMParser` creates an inactive document: it runs no scripts and loads nothing.
  const html = withoutLayoutTables(withShownText(transfer.getData('text/html'), transfer.getData('text/plain')));
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const hidden of body.querySelectorAll('style, script, meta')) hidden.remove();
  correctSpreadsheetTables(body);
  removeEmptyRest(body);
  return body;
}

/** Returns the table or estimate if there is nothing else. */
function tableAlone(body: Element): Element | null {
  const [table, ...others] = tablesIn(body);
  const isAlone = table && !others.length && body.textContent.trim() === table.textContent.trim();
  return isAlone ? table : null;
}

function blockOf(table: HTMLTableElement): CopiedCells {
  return cellsFromBoard(table.getAttribute(TABLE_ATTRIBUTE)) ?? cellsFromHtml(table);
}

function cellsFromBoard(marked: string | null): CopiedCells | null {
  if (!marked) return null;
  try {
    const { rows, columns, columnWidths, cells, merges } = normalizeTable(JSON.parse(marked));
    const lineOf = (row: number) => cells.slice(row * columns, (row + 1) * columns).map((cell) => cell ?? EMPTY_CELL);
    return { cells: Array.from({ length: rows }, (_, row) => lineOf(row)), merges, columnWidths };
  } catch {
    // The data is damaged or from a newer release. The caller falls back to the text of the HTML table.
    return null;
  }
}

/**
 * Reads an HTML table. Merged cells also fill the positions that they cover, or the cells after them would move to the
 * left.
 */
function cellsFromHtml(table: HTMLTableElement): TableBlock {
  const rows = [...table.rows].slice(0, MAX_READ_ROWS);
  const cells = rows.map((): Partial<TableCell>[] => []);
  const styleOf = createStyleReader(table.ownerDocument);
  const contentOf = (cell: HTMLTableCellElement): Partial<TableCell> => {
    // Word and Hangul align the paragraphs in the cell.
    const paragraph = firstTextOf(cell)?.parentElement?.closest<HTMLElement>('p, div, td, th') ?? cell;
    const textAlign = styleOf(paragraph, 'textAlign') || styleOf(cell, 'textAlign');
    return {
      text: textWithLines(cell),
      ...(/^(center|right)$/.test(textAlign) && { textAlign }),
      ...(isBold(cell, styleOf) && { fontWeight: 700 }),
      ...colorsOf(cell, styleOf),
    };
  };
  const merges: TableMerge[] = [];
  for (const [row, { cells: given }] of rows.entries()) {
    const line = cells[row] ?? [];
    let column = 0;
    for (const cell of given) {
      while (line[column]) column += 1;
      const rowSpan = Math.min(cell.rowSpan || 1, rows.length - row);
      const columnSpan = Math.min(cell.colSpan, MAX_READ_COLUMNS - column);
      if (columnSpan < 1) break;
      for (let down = 0; down < rowSpan; down += 1) {
        for (let across = 0; across < columnSpan; across += 1) {
          const covered = cells[row + down];
          if (covered) covered[column + across] = down + across ? { text: '' } : contentOf(cell);
        }
      }
      if (rowSpan * columnSpan > 1) merges.push({ row, column, rowSpan, columnSpan });
    }
  }
  const columns = Math.max(0, ...cells.map(({ length }) => length));
  return { cells: cells.map((line) => Array.from({ length: columns }, (_, at) => line[at] ?? { text: '' })), merges };
}

type StyleReader = ReturnType<typeof createStyleReader>;

function isBold(cell: HTMLTableCellElement, styleOf: StyleReader): boolean {
  return stylesOfText(cell, (element) => {
    return styleOf(element, 'fontWeight') || (element.matches('b, strong') ? 'bold' : '');
  }).every((weight) => weight === 'bold' || Number(weight) >= 600);
}

/**
 * Browsers also copy the white background and the dark gray text of ordinary cells. These stay as they are on the board,
 * where they would be unreadable in the dark theme.
 */
function colorsOf(cell: HTMLTableCellElement, styleOf: StyleReader): Partial<TableCell> {
  const backgroundColor = hexOf(styleOf(cell, 'backgroundColor'));
  const isFilled = backgroundColor !== '' && backgroundColor !== '#ffffff';
  const [color = '', ...others] = new Set(stylesOfText(cell, (element) => hexOf(styleOf(element, 'color'))));
  const hasTextColor = color !== '' && !others.length && (isFilled || isColorful(color));
  return { ...(isFilled && { backgroundColor }), ...(hasTextColor && { textColor: color }) };
}

/** Returns the style of each part of the text. Spreadsheets format the cell, and Word the text in it. */
function stylesOfText(cell: HTMLTableCellElement, styleOf: (element: HTMLElement) => string): string[] {
  const inheritedBy = (element: HTMLElement | null): string => {
    if (!element) return '';
    return styleOf(element) || (element === cell ? '' : inheritedBy(element.parentElement));
  };
  const parents = [...textsOf(cell)].map(({ parentElement }) => parentElement);
  return (parents.length ? parents : [cell]).map(inheritedBy);
}

/** Tables have thousands of cells, but only a few colors. */
const hexColors = new Map<string, string>();

function hexOf(color: string): string {
  const hex = hexColors.get(color) ?? cssColorToHex(color) ?? '';
  hexColors.set(color, hex);
  return hex;
}

function isColorful(hex: string): boolean {
  const parts = [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16));
  return Math.max(...parts) - Math.min(...parts) >= 64;
}

/** One row and column more than a table can have, so that the paste can report missing cells. */
const MAX_READ_ROWS = MAX_TABLE_ROWS + 1;
const MAX_READ_COLUMNS = MAX_TABLE_COLUMNS + 1;

/** Widths relative to a default column. */
const LETTER = 0.12;
const PADDING = 0.2;
const NARROWEST = 0.6;
const WIDEST = 2.7;

/**
 * Returns column widths that depend on the longest line of text in each column. If the user has resized some of the copied
 * columns, all keep their proportions.
 */
function widthsFor({ columns, cells }: TableModel, copied: readonly number[] = []): number[] {
  const widths = Array.from({ length: columns }, (_, column) => {
    const texts = cells.flatMap((cell, index) => (index % columns === column && cell ? cell.text.split('\n') : []));
    const longest = Math.max(0, ...texts.map(lettersOf));
    return Math.min(WIDEST, Math.max(NARROWEST, longest * LETTER + PADDING));
  });
  if (new Set(copied).size < 2) return widths;
  const scale = sumOf(widths) / sumOf(copied);
  return copied.map((width) => width * scale);
}

function sumOf(widths: readonly number[]): number {
  return widths.reduce((sum, width) => sum + width, 0);
}

/** Hangul letters are almost twice as wide as Latin ones. */
function lettersOf(text: string): number {
  return [...text].reduce((sum, letter) => sum + (letter > '\u1100' ? 1 : 0.6), 0);
}
