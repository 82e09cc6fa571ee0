/** Reads copied tables for the items of an estimate. */
import type { TableModel } from '../../../../../../shared/board/table/tableModel.ts';
import { tableToText, textToLines } from '../../../../../../shared/board/table/tableTransfer.ts';
import { isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { type EstimateItem, normalizeEstimateData } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { createStyleReader } from '../../../../../board/nodes/table/copiedStyles.ts';
import { readSeveralCells, readSingleCell, readWholeTable } from '../../../../../board/nodes/table/readCells.ts';
import { visibleText } from '../../../../../board/nodes/table/spreadsheetTables.ts';
import { removeHiddenText, textsOf, textWithLines } from '../../../../../board/text/copiedLines.ts';
import { withShownText } from '../../../../../board/text/shownText.ts';
import { pricesInText } from './pricesInText.ts';

type Transfer = Pick<DataTransfer, 'getData'>;

/** Copied cells with a special meaning, as `keyOfCell` returns them. */
export interface CellMarks {
  /** Their whole text is struck out. */
  struckOut: ReadonlySet<string>;
  /** They are covered by a merged cell, and repeat its text. */
  repeated: ReadonlySet<string>;
}

export interface CopiedContent {
  text: string;
  /** Only if an estimate of this program was copied. */
  items: EstimateItem[] | null;
  /** Whether the copied estimate adds VAT to its prices. Null if several ones differ, or if its totals weren't copied. */
  hasVat: boolean | null;
  /** The lines with prices that were copied together with the estimate. Only its items are pasted. */
  besideEstimate: string[];
  marks: CellMarks;
  /** Whether several cells were copied, not the lines of a text. */
  isTable: boolean;
}

/** `key` is the field where the user pastes. */
export function readCopied(transfer: Transfer, key: string): CopiedContent {
  const isTable = readSeveralCells(transfer) !== null;
  const items = readCopiedItems(transfer);
  const totals = items ? [...parse(transfer.getData('text/html')).querySelectorAll('tfoot')] : [];
  // With VAT, there are three totals below the items.
  const [hasVat = null, ...others] = new Set(totals.map(({ rows }) => rows.length > 1));
  const text = readCopiedCells(transfer, key);
  const lines = textToLines(text);
  const cellsWith = (mark: string) =>
    new Set(
      lines.flatMap((line, row) => line.flatMap((cell, column) => (cell.includes(mark) ? keyOfCell(row, column) : []))),
    );
  return {
    text: text.replaceAll(STRUCK_OUT, '').replaceAll(REPEATED, ''),
    items,
    hasVat: others.length > 0 ? null : hasVat,
    besideEstimate: items ? readBesideEstimate(transfer.getData('text/html')) : [],
    isTable,
    marks: { struckOut: cellsWith(STRUCK_OUT), repeated: cellsWith(REPEATED) },
  };
}

/**
 * Returns the visible cells as tab-separated text. In their plain text, Hangul, Word and websites can write each paragraph
 * of a cell on a line of its own, so that an amount would become an item. `key` is the field for the first cell.
 */
function readCopiedCells(copied: Transfer, key: string): string {
  const transfer = markStruckOut(withShownCells(copied));
  // The table of another estimate also contains the totals.
  const table = readCopiedItems(transfer) ? null : readWholeTable(transfer);
  if (table?.isWhole) return tableToText(key.startsWith('items.') ? repeatMergedCells(table.table) : table.table);
  const html = transfer.getData('text/html');
  const text = readSingleCell(transfer) ?? visibleText(transfer.getData('text/plain'), html);
  if (table || !key.startsWith('items.')) return text;
  // Plain text has no superscript, so that the price "45,000" with the footnote mark "1)" would become 450,001.
  return textWithTables(html) ?? (/<su[bp][\s>]/i.test(html) ? textWithLines(parse(html)) : text);
}

/** Returns the items if an estimate of this program was copied. They are exact, so the user doesn't need to check them. */
export function readCopiedItems(transfer: Transfer): EstimateItem[] | null {
  const html = transfer.getData('text/html');
  if (!html.includes('data-column')) return null;
  const rows = [...parse(html).querySelectorAll('tbody tr')].filter((row) => row.querySelector('td[data-column="p"]'));
  const items = rows.flatMap((row) => {
    const cells = [...row.querySelectorAll<HTMLElement>('td[data-column]')];
    // If the whole window was copied, the numbers are in text fields.
    const texts = cells.map((cell) => [cell.dataset.column, cell.querySelector('input')?.value ?? cell.textContent]);
    const styles = cells.map(({ dataset: { column, size, weight, colour: color } }) => [
      column,
      { size, weight, color },
    ]);
    const { items: read } = normalizeEstimateData({
      items: [{ ...Object.fromEntries(texts), s: Object.fromEntries(styles) }],
    });
    return read.filter((item) => !isEstimateEmptyRow(item));
  });
  return items.length > 0 ? items : null;
}

function readBesideEstimate(html: string): string[] {
  const body = parse(html);
  for (const cell of body.querySelectorAll('td[data-column="p"]')) {
    const estimate = cell.closest('article');
    // The browser only copies the element around the estimate if the selection also contains something outside it.
    if (!estimate) return [];
    estimate.remove();
  }
  const lines = textToLines(textWithTables(body.innerHTML) ?? textWithLines(body));
  const hasAmount = (line: readonly string[]) =>
    line.length > 1 ? line.some((text) => /\d/.test(text)) : pricesInText(line.join()).length > 0;
  return lines.filter(hasAmount).map((line) => line.filter(Boolean).join(' '));
}

/** The tables in emails are read one by one, without the styles that tell which numbers are negative. */
function withShownCells(transfer: Transfer): Transfer {
  const html = withShownText(transfer.getData('text/html'), transfer.getData('text/plain'));
  return { getData: (type) => (type === 'text/html' ? html : transfer.getData(type)) };
}

/** Only the columns tell later whether a merged number belongs to each row that it covers, or is the amount of all of them. */
function repeatMergedCells(table: TableModel): TableModel {
  const cells = [...table.cells];
  const merges = table.merges.flatMap((merge) => {
    const place = merge.row * table.columns + merge.column;
    const cell = cells[place];
    return Array.from({ length: merge.rowSpan }, (_, row) => {
      if (row > 0 && cell?.text) cells[place + row * table.columns] = { ...cell, text: cell.text + REPEATED };
      return { ...merge, row: merge.row + row, rowSpan: 1 };
    });
  });
  return { ...table, cells, merges };
}

/**
 * Suppliers strike out items that they no longer offer, so these cells get a mark. Shops show the old price struck out in the same cell.
 * It is removed, because both would become one number.
 */
function markStruckOut(transfer: Transfer): Transfer {
  const content = parseStruckOut(transfer);
  if (!content) return transfer;
  for (const cell of content.body.querySelectorAll('td')) {
    const texts = [...textsOf(cell)];
    if (texts.every(content.isStruckOut)) texts.at(-1)?.after(STRUCK_OUT);
    else for (const text of texts.filter(content.isStruckOut)) text.remove();
  }
  const html = content.body.ownerDocument.documentElement.outerHTML;
  return { getData: (type) => (type === 'text/html' ? html : transfer.getData(type)) };
}

/** Copied text has no such characters. The last one stands for a table until the text around it is read. */
const [STRUCK_OUT, REPEATED, TABLE_MARK] = ['\uE001', '\uE002', '\uE000'];

/** Identifies a cell by its place in the copied text. */
export const keyOfCell = (row = -1, column = -1): string => `${row} ${column}`;

/** Returns null if nothing is struck out. */
function parseStruckOut(transfer: Transfer): { body: HTMLElement; isStruckOut: (text: Text) => boolean } | null {
  const html = transfer.getData('text/html');
  if (!/<(?:del|s|strike)[\s>]|line-through/i.test(html)) return null;
  const content = new DOMParser().parseFromString(html, 'text/html');
  const styleOf = createStyleReader(content);
  const isStruckOut = ({ parentElement: parent }: Node): boolean =>
    parent !== null &&
    (parent.matches('del, s, strike') ||
      styleOf(parent, 'textDecoration').includes('line-through') ||
      (!parent.matches('td, th') && isStruckOut(parent)));
  return { body: content.body, isStruckOut };
}

function parse(html: string): HTMLElement {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const hidden of body.querySelectorAll('style, script, meta')) hidden.remove();
  return body;
}

/** Returns null if there is no table. Emails also use tables around their whole text, so only the innermost ones are read. */
function textWithTables(html: string): string | null {
  const body = parse(html);
  // Remove it before the tables are replaced. Otherwise, a hidden table would be pasted instead of the next one.
  removeHiddenText(body);
  const tables: string[] = [];
  for (const element of body.querySelectorAll('table')) {
    const getData = (type: string) => (type === 'text/html' ? element.outerHTML : '');
    const table = element.querySelector('table') ? null : readWholeTable({ getData })?.table;
    if (!table) continue;
    const line = body.ownerDocument.createElement('p');
    line.textContent = TABLE_MARK;
    element.replaceWith(line);
    tables.push(tableToText(repeatMergedCells(table)));
  }
  if (tables.length === 0) return null;
  const lines = textWithLines(body).split('\n').filter(Boolean);
  return lines.map((line) => (line === TABLE_MARK ? tables.shift() : line)).join('\n');
}
