/**
 * Keeps the numbers of pasted lists. Pages only have lists with the numbers "1.", "2." and "3.", and no lists in cells. All
 * other numbers, for example "가." and "제3조", become part of the text, as in imported documents.
 */
import { firstTextOf, replaceListItems } from '../../../../board/text/copiedLines.ts';
import { MARKS } from '../../../../board/text/wordBullets.ts';
import { formatListNumber } from '../../import/listNumbers.ts';

/** The editor leaves out lines without text, but removes this character from them. */
export const EMPTY_LINE = '\ufffc';
const WORD_LIST = /mso-list:\s*l\d+\s+level(\d+)[^;]*;?/i;
const OTHER_NUMBERS = 'ol[type]:not([type="1"])';
const NUMBER_FORMATS: Readonly<Record<string, string>> = {
  a: 'lowerLetter',
  A: 'upperLetter',
  i: 'lowerRoman',
  I: 'upperRoman',
};
/** The types of lists whose numbers are only described by the style of their items, as in Google Docs. */
const STYLED_TYPES: Readonly<Record<string, string>> = {
  'lower-alpha': 'a',
  'upper-alpha': 'A',
  'lower-latin': 'a',
  'upper-latin': 'A',
  'lower-roman': 'i',
  'upper-roman': 'I',
};

interface ListLine {
  line: HTMLElement;
  /** Higher for indented lines. */
  level: number;
  /** For example "1.", "가." or "•". */
  mark: string;
}

export function withListNumbers(html: string, isInCell: boolean): string {
  if (!/mso-list|mso-special-format|<ol/i.test(html)) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const before = documentElement.outerHTML;
  for (const list of body.querySelectorAll<HTMLOListElement>('ol:not([type])')) {
    const type = STYLED_TYPES[list.querySelector<HTMLLIElement>(':scope > li')?.style.listStyleType ?? ''];
    if (type) list.type = type;
  }
  for (const list of body.querySelectorAll(`:is(ol, ul) ${OTHER_NUMBERS}`)) {
    // Google Docs writes the inner list after the item.
    const outer = list.parentElement?.closest('li') ?? list.previousElementSibling;
    if (!isInCell && outer instanceof HTMLLIElement && !list.closest('td, th')) groupOf(outer).append(list);
  }
  const inCell = isInCell ? 'ol > li' : ':is(td, th) ol > li';
  const items = body.querySelectorAll<HTMLLIElement>(`li[style*="mso-list" i], ${OTHER_NUMBERS} > li, ${inCell}`);
  replaceListItems([...items], markOfItem);
  const lines: ListLine[] = [];
  for (const element of body.querySelectorAll(MARKS)) {
    const mark = element.textContent.replace(/\s+/g, ' ').trim() || (element.querySelector('img') ? '•' : '');
    const line = element.closest<HTMLElement>('p, div, h1, h2, h3, h4, h5, h6');
    const level = line ? levelOf(line) : 0;
    if (!isInCell && mark && level && line?.matches('p, div') && !line.closest('td, th, li')) {
      lines.push({ line, level, mark });
      element.remove();
    } else element.replaceWith(mark && `${mark} `);
  }
  nestLines(lines);
  // The editor would read these styles, and create its own lists.
  for (const line of body.querySelectorAll('[style*="mso-list" i]'))
    line.setAttribute('style', (line.getAttribute('style') ?? '').replace(WORD_LIST, ''));
  // Not only the body, because the editor recognizes Word by the attributes of the document.
  return documentElement.outerHTML === before ? html : documentElement.outerHTML;
}

/** Google Docs copies the boxes of a checklist as images. */
export function withCheckboxes(html: string, isInCell: boolean): string {
  if (!/role=["']?checkbox/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const items = body.querySelectorAll('li[role="checkbox"]');
  for (const item of items) {
    const isChecked = item.ariaChecked === 'true';
    item.querySelector(':scope > img')?.remove();
    item.removeAttribute('role');
    if (isInCell || item.closest('td, th')) firstTextOf(item)?.before(isChecked ? '☑ ' : '☐ ');
    else {
      const box = body.ownerDocument.createElement('input');
      box.type = 'checkbox';
      box.toggleAttribute('checked', isChecked);
      item.prepend(box);
    }
  }
  return items.length > 0 ? body.innerHTML : html;
}

/**
 * Adds an empty line above a list that is pasted after a text. The editor would join the first item with the text instead,
 * and the second one would get its number.
 */
export function withListBelowText(html: string): string {
  if (!/<li/i.test(html)) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const [first, second] = body.querySelectorAll('li');
  if (!first || !second || !first.contains(firstTextOf(body))) return html;
  const line = body.ownerDocument.createElement('p');
  line.textContent = EMPTY_LINE;
  body.prepend(line);
  return documentElement.outerHTML;
}

/** Word copies simple lists as HTML lists. They continue those that it copies as paragraphs, so they need the same form. */
function markOfItem(item: HTMLLIElement, number: number): Node | string {
  const { parentElement: list } = item;
  const format = NUMBER_FORMATS[list?.getAttribute('type') ?? ''] ?? 'decimal';
  const text = list?.localName === 'ol' ? `${formatListNumber(number, format)}.` : '•';
  if (!WORD_LIST.test(item.getAttribute('style') ?? '')) return `${text} `;
  const mark = item.ownerDocument.createElement('span');
  mark.setAttribute('style', 'mso-list:Ignore');
  mark.textContent = text;
  return mark;
}

/** Returns 0 if the line is not part of a list. */
function levelOf(line: HTMLElement): number {
  const level = Number(WORD_LIST.exec(line.getAttribute('style') ?? '')?.[1]);
  // PowerPoint only writes the indent.
  const isOnSlide = line.querySelector('[style*="mso-special-format" i]') !== null;
  return level || (isOnSlide ? 1 + (Number.parseFloat(line.style.marginLeft) || 0) : 0);
}

/** Converts the lines to list items. Lines of a deeper level belong to the item above. */
function nestLines(lines: readonly ListLine[]): void {
  /** The latest number of each list. */
  const numbers = new Map<Element | null, number>();
  let open: { level: number; item: HTMLElement }[] = [];
  let last: Element | null = null;
  for (const { line, level, mark } of lines) {
    const { ownerDocument: page } = line;
    if (line.previousElementSibling !== last) open = [];
    open = open.filter((outer) => outer.level < level);
    const outer = open.at(-1);
    if (outer) groupOf(outer.item).append(line);
    const previous = numbers.get(line.previousElementSibling);
    const value = Number(/^(\d+)\.$/.exec(mark)?.[1]);
    const isNumbered = value > 0 && (previous === undefined || value === previous + 1);
    const isBullet = mark === 'o' || !/[\p{L}\p{N}]/u.test(mark);
    const list = page.createElement(isNumbered ? 'ol' : isBullet ? 'ul' : 'div');
    if (isNumbered && previous === undefined) list.setAttribute('start', String(value));
    if (isNumbered) numbers.set(list, value);
    if (!isNumbered && !isBullet) line.prepend(`${mark} `);
    line.replaceWith(list);
    const item = isNumbered || isBullet ? list.appendChild(page.createElement('li')) : list;
    item.append(line);
    open.push({ level, item });
    if (!outer) last = list;
  }
}

/** Returns the element for the lines below this item, which the editor indents. */
function groupOf(item: HTMLElement): Element {
  const group = item.querySelector(':scope > [data-node-type="blockGroup"]');
  if (group) return group;
  const created = item.appendChild(item.ownerDocument.createElement('div'));
  created.dataset.nodeType = 'blockGroup';
  return created;
}
