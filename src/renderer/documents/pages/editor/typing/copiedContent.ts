/** Corrects what the editor copies for other programs, and for sheets, estimates, slides and boards. */
import { COLORS_DEFAULT } from '@blocknote/core';
import { tableToText, textFormatFor } from '../../../../../shared/board/table/tableTransfer.ts';
import { CELL_BORDERS_PROP, cellBordersOf, parseBorderGrid } from '../../../../../shared/pages/pageCellBorders.ts';
import { darkCellFill } from '../../../../../shared/pages/pageCellFills.ts';
import { hasOnlyCells, readCells, readWholeTable } from '../../../../board/nodes/table/readCells.ts';
import { numberOfItem } from '../../../../board/text/copiedLines.ts';

/** The editor writes this character into empty paragraphs. Other programs show it as a box. */
const EMPTY = '\ufffc';
const EMPTY_AT_END = new RegExp(`(<p[^>]*>${EMPTY}</p>)+$`);
/** Some programs only read the first number of a list, and not those of its items. */
const NUMBERED_LIST = /<ol[^>]*>(?=<li[^>]* value="(\d+)")/g;

/** Other programs don't know the editor's attributes and styles. */
const LINES = { default: '1px solid #bfbfbf', thick: '2px solid #262626', dotted: '1px dotted #bfbfbf', none: 'none' };
const HEADER_FILL = '#ebeced';
const AMOUNTS = '[data-column="q"], [data-column="p"], [data-column="a"]';

/** `own` is the same content as the editor copies it for pages. Only there, tables have their lines. */
export function correctCopied(html: string, own = ''): { html: string; text: string } {
  const numbered = inReadingOrder(html).replace(NUMBERED_LIST, '<ol start="$1">');
  const corrected = withCellStyles(numbered.replace(EMPTY_AT_END, '').replaceAll(EMPTY, '<br>'), own);
  return { html: corrected, text: textOfCells(corrected) ?? textOf(corrected) };
}

/** The editor writes lists at the start of a collapsible item behind the other blocks in it. */
function inReadingOrder(html: string): string {
  if (!html.includes('<details')) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const item of body.querySelectorAll('li:has(> details)')) {
    const [details, ...lists] = item.children;
    details?.querySelector(':scope > summary')?.after(...lists);
  }
  return body.innerHTML;
}

function withCellStyles(html: string, own: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const tables = [...body.querySelectorAll('table')];
  if (tables.length === 0) return html;
  const ownTables = new DOMParser().parseFromString(own, 'text/html').querySelectorAll('table').values();
  for (const table of tables) {
    // The editor copies estimates for pages without their tables.
    const ownTable = table.closest('.page-estimate') ? null : ownTables.next().value;
    const lines = parseBorderGrid(ownTable?.parentElement?.getAttribute(CELL_BORDERS_PROP));
    table.style.borderCollapse = 'collapse';
    for (const [row, { cells }] of [...table.rows].entries())
      for (const [index, cell] of [...cells].entries()) {
        // `cell.style` would drop the text format, because browsers don't know it.
        const styles = [cell.getAttribute('style'), ...looksOf(cell, lines[row]?.[index])];
        // Without a text format, spreadsheets would turn the article number "00123" into 123.
        cell.setAttribute('style', [...styles, textFormatFor(cell.textContent)].filter(Boolean).join(';'));
      }
  }
  return body.innerHTML;
}

function looksOf(cell: HTMLTableCellElement, borders: string | null | undefined): string[] {
  const { textAlignment, textColor = '', backgroundColor = '' } = cell.dataset;
  const isHeader = cell.localName === 'th';
  const darkFill = darkCellFill(backgroundColor);
  const fill = darkFill ?? COLORS_DEFAULT[backgroundColor]?.background ?? (isHeader && HEADER_FILL);
  const color = COLORS_DEFAULT[textColor]?.text ?? (darkFill && '#ffffff');
  // Other programs center headers.
  const align = textAlignment ?? (cell.matches(AMOUNTS) ? 'right' : isHeader && 'left');
  const sides = Object.entries(cellBordersOf(borders) ?? {});
  return [
    `border:${LINES.default}`,
    ...sides.map(([side, kind = 'default']) => `border-${side}:${LINES[kind]}`),
    ...(align ? [`text-align:${align}`] : []),
    ...(fill ? [`background-color:${fill}`] : []),
    ...(color ? [`color:${color}`] : []),
  ];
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
    const number = item.closest('ol, ul')?.localName === 'ol' ? numberOfItem(item) : null;
    const depth = item.dataset.nestingLevel ?? 0;
    const box = item.querySelector<HTMLInputElement>(':scope > input');
    const mark = box ? (box.checked ? '☑' : '☐') : '•';
    item.prepend(`${'  '.repeat(Number(depth))}${number === null ? mark : `${number}.`} `);
  }
  return (body.textContent ?? '').replace(/\n{3,}/g, '\n\n').trimEnd();
}
