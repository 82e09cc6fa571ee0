/** Corrects what the editor copies for other programs, and for sheets, estimates, slides and boards. */
import { tableToText, textFormatFor } from '../../../../../shared/board/table/tableTransfer.ts';
import { hasOnlyCells, readCells, readWholeTable } from '../../../../board/nodes/table/readCells.ts';

/** The editor writes this character into empty paragraphs. Other programs show it as a box. */
const EMPTY = '\ufffc';
const EMPTY_AT_END = new RegExp(`(<p[^>]*>${EMPTY}</p>)+$`);

export function correctCopied(html: string): { html: string; text: string } {
  const corrected = withTextFormats(html.replace(EMPTY_AT_END, '').replaceAll(EMPTY, '<br>'));
  return { html: corrected, text: textOfCells(corrected) ?? textOf(corrected) };
}

/** Without a text format, spreadsheets would turn the article number "00123" into 123. */
function withTextFormats(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  let isChanged = false;
  for (const cell of body.querySelectorAll('td, th')) {
    const format = textFormatFor(cell.textContent ?? '');
    if (!format) continue;
    // `cell.style` would drop this property, because browsers don't know it.
    cell.setAttribute('style', [cell.getAttribute('style'), format].filter(Boolean).join(';'));
    isChanged = true;
  }
  return isChanged ? body.innerHTML : html;
}

/** Returns cells as tab-separated text, as spreadsheets do, or null if other content was copied, too. */
function textOfCells(html: string): string | null {
  const copied = { getData: (type: string) => (type === 'text/html' ? html : '') };
  if (!hasOnlyCells(copied)) return null;
  const several = readWholeTable(copied);
  if (several) return several.isWhole ? tableToText(several.table) : null;
  return readCells(copied)?.cells[0]?.[0]?.text ?? null;
}

const OWN_LINE = 'p, h1, h2, h3, h4, h5, h6, blockquote, pre, tr, figure, div';
/** Estimates have labels and values side by side. Without a tab, the copied text would be "Date2026. 12. 29". */
const SAME_LINE = 'td + td, th + th, th + td, dt + dd';

/**
 * Returns the text as it is read. The editor writes Markdown, whose signs would appear in slides and messages: "**Oak**".
 */
function textOf(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const line of body.querySelectorAll(OWN_LINE)) {
    // An empty paragraph contains a line break already.
    if (!line.closest('td, th') && line.innerHTML !== '<br>') line.append('\n');
  }
  for (const br of body.querySelectorAll('br')) br.replaceWith('\n');
  // The name of a seal or of a photo in a cell would split its line. Under the supplier of an estimate, slides would show it
  // as a text.
  for (const image of body.querySelectorAll('[data-inline-content-type] img, img[data-seal]')) image.remove();
  for (const image of body.querySelectorAll('img')) image.replaceWith(`${image.alt}\n`);
  for (const cell of body.querySelectorAll(SAME_LINE)) cell.prepend('\t');
  for (const item of body.querySelectorAll('li')) {
    const list = item.closest('ol, ul');
    const number = list instanceof HTMLOListElement ? list.start + [...list.children].indexOf(item) : null;
    const depth = item.dataset.nestingLevel ?? 0;
    const box = item.querySelector<HTMLInputElement>(':scope > input');
    const mark = box ? (box.checked ? '☑' : '☐') : '•';
    item.prepend(`${'  '.repeat(Number(depth))}${number === null ? mark : `${number}.`} `);
  }
  return (body.textContent ?? '').replace(/\n{3,}/g, '\n\n').trimEnd();
}
