/**
 * Keeps the lines of copied HTML apart. The editor only separates simple paragraphs, and would join other lines without a
 * space, so that the prices 12,000 and 15,000 become 12,00015,000.
 */
import {
  addLineBreaks,
  BLOCKS,
  NOT_BLANK,
  removeDisplayStyle,
  replaceBlocks,
} from '../../../../board/text/copiedLines.ts';

/** Elements whose content the editor reads as a whole. */
const KNOWN_BLOCKS = 'table, figure';
const LINES = `${BLOCKS}, ${KNOWN_BLOCKS}, ul, ol, dl, hr`;
/** Blocks that don't end a line in the editor. */
const UNKNOWN_BLOCKS = ':is(span, a, dt, center, legend):not(td *, th *)';

/**
 * Replaces the tables that mails use for their layout with the content of their cells. Otherwise, the price list in them
 * would become a single cell.
 */
export function withoutLayoutTables(html: string): string {
  if ((html.match(/<table/gi)?.length ?? 0) < 2) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const nested = [...body.querySelectorAll<HTMLTableElement>('table:has(table), table table')];
  let hasChanged = false;
  for (const table of nested.reverse()) {
    if (!isLayout(table)) continue;
    const cells = [...table.querySelectorAll(':scope > caption, :scope > * > tr > :is(td, th)')].filter(isFilled);
    const blocks = cells.map((cell) => {
      const block = body.ownerDocument.createElement('div');
      block.append(...cell.childNodes);
      return block;
    });
    table.replaceWith(...blocks);
    hasChanged = true;
  }
  return hasChanged ? documentElement.outerHTML : html;
}

/**
 * Returns whether the table has only one column, or at least no text beside the tables in it. Layouts can also have single rows
 * with a date or links, but two such rows below each other are a table of their own.
 */
function isLayout(table: HTMLTableElement): boolean {
  const isWide = (row: HTMLTableRowElement | undefined) => [...(row?.cells ?? [])].filter(isFilled).length > 1;
  const wide = [...table.rows].filter(isWide);
  if (wide.length === 0) return true;
  const isData = wide.some((row) => row.querySelector('table') || isWide(table.rows[row.rowIndex + 1]));
  return table.querySelector('table') !== null && !isData;
}

const isFilled = (cell: Element) => cell.textContent.trim() !== '' || cell.querySelector('img') !== null;

export function withSeparateLines(html: string): string {
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const before = documentElement.outerHTML;
  for (const cell of body.querySelectorAll('td, th')) {
    // The outer cell also contains the text of this one.
    if (!cell.parentElement?.closest('td, th')) addLineBreaks(cell);
  }
  // Cells have line breaks now. Without the style, the text of a single cell isn't corrected again.
  for (const element of body.querySelectorAll(':is(td, th) :is(span, a)[style*="display"]'))
    removeDisplayStyle(element);
  replaceBlocks(body, UNKNOWN_BLOCKS);
  for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6, summary')) addLineBreaks(heading);
  separateText(body);
  for (const quote of [...body.querySelectorAll('blockquote:not(td *, th *)')].reverse()) splitQuote(quote);
  return documentElement.outerHTML === before ? html : documentElement.outerHTML;
}

const isBlock = (node: Node): node is Element =>
  node instanceof Element && (node.matches(LINES) || node.querySelector(LINES) !== null);

const hasContent = (node: Node) =>
  node instanceof Text ? NOT_BLANK.test(node.data) : node instanceof Element && !node.matches('br, style, meta, link');

/** Moves text beside blocks into a block of its own. */
function separateText(container: Element): void {
  const hasBlocks = [...container.children].some(isBlock);
  let line: Element | null = null;
  for (const node of [...container.childNodes]) {
    if (isBlock(node)) {
      line = null;
      if (!node.matches(KNOWN_BLOCKS)) separateText(node);
    } else if (line) line.append(node);
    else if (hasBlocks && hasContent(node)) {
      line = container.ownerDocument.createElement('div');
      node.before(line);
      line.append(node);
    }
  }
}

/** Creates a quote for each paragraph, because the editor would join them. */
function splitQuote(quote: Element): void {
  if (![...quote.children].some(isBlock)) return;
  for (const line of quote.querySelectorAll('p, div')) {
    if ([...line.children].some(isBlock) || line.closest('li, td, th')) continue;
    const part = quote.ownerDocument.createElement('blockquote');
    const style = line.getAttribute('style');
    if (style) part.setAttribute('style', style);
    part.append(...line.childNodes);
    line.replaceWith(part);
  }
  quote.replaceWith(...quote.childNodes);
}
