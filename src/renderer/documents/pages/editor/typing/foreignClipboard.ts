/**
 * Corrects the content of other programs that the editor would misread. The corrected content is pasted instead, so that
 * it takes the same way as any other.
 */
import { isInTable } from 'prosemirror-tables';
import { textToLines } from '../../../../../shared/board/table/tableTransfer.ts';
import { createStyleReader } from '../../../../board/nodes/table/copiedStyles.ts';
import { withoutLayoutTables } from '../../../../board/nodes/table/layoutTables.ts';
import {
  correctSpreadsheetTables,
  LONG_EMPTY_REST,
  removeEmptyRest,
} from '../../../../board/nodes/table/spreadsheetTables.ts';
import { BLOCKS, replaceSmallDigits } from '../../../../board/text/copiedLines.ts';
import { withShownText } from '../../../../board/text/shownText.ts';
import { withBullets } from '../../../../board/text/wordBullets.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { OWN_CONTENT } from '../pictures/incomingContent.ts';
import { withNamedColors } from './pastedColors.ts';
import { EMPTY_LINE, withCheckboxes, withListBelowText, withListNumbers } from './pastedLists.ts';
import { withColumnWidths } from './pastedWidths.ts';
import { withSeparateLines } from './separateLines.ts';

/** Returns false if nothing has to be corrected. */
export function pasteCorrected({ clipboardData }: ClipboardEvent, editor: PageEditorCore): boolean {
  const view = editor.prosemirrorView;
  if (!clipboardData || !view || clipboardData.types.includes(OWN_CONTENT)) return false;
  const html = clipboardData.getData('text/html');
  const text = clipboardData.getData('text/plain');
  const isInCell = isInTable(view.state);
  const isAfterText = !isInCell && view.state.selection.$from.parentOffset > 0;
  const content = correctedHtml({ html, text }, isInCell);
  const corrected = isAfterText ? withListBelowText(content) : content;
  if (corrected === html) return false;
  const transfer = new DataTransfer();
  transfer.setData('text/html', corrected);
  transfer.setData('text/plain', text);
  for (const file of clipboardData.files) transfer.items.add(file);
  view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData: transfer, bubbles: true, cancelable: true }));
  return true;
}

export function correctedHtml({ html, text }: { html: string; text: string }, isInCell: boolean): string {
  if (html) {
    const visible = withoutLayoutTables(withShownText(html, text));
    const withLists = withListNumbers(withBullets(withCheckboxes(visible, isInCell)), isInCell);
    const withRows = withCompleteRows(
      withoutCoveredRows(withoutHiddenCells(withCellStyles(withoutEmptyRest(withLimitedSpans(withLists))))),
    );
    const corrected = withNamedColors(withSeparateLines(withRows));
    return withPlainDigits(
      isInCell ? withoutLinesBesideTable(corrected) : withColumnWidths(withEmptyLines(textOfOneCell(corrected))),
    );
  }
  return isInCell && text.includes('\t') ? tableOf(text) : '';
}

