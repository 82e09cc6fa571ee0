/** Writes the XML of office files: elements follow each other without white space, in the order of their schema. */
import type { ZipPart } from './zipWrite.ts';

type Attributes = Readonly<Record<string, string | number | undefined>>;

const ESCAPES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** XML has no way to write these, and a file that holds one does not open. */
const IMPOSSIBLE = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu;

const XML_DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/** One part of an office file, from its outermost element. */
export function xmlPart(name: string, root: string): ZipPart {
  return { name, data: XML_DECLARATION + root };
}

export function escapeXml(text: string): string {
  return text.replace(IMPOSSIBLE, '').replace(/[&<>"]/g, (character) => ESCAPES[character] ?? character);
}

/** Without any content the element is written as one tag. Content is XML, attributes are texts. */
export function element(name: string, attributes: Attributes = {}, ...content: readonly string[]): string {
  let tag = name;
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) tag += ` ${key}="${typeof value === 'number' ? value : escapeXml(value)}"`;
  }
  return content.length > 0 ? `<${tag}>${content.join('')}</${name}>` : `<${tag}/>`;
}
