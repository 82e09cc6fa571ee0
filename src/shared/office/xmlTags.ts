/**
 * Walks the tags of an XML text with their offsets, so that callers can replace parts of the text without touching the
 * rest.
 */

export interface XmlTag {
  kind: 'open' | 'close' | 'empty';
  name: string;
  /** The offsets of "<" and of the character after ">". */
  start: number;
  end: number;
}

const GREATER = 62;
const SLASH = 47;
const EXCLAMATION = 33;
const QUESTION = 63;
const DOUBLE_QUOTE = 34;
const SINGLE_QUOTE = 39;

/**
 * Calls `visit` for each tag between the two offsets until it returns false. Comments, CDATA sections and processing
 * instructions are skipped. DOCTYPE declarations are refused: office files have none, and entity expansion could fill
 * the memory.
 */
export function walkXmlTags(xml: string, from: number, to: number, visit: (tag: XmlTag) => boolean | undefined): void {
  for (let start = xml.indexOf('<', from); start >= 0 && start < to; ) {
    const marker = xml.charCodeAt(start + 1);
    let end: number;
    if (marker === EXCLAMATION || marker === QUESTION) {
      end = afterMarkup(xml, start);
    } else {
      const close = closingBracket(xml, start + 1);
      end = close + 1;
      const isClose = marker === SLASH;
      const isEmpty = !isClose && xml.charCodeAt(close - 1) === SLASH;
      const nameStart = isClose ? start + 2 : start + 1;
      const name = xml.slice(nameStart, nameEnd(xml, nameStart, isEmpty ? close - 1 : close));
      if (visit({ kind: isClose ? 'close' : isEmpty ? 'empty' : 'open', name, start, end }) === false) return;
    }
    start = xml.indexOf('<', end);
  }
}

/** Skips quoted values, which may contain ">". */
function closingBracket(xml: string, from: number): number {
  for (let at = from; at < xml.length; at++) {
    const character = xml.charCodeAt(at);
    if (character === GREATER) return at;
    if (character === DOUBLE_QUOTE || character === SINGLE_QUOTE) {
      at = xml.indexOf(character === DOUBLE_QUOTE ? '"' : "'", at + 1);
      if (at < 0) break;
    }
  }
  throw new Error('xml: a tag has no end');
}

function nameEnd(xml: string, from: number, to: number): number {
  for (let at = from; at < to; at++) if (xml.charCodeAt(at) <= 32) return at;
  return to;
}

const MARKUP = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
] as const;

function afterMarkup(xml: string, start: number): number {
  const [opening, closing] = MARKUP.find(([opening]) => xml.startsWith(opening, start)) ?? [];
  if (!opening || !closing) throw new Error('xml: document types are not allowed');
  const end = xml.indexOf(closing, start + opening.length);
  if (end < 0) throw new Error(`xml: "${opening}" has no end`);
  return end + closing.length;
}