function withPlainDigits(html: string): string {
  if (!/<su[bp][\s>]/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  replaceSmallDigits(body);
  return body.innerHTML;
}

/**
 * Spreadsheets format cells with attributes and classes, while Word and Hangul align the paragraphs in them. The editor
 * ignores both, so the amounts of a price list would no longer stand below each other, and its header would lose its fill.
 */
function withCellStyles(html: string): string {
  if (!/<td/i.test(html)) return html;
  const content = new DOMParser().parseFromString(html, 'text/html');
  const before = content.body.innerHTML;
  const styleOf = createStyleReader(content);
  for (const cell of content.querySelectorAll<HTMLTableCellElement>('td, th')) {
    const paragraph = cell.querySelector('p');
    const alignment = (paragraph && styleOf(paragraph, 'textAlign')) || styleOf(cell, 'textAlign');
    if (!cell.dataset.textAlignment && /^(center|right)$/.test(alignment)) cell.dataset.textAlignment = alignment;
    for (const element of [cell, ...cell.querySelectorAll('font')])
      for (const name of ['fontWeight', 'color', 'backgroundColor'] as const) {
        const value = styleOf(element, name);
        if (value !== element.style[name]) element.style[name] = value;
      }
  }
  // Spreadsheets write parts of a text with other formats as `font`, but the editor only reads the colors of `span`.
  for (const font of content.querySelectorAll<HTMLElement>('td font, th font')) {
    const span = content.createElement('span');
    span.style.cssText = font.style.cssText;
    span.append(...font.childNodes);
    font.replaceWith(span);
  }
  return content.body.innerHTML === before ? html : content.body.innerHTML;
}

function withoutHiddenCells(html: string): string {
  if (!/display:\s*none|mso-ignore/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return correctSpreadsheetTables(body) ? body.innerHTML : html;
}

/**
 * If a title is merged over two whole rows of a spreadsheet, the second row has no cells. The editor would add one, and
 * with it a column.
 */
function withoutCoveredRows(html: string): string {
  if (!/rowspan/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const covered = [...body.querySelectorAll('tr')].filter(({ cells }) => cells.length === 0);
  for (const row of covered) {
    const rows = [...(row.parentElement?.children ?? [])] as HTMLTableRowElement[];
    const index = rows.indexOf(row);
    for (const [above, { cells }] of rows.slice(0, index).entries())
      for (const cell of cells) if (above + cell.rowSpan > index) cell.rowSpan -= 1;
    row.remove();
  }
  return covered.length > 0 ? body.innerHTML : html;
}

/**
 * A part of a table that was selected on a web page still has the row spans of the whole table, and other tables leave out
 * empty cells. The editor throws an error if merged cells don't fit into the rows, and nothing would be pasted.
 */
function withCompleteRows(html: string): string {
  if (!/rowspan/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const before = body.innerHTML;
  for (const table of body.querySelectorAll('table')) completeRows([...table.rows]);
  return body.innerHTML === before ? html : body.innerHTML;
}

function completeRows(rows: readonly HTMLTableRowElement[]): void {
  /** The columns of each row that have a cell. */
  const filled = rows.map(() => new Set<number>());
  let width = 0;
  for (const [index, row] of rows.entries()) {
    // Cells can't span the rows of the next section, for example those below the head.
    const sectionEnd = rows.findLastIndex(({ parentElement }) => parentElement === row.parentElement) + 1;
    let column = 0;
    for (const cell of row.cells) {
      while (filled[index]?.has(column)) column += 1;
      const height = Math.min(cell.rowSpan || rows.length, sectionEnd - index);
      if (cell.rowSpan !== height) cell.rowSpan = height;
      let span = 1;
      while (span < cell.colSpan && !filled[index]?.has(column + span)) span += 1;
      if (cell.colSpan !== span) cell.colSpan = span;
      for (const columns of filled.slice(index, index + height))
        for (let offset = 0; offset < span; offset += 1) columns.add(column + offset);
      column += span;
      width = Math.max(width, column);
    }
  }
  for (const [index, row] of rows.entries())
    for (let count = filled[index]?.size ?? 0; count < width; count += 1) row.insertCell();
}

/**
 * A single cell of a spreadsheet is usually an amount or a name for a sentence. The editor would add a table with one cell
 * below the line. Returns the same content if it is anything else.
 */
function textOfOneCell(html: string): string {
  if (!/<t[dh]/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const style of body.querySelectorAll('style')) style.remove();
  const [cell, other] = body.querySelectorAll('td, th');
  const text = cell?.textContent.trim();
  // The cells of Word contain paragraphs, and are often frames around a text.
  if (!cell || !text || other || body.textContent.trim() !== text || cell.querySelector(`img, ${BLOCKS}`)) return html;
  return cell.innerHTML.replace(/^(?:\s|&nbsp;)+|(?:\s|&nbsp;)+$/g, '');
}

/**
 * Hangul copies an empty line together with a table. The editor would then split the table of the page instead of filling
 * its cells.
 */
function withoutLinesBesideTable(html: string): string {
  if (!/<table/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const style of body.querySelectorAll('style')) style.remove();
  const [table, other] = body.querySelectorAll('table');
  if (!table || other || body.textContent.trim() !== table.textContent.trim()) return html;
  const beside = [...body.querySelectorAll('p, br, img')].filter((element) => !table.contains(element));
  return beside.length > 0 && !beside.some(({ localName }) => localName === 'img') ? table.outerHTML : html;
}

/** Word writes a space into its empty lines. */
function withEmptyLines(html: string): string {
  if (!/<o:p>/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const spaces = [...body.querySelectorAll('p:not(td *, th *) o\\:p')];
  const empty = spaces.flatMap((space) => space.closest('p:not(:has(img))') ?? []);
  const lines = empty.filter(({ textContent }) => !textContent.trim());
  for (const line of lines) line.textContent = EMPTY_LINE;
  return lines.length > 0 ? body.innerHTML : html;
}

function withoutEmptyRest(html: string): string {
  if ((html.match(/<tr/gi)?.length ?? 0) < LONG_EMPTY_REST) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return removeEmptyRest(body) ? body.innerHTML : html;
}

/**
 * Browsers let a cell span at most 1,000 columns, whatever a web page says. The editor has no limit, and would freeze
 * while it creates millions of them.
 */
function withLimitedSpans(html: string): string {
  if (!/colspan=["']?\d{4}/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const cells = [...body.querySelectorAll<HTMLTableCellElement>('td[colspan], th[colspan]')];
  const tooWide = cells.filter((cell) => Number.parseInt(cell.getAttribute('colspan') ?? '', 10) > cell.colSpan);
  for (const cell of tooWide) cell.setAttribute('colspan', String(cell.colSpan));
  return tooWide.length > 0 ? body.innerHTML : html;
}

/** Spreadsheets and text editors separate cells with tabs. */
function tableOf(text: string): string {
  const table = document.implementation.createHTMLDocument('').createElement('table');
  for (const line of textToLines(text)) {
    const row = table.insertRow();
    for (const cell of line) {
      const lines = cell
        .split('\n')
        .flatMap((words, index) => (index > 0 ? [document.createElement('br'), words] : words));
      row.insertCell().append(...lines);
    }
  }
  return table.outerHTML;
}
