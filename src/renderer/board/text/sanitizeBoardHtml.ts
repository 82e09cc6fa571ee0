/** Words on a board come from other people and from the clipboard: only plain markup reaches the page. */
import DOMPurify from 'dompurify';
import { sanitizeRichTextNode } from '../../../shared/board/richText.ts';

const ALLOWED_TAGS = 'b strong i em u s strike del sub sup code mark br div p ul ol li'.split(' ');
const MOST_KEPT = 2_000;

const clean = new Map<string, string>();

/** Before every display and every write. Boards show the same words again and again, so results are kept. */
export function sanitizeBoardHtml(html: unknown): string {
  if (typeof html !== 'string' || html === '') return '';
  if (!/[<&]/.test(html)) return html;
  const known = clean.get(html);
  if (known !== undefined) return known;
  const result = DOMPurify.sanitize(html, { ALLOWED_TAGS, ALLOWED_ATTR: [], KEEP_CONTENT: true });
  if (clean.size >= MOST_KEPT) clean.clear();
  clean.set(html, result);
  return result;
}

/** What somebody pastes into a text, reduced to the tags that a text keeps. */
export function pastedRichText(html: string): string {
  // An inert document: nothing in it loads or runs.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const kept = [...body.childNodes]
    .map(sanitizeRichTextNode)
    .join('')
    .replace(/(<br>)+$/, '');
  return sanitizeBoardHtml(kept);
}

const words = new Map<string, string>();

/** Without markup, one line a paragraph: for the far view, names and search. */
export function plainTextOf(html: unknown): string {
  if (typeof html !== 'string' || html === '') return '';
  if (!/[<&]/.test(html)) return html;
  const known = words.get(html);
  if (known !== undefined) return known;
  const broken = sanitizeBoardHtml(html).replace(/<br>|<\/(div|p|li)>|(?<=[^>])<(div|p)>/g, '\n');
  const { body } = new DOMParser().parseFromString(broken, 'text/html');
  const text = (body.textContent ?? '').replace(/\n+$/, '');
  if (words.size >= MOST_KEPT) words.clear();
  words.set(html, text);
  return text;
}
