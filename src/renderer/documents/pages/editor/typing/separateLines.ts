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
