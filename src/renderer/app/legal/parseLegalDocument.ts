/**
 * Reads legal documents, which are complete web pages. Only their text and structure are used; scripts, links and
 * styles are removed.
 */

export interface LegalElement {
  tag: LegalTag;
  /** The program's own CSS classes, separated by spaces. */
  className: string;
  children: LegalTree;
}

/**
 * Text and elements in reading order. The tree holds no attributes besides the mapped classes, so
 * links and handlers can't survive in it.
 */
export type LegalTree = readonly (string | LegalElement)[];

/**
 * Elements that may appear in the result. Other tags are unwrapped: their children move up to the
 * parent, so `<main><p>One</p></main>` becomes just the paragraph.
 */
const TAGS = [
  ...['p', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'ul', 'ol', 'li', 'dl', 'dt', 'dd', 'br', 'hr', 'blockquote'],
  ...['strong', 'b', 'em', 'i', 'u', 'sub', 'sup', 'small', 'code', 'span', 'section', 'div'],
  ...['table', 'caption', 'thead', 'tbody', 'tfoot', 'tr', 'th', 'td'],
] as const;
export type LegalTag = (typeof TAGS)[number];

/**
 * These disappear together with their content, unlike unknown tags.
 */
const DROPPED_TAGS = new Set(['script', 'style', 'template', 'iframe', 'nav']);
/** Elements that only make sense on the website. */
const DROPPED_CLASSES = ['legal-toc', 'legal-nav', 'legal-actions', 'cookie-settings', 'no-print'];
/**
 * Translates classes of the page into those of the program. Classes without an entry are dropped.
 */
const OWN_CLASSES: Readonly<Record<string, string>> = {
  'legal-lead': 'legal-lead',
  'legal-note': 'legal-note',
  'legal-date': 'legal-note',
  'legal-table': 'legal-table',
};
const PROTECTED_EMAIL = '__cf_email__';

export function parseLegalDocument(
  html: string,
  parser: Pick<DOMParser, 'parseFromString'> | null = globalThis.DOMParser ? new DOMParser() : null,
): LegalTree | null {
  if (!html || !parser) return null;
  const page = parser.parseFromString(html, 'text/html');
  const body = page.querySelector('.legal-body') ?? page.querySelector('.legal-article');
  if (!body) return null;
  // Line breaks between the top-level blocks are text nodes too. Only this level is filtered,
  // because spaces inside a paragraph can separate words.
  const tree = treeOf(body).filter((entry) => typeof entry !== 'string' || entry.trim() !== '');
  // Bare text without a single element doesn't count as a legal document.
  return tree.some((entry) => typeof entry !== 'string') ? tree : null;
}

/**
 * Comments are neither text nor elements and are left out. `flatMap` lets an element yield no
 * entry, one entry or, if it is unwrapped, several.
 */
function treeOf(parent: Element): (string | LegalElement)[] {
  return [...parent.childNodes].flatMap((node) => {
    if (node.nodeType === Node.TEXT_NODE) return node.nodeValue ?? '';
    return node.nodeType === Node.ELEMENT_NODE ? entriesOf(node as Element) : [];
  });
}

/**
 * The order matters: dropping comes first, and a protected address is decoded before its `a` tag
 * would be unwrapped to the placeholder text.
 */
function entriesOf(element: Element): (string | LegalElement)[] {
  const name = element.localName;
  const classes = [...element.classList];
  if (DROPPED_TAGS.has(name) || DROPPED_CLASSES.some((dropped) => classes.includes(dropped))) return [];
  if (classes.includes(PROTECTED_EMAIL)) return [decodeEmail(element.getAttribute('data-cfemail') ?? '')];
  const tag = TAGS.find((known) => known === name);
  if (!tag) return treeOf(element);
  // `Object.hasOwn` keeps a class such as "constructor" from finding an inherited property.
  const className = classes.flatMap((known) => (Object.hasOwn(OWN_CLASSES, known) ? OWN_CLASSES[known] : [])).join(' ');
  return [{ tag, className, children: tag === 'br' || tag === 'hr' ? [] : treeOf(element) }];
}

/** The web host obfuscates email addresses: hexadecimal bytes, XORed with the first one. */
function decodeEmail(hidden: string): string {
  // Requires the key and at least one more byte. Anything else gives an empty string, so the
  // placeholder isn't shown either.
  if (!/^([\da-f]{2}){2,}$/i.test(hidden)) return '';
  const [key = 0, ...bytes] = hidden.match(/../g)?.map((pair) => Number.parseInt(pair, 16)) ?? [];
  // With the key 2a, the byte 4b becomes 61, the letter "a". The bytes are decoded together as
  // UTF-8, because one character may take several.
  return new TextDecoder().decode(Uint8Array.from(bytes, (byte) => byte ^ key));
}
