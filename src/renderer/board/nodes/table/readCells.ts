/** Reads table cells from the clipboard. Cells from a board keep their formatting; from other programs only the text is used. */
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
import { textWithLines } from '../../text/copiedLines.ts';
import { withShownText } from '../../text/shownText.ts';
import { correctSpreadsheetTables, removeEmptyRest } from './spreadsheetTables.ts';

type Transfer = Pick<DataTransfer, 'getData'>;

/** Reads cells for a paste into a table. Any text is accepted. */
export function readCells(transfer: Transfer): TableBlock | null {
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
  return model ? { table: model, isWhole: fitsTable(block) } : null;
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

/** Returns the tables in copied HTML. Google Docs, Word and mails wrap them in other elements. */
export function tablesIn(body: Element): Element[] {
  return [...body.querySelectorAll(TABLES)].filter((table) => !table.parentElement?.closest(TABLES));
}

function parse(transfer: Transfer): HTMLElement {
  // `DOMParser` creates an inactive document: it runs no scripts and loads nothing.
  const html = withShownText(transfer.getData('text/html'), transfer.getData('text/plain'));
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

function blockOf(table: HTMLTableElement): TableBlock {
  return cellsFromBoard(table.getAttribute(TABLE_ATTRIBUTE)) ?? cellsFromHtml(table);
}

function cellsFromBoard(marked: string | null): TableBlock | null {
  if (!marked) return null;
  try {
    const { rows, columns, cells, merges } = normalizeTable(JSON.parse(marked));
    const lineOf = (row: number) => cells.slice(row * columns, (row + 1) * columns).map((cell) => cell ?? EMPTY_CELL);
    return { cells: Array.from({ length: rows }, (_, row) => lineOf(row)), merges };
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
          if (covered) covered[column + across] = down + across ? { text: '' } : { text: textWithLines(cell) };
        }
      }
      if (rowSpan * columnSpan > 1) merges.push({ row, column, rowSpan, columnSpan });
    }
  }
  const columns = Math.max(0, ...cells.map(({ length }) => length));
  return { cells: cells.map((line) => Array.from({ length: columns }, (_, at) => line[at] ?? { text: '' })), merges };
}

/** One row and column more than a table can have, so that the paste can report missing cells. */
const MAX_READ_ROWS = MAX_TABLE_ROWS + 1;
const MAX_READ_COLUMNS = MAX_TABLE_COLUMNS + 1;
