/**
 * Writes XML for office files, without white space between elements. Callers must keep the order that the schema
 * requires.
 */
import type { ZipPart } from './zipWrite.ts';

type Attributes = Readonly<Record<string, string | number | undefined>>;

const ESCAPES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** XML can't contain these characters, and programs refuse to open a file with them. */
const IMPOSSIBLE = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu;

const XML_DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/** Returns one part of an office file. `root` is its outermost element. */
export function xmlPart(name: string, root: string): ZipPart {
  return { name, data: XML_DECLARATION + root };
}

export function escapeXml(text: string): string {
  return text.replace(IMPOSSIBLE, '').replace(/[&<>"]/g, (character) => ESCAPES[character] ?? character);
}

/** Writes a self-closing tag if there is no content. `content` must be XML; attribute values are escaped. */
export function element(name: string, attributes: Attributes = {}, ...content: readonly string[]): string {
  let tag = name;
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) tag += ` ${key}="${typeof value === 'number' ? value : escapeXml(value)}"`;
  }
  return content.length > 0 ? `<${tag}>${content.join('')}</${name}>` : `<${tag}/>`;
}
