/**
 * Keeps the lines of pasted texts apart. The editor reads paragraphs and lists of websites, emails and pages as one text,
 * so that "Oak" and "Walnut" would become "OakWalnut" in a single cell.
 */
import { ISheetClipboardService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { TABLE_ATTRIBUTE } from '../../../../shared/board/table/tableTransfer.ts';
import { BLOCKS as COPIED_BLOCKS, replaceSmallDigits } from '../../../board/text/copiedLines.ts';
import { withShownText } from '../../../board/text/shownText.ts';
import { withBullets } from '../../../board/text/wordBullets.ts';
import { findEstimateAmounts } from './pastedEstimates.ts';

const HTML = 'text/html';
const TEXT = 'text/plain';
const BLOCKS = `${COPIED_BLOCKS}, body`;
/** The editor separates the paragraphs of these programs itself, but not their headings. */
const KNOWN_SOURCES = /UniverNormal|lark-|urn:schemas-microsoft-com:office/i;
const HEADINGS = 'h1, h2, h3, h4, h5, h6';
/** Contains only a table, which can be very long. Outlook emails also declare the namespace of Excel, so don't check that. */
const EXCEL = /content=["']?Excel\.Sheet/i;
/** Excel and Word add an empty hidden row below merged cells. It would empty the row below the pasted cells. */
const HIDDEN_LAST_ROWS = /<!\[if !?supportMisalignedColumns\]>.*?<!\[endif\]>/gs;

/** The editor would turn the text "1-1" into a date, because it doesn't know this format. */
const TEXT_FORMAT = /mso-number-format:"?\\@"?/g;
const CLASS_WITH_TEXT_FORMAT = /\.([\w-]+)\s*\{[^{}]*mso-number-format:\s*["']?\\@/g;
/** Text cells of Excel and boards, of LibreOffice, and of Google Sheets. */
const TEXT_CELL = /mso-number-format:\s*["']?\\@|sdnum="[^"]*;@"|data-sheets-value="\{&quot;1&quot;:2,/;
const CELL = /(<td\b[^>]*>(?:<font\b[^>]*>)*)([^<]+)(?=<\/)/g;
/** Items, fractions and scales, such as 1-1, 1/2 and 1:50. */
const LOOKS_LIKE_DATE = /^\s*\d{1,3}(?:[-/:]\d{1,3}){1,2}\s*$/;
/** Invisible characters before a text that must not be read as a date. `readPastedCells` removes them. */
export const TEXT_MARK = '\u2063\u2060';
/** Cells with numbers of Google Sheets and LibreOffice. Their text can be rounded. */
const EXACT_NUMBER = /(?:data-sheets-value="\{&quot;1&quot;:3,&quot;3&quot;:|\bsdval=")(-?[\d.]+)(?=[}"])/;
const PRIVATE_CHARACTERS = 0xe000;
/** Letters that were written while a board was zoomed out would be much larger than those of the sheet. */
const SIZE_ON_BOARD = /font-size:[\d.]+px;?/g;

export function keepPastedLines(injector: Injector): void {
  const clipboard = injector.get(ISheetClipboardService);
  const paste = clipboard.paste.bind(clipboard);
  const pasteWithKeys = clipboard.legacyPaste.bind(clipboard);
  clipboard.legacyPaste = (html, text, ...others) => pasteWithKeys(html && separateLines(html, text), text, ...others);
  clipboard.paste = async (item, ...others) => {
    if (!item.types.includes(HTML)) return paste(item, ...others);
    const copied = await (await item.getType(HTML)).text();
    const text = item.types.includes(TEXT) ? await (await item.getType(TEXT)).text() : '';
    const html = separateLines(copied, text);
    if (html === copied) return paste(item, ...others);
    const entries = item.types.map((type) => [type, type === HTML ? new Blob([html], { type }) : item.getType(type)]);
    return paste(new ClipboardItem(Object.fromEntries(entries)), ...others);
  };
}

/**
 * Adds a line break between texts of different paragraphs, because the editor only begins a new cell at line breaks. Texts
 * below a table become its last rows, because the editor would put them above it.
 */
export function separateLines(copied: string, plain = ''): string {
  const sized = copied.includes(TABLE_ATTRIBUTE) ? copied.replace(SIZE_ON_BOARD, '') : copied;
  const visible = withShownText(markCells(sized.replace(HIDDEN_LAST_ROWS, '')), plain);
  const html = withBullets(visible.replace(TEXT_FORMAT, 'mso-number-format:General'));
  if (EXCEL.test(html) && !/<su[bp]\b/i.test(html)) return html;
  const isSeparated = KNOWN_SOURCES.test(html);
  const page = new DOMParser().parseFromString(html, 'text/html');
  const tables = [...page.querySelectorAll('table')].filter((table) => !table.parentElement?.closest('table'));
  const tableAbove = (node: Node) =>
    tables.findLast((table) => table.compareDocumentPosition(node) & Node.DOCUMENT_POSITION_FOLLOWING);
  let last: Element | null = null;
  let cell: HTMLTableCellElement | null = null;
  let isAfterSpace = false;
  let isLineStart = true;
  let hasChanged = joinSourceLines(page.body, isSeparated);
  // The editor would read 10³ as the number 103.
  if (page.querySelector('sup, sub')) {
    replaceSmallDigits(page.body);
    hasChanged = true;
  }
  // The total in the sentence above the table would stay the same.
  for (const sum of page.querySelectorAll('.page-estimate p:has(+ table)')) sum.remove();
  for (const [cell, code] of findEstimateAmounts(page)) {
    cell.textContent = withHiddenText(cell.textContent, code);
    hasChanged = true;
  }
  // LibreOffice writes these formats as attributes, which the editor doesn't read.
  for (const styled of page.querySelectorAll<HTMLTableCellElement>('td[bgcolor], td[align="center"]')) {
    styled.style.backgroundColor ||= styled.bgColor;
    if (styled.align === 'center') styled.style.textAlign ||= 'center';
    hasChanged = true;
  }
  // Read all nodes first. A text that is moved into the table takes the walker back there.
  const walker = page.createTreeWalker(page.body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  const nodes: Node[] = [];
  while (walker.nextNode()) nodes.push(walker.currentNode);
  for (const node of nodes) {
    if (node.parentElement?.closest('table, style')) continue;
    if (/^(BR|TABLE)$/.test(node.nodeName)) isLineStart = true;
    if (!(node instanceof Text)) continue;
    const block = node.parentElement?.closest(BLOCKS) ?? null;
    if (!node.data.trim()) {
      isAfterSpace = node.data !== '';
      continue;
    }
    const isNewLine = isLineStart || block !== last;
    // The editor ignores a space between two elements. The quantity 3 and the price 45,000 would become 345,000.
    if (isAfterSpace && !isNewLine) {
      node.data = ` ${node.data}`;
      hasChanged = true;
    }
    isAfterSpace = false;
    isLineStart = false;
    const table = tableAbove(node);
    if (table) {
      let part: ChildNode = node;
      // An element that contains a table, such as <figure>, must stay outside of the cell.
      while (part.parentElement && part.parentElement !== block && !part.parentElement.querySelector('table'))
        part = part.parentElement;
      if (!cell || isNewLine || !table.contains(cell)) cell = table.insertRow().insertCell();
      cell.append(part);
      hasChanged = true;
    } else if (last && block !== last && (!isSeparated || last.matches(HEADINGS))) {
      node.before(page.createElement('br'));
      hasChanged = true;
    }
    last = block;
  }
  // These would become empty rows above the table.
  for (const empty of page.querySelectorAll('br, p, div')) {
    if (empty.textContent.trim() || empty.closest('table') || !tableAbove(empty)) continue;
    empty.remove();
    hasChanged = true;
  }
  return hasChanged ? page.documentElement.outerHTML : html;
}

/** Adds a text for `readPastedCells` to that of a cell. No other code must read it, so its characters become private ones. */
function withHiddenText(shown: string, hidden: string): string {
  return shown + hidden.replace(/./g, (character) => String.fromCharCode(PRIVATE_CHARACTERS + character.charCodeAt(0)));
}

export function separateHiddenText(text: string): { shown: string; hidden: string } {
  const [found = ''] = /[\uE000-\uE07F]+/.exec(text) ?? [];
  const hidden = found.replace(/./g, (character) => String.fromCharCode(character.charCodeAt(0) - PRIVATE_CHARACTERS));
  return { shown: text.replace(found, ''), hidden };
}

/** Returns the exact number of a cell whose text is rounded. */
export function separateExactNumber(text: string): { shown: string; exact: number | null } {
  const { shown, hidden } = separateHiddenText(text);
  return { shown, exact: /^[-.\d]/.test(hidden) ? Number(hidden) : null };
}

/**
 * Marks texts such as "1/2" in cells that contain texts in the other program. Their amounts are read like typed ones, but
 * not rounded.
 */
function markCells(html: string): string {
  const classes = new Set([...html.matchAll(CLASS_WITH_TEXT_FORMAT)].map(([, name]) => name));
  return html.replace(CELL, (cell, tags: string, text: string) => {
    const [, exact] = EXACT_NUMBER.exec(tags) ?? [];
    if (exact) return text.replaceAll(',', '').includes(exact) ? cell : tags + withHiddenText(text, exact);
    const [, name] = /\bclass=["']?([\w-]+)/.exec(tags) ?? [];
    return LOOKS_LIKE_DATE.test(text) && (classes.has(name) || TEXT_CELL.test(tags))
      ? `${tags}${TEXT_MARK}${text}`
      : cell;
  });
}

/**
 * Word and Hangul break the lines of their HTML anywhere. In cells, the editor would keep this white space, so that amounts
 * become texts, which sums leave out. In other texts, it would join the words before and after the line break.
 */
function joinSourceLines(body: HTMLElement, isSeparated: boolean): boolean {
  let hasChanged = /[\r\n]/.test(body.textContent);
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const texts: { text: Text; block: Element | null }[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.parentElement?.closest('pre, style')) continue;
    texts.push({ text, block: text.parentElement?.closest(`${BLOCKS}, td, th`) ?? null });
  }
  const words = texts.filter(({ text }) => /[^ \t\r\n]/.test(text.data));
  let next = 0;
  for (const { text, block } of texts) {
    const isWords = words[next]?.text === text;
    const before = words[next - 1]?.block;
    if (isWords) next += 1;
    const after = words[next]?.block;
    const isStart = before !== (isWords ? block : after) || text.previousSibling instanceof HTMLBRElement;
    const isEnd = after !== (isWords ? block : before) || text.nextSibling instanceof HTMLBRElement;
    // A single expression for spaces around a line break would take seconds for thousands of them.
    text.data = text.data
      .replace(/[ \t\r\n]+/g, (space) => (/[\r\n]/.test(space) ? '\n' : space))
      .replace(/^\n/, isStart ? '' : ' ')
      .replace(/\n$/, isEnd ? '' : ' ')
      .replaceAll('\n', ' ');
    // Otherwise, the paragraphs "1200" and "600" of a cell would become 1200600.
    const cell = isWords && !isSeparated && before && before !== block && block?.closest('td, th');
    if (cell && cell === before.closest('td, th')) {
      text.before(body.ownerDocument.createElement('br'));
      hasChanged = true;
    }
  }
  return hasChanged;
}
