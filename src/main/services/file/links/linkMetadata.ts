/** Reads the metadata in the head of a page. */
import { assertStrictHttpsUrl } from './linkAddress.ts';

export interface LinkMetadata {
  title: string;
  description: string;
  siteName: string;
  /** The URL of the page's image, if it may be downloaded. */
  imageUrl: string | null;
}

const MOST_META_TAGS = 300;
const LONGEST = { title: 200, description: 500, siteName: 100 };
/** Longer texts are ignored, so that an untrusted page can't make the searches here slow. */
const LONGEST_WORDS = 8_192;
const META_START = /<meta(?=[\s/>])/gi;
/**
 * Quoted values are skipped as a whole, so the ">" in content="a > b" doesn't end the tag. The
 * sticky flag makes the match begin exactly at lastIndex.
 */
const TAG_REST = /(?:[^"'>]|"[^"]*"|'[^']*')*>/y;
const ATTRIBUTE = /([^\s"'=<>`/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+)))?/g;
const TITLE_TAG = /<(\/?)title(?:\s[^<>]*)?>/gi;
const REFERENCE = /&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(amp|apos|gt|lt|nbsp|quot));?/gi;
const NAMED: Readonly<Record<string, string>> = { amp: '&', apos: "'", gt: '>', lt: '<', nbsp: ' ', quot: '"' };

export function extractLinkMetadata(html: string, pageUrl: string): LinkMetadata {
  const tags = readMetaTags(html);
  // The order of the keys decides, not the order in the page: a later "og:title" wins over an
  // earlier "twitter:title".
  const first = (...keys: string[]) => keys.map((key) => tags.get(key)).find(Boolean) ?? '';
  return {
    title: cleaned(first('og:title', 'twitter:title') || titleOf(html), LONGEST.title),
    description: cleaned(first('og:description', 'twitter:description', 'description'), LONGEST.description),
    siteName: cleaned(first('og:site_name', 'twitter:site'), LONGEST.siteName),
    imageUrl: pictureAddress(first('og:image:secure_url', 'og:image', 'twitter:image'), pageUrl),
  };
}

/** Only the first tag of each name is used. */
function readMetaTags(html: string): ReadonlyMap<string, string> {
  const tags = new Map<string, string>();
  for (const { index } of html.matchAll(META_START).take(MOST_META_TAGS)) {
    // The expression is shared and keeps its position between calls, so it must be set to the end
    // of "<meta" before each search.
    TAG_REST.lastIndex = index + '<meta'.length;
    const [rest] = TAG_REST.exec(html) ?? [];
    // If a tag is never closed, the rest of the page can't be read.
    if (rest === undefined) break;
    const attributes = new Map<string, string>();
    for (const [, name = '', ...values] of rest.slice(0, -1).matchAll(ATTRIBUTE)) {
      const key = name.toLowerCase();
      // The first of several equal attributes counts, and one without a value is stored as empty
      // text.
      if (!attributes.has(key)) attributes.set(key, values.find((value) => value !== undefined) ?? '');
    }
    const key = (attributes.get('property') ?? attributes.get('name') ?? '').trim().toLowerCase();
    const content = attributes.get('content');
    // A tag with empty content isn't stored, so a later tag of the same name can still supply the
    // text.
    if (key && content && !tags.has(key)) tags.set(key, content);
  }
  return tags;
}

function titleOf(html: string): string {
  let start: number | null = null;
  for (const { index, 0: tag, 1: slash } of html.matchAll(TITLE_TAG)) {
    // In "<title>Plan</title>", start becomes 7 and the closing tag is found at 11, which gives
    // "Plan". A second opening tag doesn't move start. After a text that is too long, the search
    // goes on with the next title.
    if (!slash) start ??= index + tag.length;
    else if (start !== null && index - start <= LONGEST_WORDS) return html.slice(start, index);
    else start = null;
  }
  return '';
}

function cleaned(text: string, longest: number): string {
  // Tags are removed before decoding, so "&lt;b&gt;" survives as the visible text "<b>". The
  // result is plain text and must not be inserted as HTML. The final limit applies after decoding
  // and joining spaces.
  return decodeHtmlEntities(text.slice(0, LONGEST_WORDS).replace(/<[^>]*>/g, ' '))
    .replace(/[\u0000-\u001f\u007f\s]+/g, ' ')
    .trim()
    .slice(0, longest);
}

export function decodeHtmlEntities(text: string): string {
  return text.replace(REFERENCE, (reference, hex?: string, decimal?: string, name?: string) => {
    if (name) return NAMED[name.toLowerCase()] ?? reference;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    // "&#65;" becomes "A", while "&#9999999;" stays as written, because String.fromCodePoint
    // throws above 0x10ffff. Halves of surrogate pairs aren't characters on their own and stay as
    // written too.
    const isLetter = code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
    return isLetter ? String.fromCodePoint(code) : reference;
  });
}

function pictureAddress(written: string, pageUrl: string): string | null {
  const address = decodeHtmlEntities(written);
  // This check must come before the address is resolved, since parsing would remove line breaks
  // and hide them from assertStrictHttpsUrl.
  if (!address || /[\s\0]/.test(address)) return null;
  try {
    // A relative address such as "/a.png" is resolved against the page first, and the result must
    // meet the same rules as a link. If it can't be parsed, undefined is passed on, which throws
    // and so gives null.
    return assertStrictHttpsUrl(URL.parse(address, pageUrl)?.href).href;
  } catch {
    return null; // The card is shown without an image.
  }
}
