/** Converts cells to and from the clipboard formats of spreadsheets and other programs. */
import { escapeHtml } from '../text/html.ts';
import { tableCellHtml } from './tableInput.ts';
import {
  cellIndex,
  contains,
  normalizeTable,
  rectOf,
  type TableModel,
  type TableRect,
  visibleTableCells,
} from './tableModel.ts';

/** An HTML attribute with the complete table, because spreadsheet markup doesn't contain everything. */
export const TABLE_ATTRIBUTE = 'data-board-cells';

/** With any other line break, spreadsheets would start a new cell. */
const BREAK_IN_CELL = '<br style="mso-data-placement:same-cell">';

/** Spreadsheets would turn "00123" into 123, "3-5" into a date, and the last digits of long numbers into zeros. */
const MISREAD_TEXT = /^\s*(?:0\d+|\d{1,3}(?:[-/]\d{1,3}){1,2}|\d{16,})\s*$/;
const TEXT_FORMAT = "mso-number-format:'\\@'";

/** Returns the style that a copied cell needs so that spreadsheets keep its text, or null if they read it correctly. */
export function textFormatFor(text: string): string | null {
  return MISREAD_TEXT.test(text) ? TEXT_FORMAT : null;
}

export function tablePart(table: TableModel, rect: TableRect): TableModel {
  const { row, column, endRow, endColumn } = rect;
  const rows = endRow - row + 1;
  const columns = endColumn - column + 1;
  return normalizeTable({
    rows,
    columns,
    rowHeights: table.rowHeights.slice(row, endRow + 1),
    columnWidths: table.columnWidths.slice(column, endColumn + 1),
    cells: Array.from({ length: rows * columns }, (_, index) => {
      const place = cellIndex(table, row + Math.floor(index / columns), column + (index % columns));
      return table.cells[place] ?? null;
    }),
    merges: table.merges
      .filter((merge) => contains(rect, rectOf(merge)))
      .map((merge) => ({ ...merge, row: merge.row - row, column: merge.column - column })),
  });
}

export function tableToHtml(table: TableModel): string {
  const lines = Map.groupBy(visibleTableCells(table), ({ row }) => row);
  const rows = Array.from({ length: table.rows }, (_, row) => {
    const cells = (lines.get(row) ?? []).map(({ cell, rowSpan, columnSpan }) => {
      const spans = `${rowSpan > 1 ? ` rowspan="${rowSpan}"` : ''}${columnSpan > 1 ? ` colspan="${columnSpan}"` : ''}`;
      const html = tableCellHtml(cell).replace('<td', `<td${spans}`).replaceAll('\n', BREAK_IN_CELL);
      const format = textFormatFor(cell.text);
      return format ? html.replace('style="', `style="${format};`) : html;
    });
    return `<tr>${cells.join('')}</tr>`;
  });
  return `<table ${TABLE_ATTRIBUTE}="${escapeHtml(JSON.stringify(table))}">${rows.join('')}</table>`;
}

/** Returns tab-separated text. Cells with tabs, line breaks or quotes are quoted. */
export function tableToText(table: TableModel): string {
  const texts = Array.from({ length: table.rows }, () => Array.from({ length: table.columns }, () => ''));
  for (const { row, column, cell } of visibleTableCells(table)) {
    const line = texts[row];
    if (line) line[column] = /[\t\n"]/.test(cell.text) ? `"${cell.text.replaceAll('"', '""')}"` : cell.text;
  }
  return texts.map((line) => line.join('\t')).join('\n');
}

/** Parses tab-separated text. A quote that is never closed or that fills a cell belongs to the text. */
export function textToLines(text: string): string[][] {
  const lines: string[][] = [[]];
  const cells = /(?:"(?!\r?\n[^"]*\t|\t)((?:[^"]|"")*)"(?=[\t\r\n]|$)|([^\t\r\n]*))(\t|\r?\n|\r|$)/y;
  const whole = text.replace(/\r?\n$/, '');
  // Spreadsheets only quote texts with these characters. Other quotes belong to the text.
  if (!/[\t\r\n]|""/.test(whole)) return [[whole]];
  for (let match = cells.exec(whole); match; match = cells.exec(whole)) {
    const [, quoted, plain = '', end] = match;
    lines.at(-1)?.push(quoted === undefined ? plain : quoted.replaceAll('""', '"').replaceAll('\r\n', '\n'));
    if (!end) break;
    if (end !== '\t') lines.push([]);
  }
  return lines;
}
