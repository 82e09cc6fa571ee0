/**
 * Parses XML into elements with their source offsets. Office files are edited by replacing parts of the text, so a
 * parser that only returns values isn't enough.
 */
import { walkXmlTags } from './xmlTags.ts';

export interface XmlElement {
  /** As written, with its prefix. */
  readonly name: string;
  readonly children: readonly XmlElement[];
  /** The parsed text. All offsets refer to it. */
  readonly source: string;
  readonly start: number;
  readonly end: number;
  /** The range between the start tag and the end tag. Both equal `end` for an empty element. */
  readonly contentStart: number;
  readonly contentEnd: number;
}

export interface XmlAttribute {
  name: string;
  value: string;
  /** The range in `source`, with the white space before the name. */
  start: number;
  end: number;
}

interface ParseOptions {
  from?: number;
  to?: number;
  allowance?: XmlAllowance;
}

interface OpenElement extends XmlElement {
  children: XmlElement[];
  end: number;
  contentEnd: number;
}

/** The number of elements that may still be parsed. Limits the memory for files with millions of tiny elements. */
export interface XmlAllowance {
  elements: number;
}

/** Far more than in any real file. */
const MAX_ELEMENTS = 2_000_000;

/** Returns the first element between the offsets. Throws if the XML is not well-formed. */
export function parseXml(
  source: string,
  { from = 0, to = source.length, allowance = { elements: MAX_ELEMENTS } }: ParseOptions = {},
): XmlElement {
  const open: OpenElement[] = [];
  let root: XmlElement | undefined;
  walkXmlTags(source, from, to, ({ kind, name, start, end }) => {
    if (kind === 'close') {
      const element = open.pop();
      if (element?.name !== name) throw new Error(`xml: unexpected closing tag </${name}>`);
      element.contentEnd = start;
      element.end = end;
      return open.length > 0;
    }
    if (--allowance.elements < 0) throw new Error('xml: too many elements');
    const element = { name, children: [], source, start, end, contentStart: end, contentEnd: end };
    const parent = open.at(-1);
    if (parent) parent.children.push(element);
    else root = element;
    if (kind === 'open') open.push(element);
    return open.length > 0;
  });
  if (!root) throw new Error('xml: there is no element');
  if (open.length > 0) throw new Error(`xml: <${open.at(-1)?.name}> has no end`);
  return root;
}

/** Returns the element at a path of names. At each level, the first child with that name is used. */
export function childOf(element: XmlElement | undefined, ...path: readonly string[]): XmlElement | undefined {
  let found = element;
  for (const name of path) {
    if (!found) return undefined;
    found = found.children.find((child) => child.name === name);
  }
  return found;
}

/** Wraps an element in a parent, for functions that expect the parent. */
export function wrapInParent(child: XmlElement): XmlElement {
  return { ...child, children: [child] };
}

export function childrenOf(element: XmlElement | undefined, name: string): readonly XmlElement[] {
  return element?.children.filter((child) => child.name === name) ?? [];
}

/** Returns all descendants with that name in document order. */
export function descendantsOf(element: XmlElement | undefined, name: string): XmlElement[] {
  const found: XmlElement[] = [];
  const rest = element?.children.toReversed() ?? [];
  for (let next = rest.pop(); next; next = rest.pop()) {
    if (next.name === name) found.push(next);
    for (let index = next.children.length - 1; index >= 0; index--) {
      const child = next.children[index];
      if (child) rest.push(child);
    }
  }
  return found;
}

export function attributeOf(element: XmlElement | undefined, name: string): string | undefined {
  return element && attributesOf(element).find((attribute) => attribute.name === name)?.value;
}

/** Returns the attributes in document order. */
export function attributesOf({
  name,
  source,
  start,
  contentStart,
}: Pick<XmlElement, 'name' | 'source' | 'start' | 'contentStart'>): readonly XmlAttribute[] {
  // Searching in `source` would scan the whole text for each element without attributes.
  const tag = source.slice(start, contentStart);
  const found: XmlAttribute[] = [];
  for (let at = 1 + name.length; ; ) {
    const equals = tag.indexOf('=', at);
    if (equals < 0) return found;
    const quote = firstVisible(tag, equals + 1);
    const end = tag.indexOf(tag[quote] ?? '', quote + 1);
    if (end < 0) return found;
    const value = decodeXmlText(tag.slice(quote + 1, end));
    found.push({ name: tag.slice(at, equals).trim(), value, start: start + at, end: start + end + 1 });
    at = end + 1;
  }
}

function firstVisible(text: string, from: number): number {
  let at = from;
  while (text.charCodeAt(at) <= 32) at++;
  return at;
}

/** Returns the text of an element without children, else an empty string. */
export function textOf(element: XmlElement | undefined): string {
  if (!element || element.children.length > 0) return '';
  const text = element.source.slice(element.contentStart, element.contentEnd);
  return text.includes('<') ? text.split(CDATA).map(plainStretch).join('') : decodeXmlText(text);
}

/** Returns the original XML of the element. */
export function xmlOf({ source, start, end }: XmlElement): string {
  return source.slice(start, end);
}

const CDATA = /(<!\[CDATA\[[\s\S]*?\]\]>)/;
const CDATA_START = '<![CDATA[';

function plainStretch(text: string): string {
  if (text.startsWith(CDATA_START)) return text.slice(CDATA_START.length, -3);
  return decodeXmlText(text.replace(/<!--[\s\S]*?-->|<\?[\s\S]*?\?>/g, ''));
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** Only decodes predefined entities and character references. */
export function decodeXmlText(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(/&(?:#x([\da-f]{1,6})|#(\d{1,7})|(amp|lt|gt|quot|apos));/gi, (written, hex, decimal, name) => {
    if (name) return ENTITIES[name] ?? written;
    const code = hex ? Number.parseInt(hex, 16) : Number.parseInt(decimal, 10);
    return code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff) ? String.fromCodePoint(code) : written;
  });
}

const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  // XML parsers replace unescaped line breaks and tabs in attributes with spaces.
  '\n': '&#10;',
  '\r': '&#13;',
  '\t': '&#9;',
};

/** Characters that aren't allowed in XML. A file with one of them doesn't open. */
const IMPOSSIBLE = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu;

export function removeInvalidXmlCharacters(text: string): string {
  return text.replace(IMPOSSIBLE, '');
}

/** Escapes text content and attribute values in double quotes. */
export function escapeXml(text: string): string {
  return removeInvalidXmlCharacters(text).replace(/[&<>"\n\r\t]/g, (character) => ESCAPES[character] ?? character);
}
