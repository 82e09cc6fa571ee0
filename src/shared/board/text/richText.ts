/** Reduces pasted HTML to the few tags that a text field supports, without attributes. */
import { escapeHtml } from './html.ts';

/** The part of a DOM node that is read here. Parse pasted HTML in an inert document. */
export interface MarkupNode {
  nodeType: number;
  nodeName: string;
  nodeValue: string | null;
  childNodes: Iterable<MarkupNode>;
}

const ELEMENT = 1;
const TEXT = 3;

const DROPPED = new Set(
  'script style head title meta link base template noscript iframe frame object embed svg math canvas audio video form input textarea select button'.split(
    ' ',
  ),
);
const BLOCKS = new Set(
  'p div h1 h2 h3 h4 h5 h6 section article header footer main aside nav blockquote pre address figure figcaption tr dt dd'.split(
    ' ',
  ),
);
const LISTS = new Set(['ul', 'ol']);
const KEPT_INLINE = new Set('b strong i em u s strike del sub sup code mark'.split(' '));

export function sanitizeRichTextNode(node: MarkupNode): string {
  if (node.nodeType === TEXT) return escapeHtml(node.nodeValue ?? '');
  if (node.nodeType !== ELEMENT) return '';
  const tag = node.nodeName.toLowerCase();
  if (DROPPED.has(tag)) return '';
  if (tag === 'br') return '<br>';
  if (LISTS.has(tag)) return wrapped(tag, listItemsOf(node));
  const inner = innerOf(node);
  if (BLOCKS.has(tag)) return inner.trim() && `${inner.trim()}<br>`;
  return tag === 'li' || KEPT_INLINE.has(tag) ? wrapped(tag, inner) : inner;
}

/** Lists may only contain items, so a list directly inside another list is wrapped in one. */
function listItemsOf(list: MarkupNode): string {
  return [...list.childNodes]
    .map((child) => {
      const tag = child.nodeName.toLowerCase();
      const content = sanitizeRichTextNode(child);
      return tag === 'li' || !content.trim() ? content.trim() : wrapped('li', content.trim());
    })
    .join('');
}

function innerOf(node: MarkupNode): string {
  return [...node.childNodes].map(sanitizeRichTextNode).join('');
}

function wrapped(tag: string, inner: string): string {
  return inner && `<${tag}>${inner}</${tag}>`;
}
