/**
 * Reads XML into elements that know where they stand in their text. Office files are changed by replacing stretches of
 * text, which a parser that gives only values could not support.
 */
import { walkXmlTags } from './xmlTags.ts';

export interface XmlElement {
  /** As written, with its prefix. */
  readonly name: string;
  readonly children: readonly XmlElement[];
  /** The whole text that was read; all offsets count from its start. */
  readonly source: string;
  readonly start: number;
  readonly end: number;
  /** Between the start tag and the end tag; both are `end` for an empty element. */
  readonly contentStart: number;
  readonly contentEnd: number;
}

export interface XmlAttribute {
  name: string;
  value: string;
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

/** How many elements may still be read. Each costs memory, and a few bytes of a file can hold very many. */
export interface XmlAllowance {
  elements: number;
}

/** Far more than a sound part has. */
const MAX_ELEMENTS = 2_000_000;

/** The first element between the offsets. Throws when the text is not well formed. */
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

/** Follows the names from element to element, at each step to the first child of that name. */
export function childOf(element: XmlElement | undefined, ...path: readonly string[]): XmlElement | undefined {
  let found = element;
  for (const name of path) {
    if (!found) return undefined;
    found = found.children.find((child) => child.name === name);
  }
  return found;
}

/** For readers that expect the element around the one they read. */
export function holderOf(child: XmlElement): XmlElement {
  return { ...child, children: [child] };
}

export function childrenOf(element: XmlElement | undefined, name: string): readonly XmlElement[] {
  return element?.children.filter((child) => child.name === name) ?? [];
}

/** Everything of that name inside the element, in the order of the text. */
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

/** In the order in which they are written. */
export function attributesOf({ name, source, start, contentStart }: XmlElement): readonly XmlAttribute[] {
  // Searching the whole text instead would run through all of it for each element without attributes.
  const tag = source.slice(start, contentStart);
  const found: XmlAttribute[] = [];
  for (let at = 1 + name.length; ; ) {
    const equals = tag.indexOf('=', at);
    if (equals < 0) return found;
    const quote = firstVisible(tag, equals + 1);
    const end = tag.indexOf(tag[quote] ?? '', quote + 1);
    if (end < 0) return found;
    found.push({ name: tag.slice(at, equals).trim(), value: decodeXmlText(tag.slice(quote + 1, end)) });
    at = end + 1;
  }
}

function firstVisible(text: string, from: number): number {
  let at = from;
  while (text.charCodeAt(at) <= 32) at++;
  return at;
}

/** The characters directly inside an element that has no children. */
export function textOf(element: XmlElement | undefined): string {
  if (!element || element.children.length > 0) return '';
  const text = element.source.slice(element.contentStart, element.contentEnd);
  return text.includes('<') ? text.split(CDATA).map(plainStretch).join('') : decodeXmlText(text);
}

/** The element exactly as it was written. */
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

/** Entities that a file declares itself stay as they are written. */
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
  // A reader turns plain line breaks and tabs in attributes into spaces.
  '\n': '&#10;',
  '\r': '&#13;',
  '\t': '&#9;',
};

/** XML has no way to write these, and a file that holds one does not open. */
const IMPOSSIBLE = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu;

/** For text between tags and for attribute values in double quotes. */
export function escapeXml(text: string): string {
  return text.replace(IMPOSSIBLE, '').replace(/[&<>"\n\r\t]/g, (character) => ESCAPES[character] ?? character);
}
