/**
 * Sanitizes notices and descriptions, because their authors are not trusted. Formatted text is kept, everything that
 * loads or runs something is removed.
 */
import createPurifier, { type Config, type DOMPurify } from 'dompurify';
import { textWithLines } from '../../board/text/copiedLines.ts';
import { renameFormatting, restoreFormatting, withRenamed } from '../../board/text/formattingTags.ts';

/** Text that is pasted from web pages has long styles. */
const MAX_INPUT_LENGTH = 200_000;
const ALLOWED_TAGS = 'b strong i em u s strike sub sup span font br p div ul ol li h1 h2 h3 h4 blockquote hr'.split(
  ' ',
);
const FORBIDDEN_TAGS = 'script style iframe object embed form input a img'.split(' ');
const FORBIDDEN_ATTRIBUTES = 'href src srcset formaction xlink:href'.split(' ');
const ALLOWED_PROPERTIES = new Set(
  'color background-color font-size font-weight font-style text-align text-decoration text-decoration-line line-height'.split(
    ' ',
  ),
);
const ALLOWED_VALUE = /^[\w\s#.,%()+-]{1,120}$/;
const FORBIDDEN_VALUE = /(url|expression)\s*\(|javascript:|[\\<>@]/i;

const SETTINGS: Config = {
  ALLOWED_TAGS: withRenamed(ALLOWED_TAGS),
  ALLOWED_ATTR: ['style'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  FORBID_TAGS: FORBIDDEN_TAGS,
  FORBID_ATTR: FORBIDDEN_ATTRIBUTES,
};

let purifier: DOMPurify | null = null;

export function sanitizeVrInfoHtml(value: unknown): string {
  if (typeof value !== 'string' || !value.trim()) return '';
  purifier ??= createOwnPurifier();
  if (!purifier.isSupported) return '';
  const stripped = purifier.sanitize(renameFormatting(value.slice(0, MAX_INPUT_LENGTH)), SETTINGS);
  // Twice, because removing a <section> can leave a list item in another one. Parsing that would repeat open tags again.
  return restoreFormatting(purifier.sanitize(stripped, SETTINGS)).trim();
}

/** Creates a separate instance, because its hook must not affect other users of the library. */
function createOwnPurifier(): DOMPurify {
  const own = createPurifier(window);
  if (own.isSupported) {
    own.addHook('uponSanitizeAttribute', (_element, attribute) => {
      if (attribute.attrName !== 'style') return;
      attribute.attrValue = sanitizeVrInlineStyle(attribute.attrValue);
      attribute.keepAttr = attribute.attrValue !== '';
    });
  }
  return own;
}

export function sanitizeVrInlineStyle(style: unknown): string {
  if (typeof style !== 'string') return '';
  return style
    .split(';')
    .flatMap((declaration) => {
      const colon = declaration.indexOf(':');
      if (colon < 0) return [];
      const property = declaration.slice(0, colon).trim().toLowerCase();
      const value = declaration.slice(colon + 1).trim();
      const isAllowed = ALLOWED_PROPERTIES.has(property) && !FORBIDDEN_VALUE.test(value) && ALLOWED_VALUE.test(value);
      return isAllowed ? [`${property}: ${value}`] : [];
    })
    .join('; ');
}

/** Returns one line for each innermost block. Browsers leave the first line that a user types outside of any block. */
export function vrInfoHtmlToText(html: unknown): string {
  if (typeof html !== 'string' || !html.trim() || typeof DOMParser === 'undefined') return '';
  // Descriptions are shown with the line breaks of their HTML.
  const { body } = new DOMParser().parseFromString(renameFormatting(html).replaceAll('\n', '<br>'), 'text/html');
  return textWithLines(body).replace(/\n+/g, '\n');
}
