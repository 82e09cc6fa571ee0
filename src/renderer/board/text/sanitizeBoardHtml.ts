/** Words on a board come from other people and from the clipboard: only plain markup reaches the page. */
import DOMPurify from 'dompurify';
import { sanitizeRichTextNode } from '../../../shared/board/text/richText.ts';

const ALLOWED_TAGS = 'b strong i em u s strike del sub sup code mark span br div p ul ol li'.split(' ');
/** Not even the harmless attributes: the canvas finds its own parts by "data-" names. */
const PLAIN_MARKUP = { ALLOWED_TAGS, ALLOWED_ATTR: ['style'], ALLOW_DATA_ATTR: false, ALLOW_ARIA_ATTR: false };
/** The only styles that stay: how the browser marks plain words in a text that is bold or italic as a whole. */
const PLAIN_LETTERS = /font-(weight|style): normal/g;
/** More texts than a large board shows: once the cache is full it starts anew. */
const MOST_KEPT = 10_000;

const clean = new Map<string, string>();

/** Before every display and every write. Boards show the same words again and again, so results are kept. */
export function sanitizeBoardHtml(html: unknown): string {
  if (typeof html !== 'string' || html === '') return '';
  if (!/[<&]/.test(html)) return html;
  const known = clean.get(html);
  if (known !== undefined) return known;
  const body = DOMPurify.sanitize(html, { ...PLAIN_MARKUP, RETURN_DOM: true }) as HTMLElement;
  for (const element of body.querySelectorAll('span, [style]')) {
    const plain = element.getAttribute('style')?.match(PLAIN_LETTERS);
    if (plain) element.setAttribute('style', plain.join('; '));
    else if (element.localName === 'span') element.replaceWith(...element.childNodes);
    else element.removeAttribute('style');
  }
  const result = body.innerHTML;
  if (clean.size >= MOST_KEPT) clean.clear();
  clean.set(html, result);
  return result;
}

/** What somebody pastes into a text, reduced to the tags that a text keeps. */
export function pastedRichText(html: string): string {
  // An inert document: nothing in it loads or runs.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  spellOutLayout(body);
  const kept = [...body.childNodes]
    .map(sanitizeRichTextNode)
    .join('')
    .replace(/\f*(^|$|<br>|<\/?(?:ul|ol|li)>)\f*/g, '$1')
    .replace(/\f+/g, ' ')
    .replace(/(<br>)+$/, '');
  return sanitizeBoardHtml(kept);
}

const KEEPS_SPACES = 'pre, [style*="white-space:pre"], [style*="white-space: pre"], [style*="collapse: preserve"]';

/**
 * A text keeps every space and no style, so what the source said by those is said by tags. White space that only laid
 * out the markup becomes a form feed, which is one space between words and nothing at the ends of a line.
 */
function spellOutLayout(body: HTMLElement): void {
  for (const cell of body.querySelectorAll('td, th')) cell.append(' ');
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    if (!text.parentElement?.closest(KEEPS_SPACES)) text.nodeValue = text.nodeValue?.replace(/[ \t\r\n]+/g, '\f') ?? '';
  }
  // Some editors wrap all that they copy in it.
  for (const bold of body.querySelectorAll('b')) {
    if (bold.style.fontWeight === 'normal') bold.replaceWith(...bold.childNodes);
  }
  for (const block of body.querySelectorAll('div, p')) {
    const before = block.previousSibling;
    const isBehindWords = before && INLINE.test(before.nodeName) && before.textContent?.trim();
    if (isBehindWords) block.before(body.ownerDocument.createElement('br'));
    // An empty line is one break, not its own and that of its block.
    if (!block.textContent) block.replaceWith(...block.childNodes);
  }
}

const INLINE = /^(#text|span|a|b|strong|i|em|u|s|strike)$/i;

const words = new Map<string, string>();

/** Anything but the tags and characters that our own editor writes. */
const FOREIGN_MARKUP = new RegExp(`<(?!/?(?:${ALLOWED_TAGS.join('|')})>)|&(?!(?:amp|lt|gt|nbsp);)`);
const CHARACTERS: Readonly<Record<string, string>> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&nbsp;': '\u00a0' };

/**
 * Without markup, one line a paragraph: for the far view, names and search. Does without an HTML parser, because the far
 * view of a large board asks for thousands of texts at once.
 */
export function plainTextOf(html: unknown): string {
  if (typeof html !== 'string' || html === '') return '';
  if (!/[<&]/.test(html)) return html;
  const known = words.get(html);
  if (known !== undefined) return known;
  const markup = FOREIGN_MARKUP.test(html) ? sanitizeBoardHtml(html) : html;
  const text = markup
    .replace(/<(?!\/?(?:br|div|p|li)\b)[^>]*>/g, '')
    .replace(/(<br>)?<\/(div|p|li)>|<br>|(?<=[^>])<(div|p|li)\b[^>]*>/g, '\n')
    .replace(/<[^>]*>/g, '')
    .replace(/&\w+;/g, (character) => CHARACTERS[character] ?? character)
    .replace(/\n+$/, '');
  if (words.size >= MOST_KEPT) words.clear();
  words.set(html, text);
  return text;
}
