/** Reads copied tables for the items of an estimate. */
import { tableToText } from '../../../../../../shared/board/table/tableTransfer.ts';
import { ESTIMATE_ITEM_FIELDS } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { readCells, readWholeTable } from '../../../../../board/nodes/table/readCells.ts';
import { visibleText } from '../../../../../board/nodes/table/spreadsheetTables.ts';
import { textWithLines } from '../../../../../board/text/copiedLines.ts';
import { FIELD_FORMATS } from '../fieldText.ts';
import { numberWithUnit } from './copiedNumbers.ts';

type Transfer = Pick<DataTransfer, 'getData'>;

/**
 * An amount at the end of a line or on the next one, such as "Wallpaper: ₩1,500,000" or "도배 150만원입니다". The name has a limit,
 * because the time grows with the square of its length. Lines such as "100,000원" are no names.
 */
const LINE_WITH_AMOUNT =
  /^([^\p{L}\n]*(?!원)\p{L}.{0,200}?)(?:\s*[:：=]\s*|\s+[-–—]\s+|\s+)((?:[-−]|[△▲] ?)?(?:[₩￦]|KRW ?)?-?(?:\d{1,3}(?:,\d{3})+(?:\s?(?:원|won))?|\d[\d,.천백]*(?:(?=[만억])(?:억 ?[\d,.천백]{0,5})?(?:만 ?[\d,.천백]{0,5})?\s?원?|\s?(?:원|won))))( ?\([^()\n]*\))?(?: ?(?:입니다|이에요|예요|이고요?|이구요))?[.!~]*[^\S\n]*$/gmu;
/** The quantity in front of a price, as in "Door 2 ea x 350,000원". Behind another "x", it can be part of a size. */
const QUANTITY_AT_END =
  /(\d\s?[x×*]\s?)?(?<![\d.,])((?:\d{1,3}(?:,\d{3})+|\d+(?:\.\d+)?)\s?(?:m[23²³]|[㎡㎥]|\p{L}{0,6}))\s?[x×*@]$/iu;
/** For example "Door 350,000원 x 2 ea" or "Door 350,000*2". "Tile 1,200 x 600" is a size. */
const PRICE_AND_QUANTITY =
  /^([^\t\n]{0,200}?\S)[ :：]+(₩?\d[\d,.천백만억]*(?:[만억]|\s?(?:원|won))|₩?\d{2,3}(?:,\d{3})+) ?[x×*] ?(\d+(?:\.\d+)? ?(?:m[23²³]|[㎡㎥]|\p{L}{0,6})) *$/gimu;
/** KakaoTalk copies messages as "[Kim] [오후 3:12] Door 350,000원". */
const SENDER = /^\[[^\]\n]+\] \[[^\]\n]*\d:\d\d[^\]\n]*\] /gm;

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
  const words = /<su[bp][\s>]/i.test(html) ? textWithLines(parse(html)) : text;
  return textWithTables(html) ?? (key.endsWith('.d') ? withAmountColumn(words) : words);
}

/**
 * Returns the items if an estimate of this program was copied, with a line for each row and a cell for each field. They are exact,
 * so they must not be interpreted like other tables.
 */
export function readCopiedItems(transfer: Transfer): string[][] | null {
  const html = transfer.getData('text/html');
  if (!html.includes('data-column')) return null;
  const rows = [...parse(html).querySelectorAll('tbody tr')].filter((row) => row.querySelector('td[data-column="p"]'));
  const textOf = (row: Element, field: string) => row.querySelector(`td[data-column="${field}"]`)?.textContent ?? '';
  return rows.length > 0 ? rows.map((row) => ESTIMATE_ITEM_FIELDS.map((field) => textOf(row, field))) : null;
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

/** Reads tables between other texts, and the items of other estimates. Returns null if that is not the whole content. */
function textWithTables(html: string): string | null {
  const body = parse(html);
  // The estimate calculates its own totals. Those without an amount would become headings.
  for (const totals of body.querySelectorAll('[data-design] tfoot')) totals.remove();
  if (!body.querySelector('table') || body.querySelector('table table')) return null;
  const items = [...body.querySelectorAll('[data-design] table')];
  const texts = [...body.querySelectorAll('table, p, li, h1, h2, h3, h4, h5, h6')].filter(
    (part) => !part.parentElement?.closest('table, p, li'),
  );
  const lettersOf = (text: string | null) => (text ?? '').replace(/\s/g, '');
  const isWhole = lettersOf(texts.map(({ textContent }) => textContent).join('')) === lettersOf(body.textContent);
  const parts = items.length > 0 ? items : texts;
  if (items.length === 0 && (texts.length < 2 || !isWhole)) return null;
  const textOf = (part: Element) => {
    const transfer = { getData: (type: string) => (type === 'text/html' ? part.outerHTML : '') };
    const table = readWholeTable(transfer)?.table;
    if (table) return tableToText(table);
    const cells = readCells(transfer)?.cells.flat() ?? [{ text: textWithLines(part) }];
    return cells.map(({ text = '' }) => text.replace(/\s+/g, ' ').trim()).join(' ');
  };
  return parts.map(textOf).filter(Boolean).join('\n');
}

/** Notes and messages have the price behind the name, without a tab. */
function withAmountColumn(text: string): string {
  if (text.includes('\t') || !text.trim().includes('\n')) return text;
  const inColumns = (line: string, name: string, amount: string, remark = '') => {
    const [end = '', size, quantity] = QUANTITY_AT_END.exec(name) ?? [];
    if (!quantity) return `${name}${remark}\t${amount}`;
    // "Tile 600 x 1,200" is a size.
    if (size || !/[₩￦원]/.test(amount)) return line;
    return withQuantity(line, `${name.slice(0, -end.length).trim()}${remark}`, amount, quantity);
  };
  const table = text.replace(SENDER, '').replace(LINE_WITH_AMOUNT, inColumns).replace(PRICE_AND_QUANTITY, withQuantity);
  return table === text ? text : table.replace(/\n\s*\n/g, '\n');
}

/** The amount is in the same column as in lines without a quantity. */
function withQuantity(line: string, name: string, price: string, quantity: string): string {
  const amount = Number(FIELD_FORMATS.price.read(price)) * (numberWithUnit(quantity)?.number ?? 0);
  return amount && name ? [name, Math.round(amount), quantity, price].join('\t') : line;
}
