/** Reads copied tables for the items of an estimate. */
import { tableToText } from '../../../../../../shared/board/table/tableTransfer.ts';
import { type EstimateItem, normalizeEstimateData } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { readSeveralCells, readWholeTable } from '../../../../../board/nodes/table/readCells.ts';
import { visibleText } from '../../../../../board/nodes/table/spreadsheetTables.ts';
import { removeHiddenText, textWithLines } from '../../../../../board/text/copiedLines.ts';

type Transfer = Pick<DataTransfer, 'getData'>;

export interface CopiedContent {
  text: string;
  /** Only if an estimate of this program was copied. */
  items: EstimateItem[] | null;
  /** Whether several cells were copied, not the lines of a text. */
  isTable: boolean;
}

/** `key` is the field where the user pastes. */
export function readCopied(transfer: Transfer, key: string): CopiedContent {
  const isTable = readSeveralCells(transfer) !== null;
  return { text: readCopiedCells(transfer, key), items: readCopiedItems(transfer), isTable };
}

/**
 * Returns the visible cells as tab-separated text. In their plain text, Hangul, Word and websites can write each paragraph
 * of a cell on a line of its own, so that an amount would become an item. `key` is the field for the first cell.
 */
export function readCopiedCells(copied: Transfer, key: string): string {
  const transfer = withoutOldPrices(copied);
  // The table of another estimate also contains the totals.
  const table = readCopiedItems(transfer) ? null : readWholeTable(transfer);
  if (table?.isWhole) return tableToText(table.table);
  const html = transfer.getData('text/html');
  const text = visibleText(transfer.getData('text/plain'), html);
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
    const texts = cells.map(({ dataset, textContent }) => [dataset.column, textContent]);
    const styles = cells.map(({ dataset: { column, size, weight, colour: color } }) => [
      column,
      { size, weight, color },
    ]);
    return normalizeEstimateData({ items: [{ ...Object.fromEntries(texts), s: Object.fromEntries(styles) }] }).items;
  });
  return items.length > 0 ? items : null;
}

/** Shops show the old price struck out in the same cell. Both would become one number. */
function withoutOldPrices(transfer: Transfer): Transfer {
  const html = transfer.getData('text/html');
  if (!/<(?:del|s|strike)[\s>]|line-through/i.test(html)) return transfer;
  const body = parse(html);
  for (const old of body.querySelectorAll('td :is(del, s, strike, [style*="line-through"])')) {
    const cell = old.closest('td');
    if (cell?.textContent.trim() !== old.textContent.trim()) old.remove();
  }
  return { getData: (type) => (type === 'text/html' ? body.innerHTML : transfer.getData(type)) };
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
    tables.push(tableToText(table));
  }
  if (tables.length === 0) return null;
  const lines = textWithLines(body).split('\n').filter(Boolean);
  return lines.map((line) => (line === TABLE_MARK ? tables.shift() : line)).join('\n');
}

/** Stands for a table until the text around it is read. Copied text has no such character. */
const TABLE_MARK = '\uE000';
