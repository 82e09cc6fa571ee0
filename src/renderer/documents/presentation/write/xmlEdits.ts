/**
 * Changes a piece of XML by putting other text into it. Everything beside the change stays as the file has it: nothing
 * is parsed and written anew. What cannot be found is left as it is.
 */
import { attributesOf, escapeXml, parseXml, type XmlElement, xmlOf } from '../../../../shared/office/xmlElements.ts';
import { walkXmlTags } from '../../../../shared/office/xmlTags.ts';

export interface TextEdit {
  start: number;
  end: number;
  text: string;
}

export function applyEdits(source: string, edits: readonly TextEdit[]): string {
  let text = '';
  let at = 0;
  for (const { start, end, text: inserted } of edits.toSorted((a, b) => a.start - b.start)) {
    text += source.slice(at, start) + inserted;
    at = end;
  }
  return text + source.slice(at);
}

/** The first element of a fragment; undefined when it is not well formed. */
export function fragmentElement(fragment: string): XmlElement | undefined {
  try {
    return parseXml(fragment);
  } catch {
    // Callers answer such a fragment unchanged.
    return undefined;
  }
}

/** Undefined takes an attribute away. Answers the start tag alone, as open or empty as it was. */
export function startTagXml(
  element: XmlElement,
  changes: Readonly<Record<string, string | number | undefined>>,
): string {
  const tag = element.source.slice(element.start, element.contentStart);
  const attributes = new Map(attributesOf(element).map(({ name, value }) => [name, value]));
  const isUnchanged = Object.entries(changes).every(([name, value]) => attributes.get(name) === value?.toString());
  if (isUnchanged) return tag;
  for (const [name, value] of Object.entries(changes)) {
    if (value === undefined) attributes.delete(name);
    else attributes.set(name, String(value));
  }
  const written = [...attributes].map(([name, value]) => ` ${name}="${escapeXml(value)}"`).join('');
  return `<${element.name}${written}${tag.endsWith('/>') ? '/>' : '>'}`;
}

export function withAttributes(
  element: XmlElement,
  changes: Readonly<Record<string, string | number | undefined>>,
): string {
  return startTagXml(element, changes) + element.source.slice(element.contentStart, element.end);
}

interface ChildChange {
  /** In the order in which the schema wants the children. Programs offer to repair a file that has another one. */
  order: readonly string[];
  /** The names of the children that the new one takes the place of. */
  replaces: readonly string[];
  /** An empty text takes them away. */
  xml: string;
}

/** Answers the element with the child put in, replaced or taken out. */
export function withChild(elementXml: string, { order, replaces, xml }: ChildChange): string {
  const element = fragmentElement(elementXml);
  if (!element) return elementXml;
  const old = element.children.filter(({ name }) => replaces.includes(name));
  const [first, ...others] = old;
  const removals = others.map(({ start, end }) => ({ start, end, text: '' }));
  if (first) return applyEdits(elementXml, [{ start: first.start, end: first.end, text: xml }, ...removals]);
  if (!xml) return elementXml;
  if (element.contentStart === element.end) return opened(element, xml) + elementXml.slice(element.end);
  const place = order.indexOf(replaces[0] ?? '');
  const next = element.children.find(({ name }) => order.indexOf(name) > place);
  const at = next?.start ?? element.contentEnd;
  return applyEdits(elementXml, [{ start: at, end: at, text: xml }]);
}

/** An empty element with content. */
function opened(element: XmlElement, content: string): string {
  const tag = xmlOf(element).replace(/\s*\/>$/, '>');
  return `${element.source.slice(0, element.start)}${tag}${content}</${element.name}>`;
}

export interface ChildRange {
  name: string;
  start: number;
  end: number;
}

/** The elements directly between the offsets. */
export function listChildElements(text: string, from: number, to: number): ChildRange[] {
  const found: ChildRange[] = [];
  let depth = 0;
  let open: { name: string; start: number } | undefined;
  walkXmlTags(text, from, to, ({ kind, name, start, end }) => {
    if (kind !== 'close' && depth === 0) open = { name, start };
    if (kind === 'open') depth++;
    if (kind === 'close') depth--;
    if (depth === 0 && open) {
      found.push({ ...open, end });
      open = undefined;
    }
    return depth >= 0;
  });
  return found;
}

/** Of the tag that the fragment begins with. */
export function setTypefaceAttribute(fragment: string, typeface: string): string {
  const element = fragment.startsWith('<') ? fragmentElement(fragment) : undefined;
  return element ? withAttributes(element, { typeface }) + fragment.slice(element.end) : fragment;
}

export interface ExtensionEntry {
  uri: string;
  /** What stands inside the entry. */
  xml: string;
}

/** An entry takes the place of one with the same address. */
export function setExtensionList(fragment: string, entries: readonly ExtensionEntry[]): string {
  const element = fragmentElement(fragment);
  if (!element) return fragment;
  const list = element.children.find(({ name }) => name === 'a:extLst');
  const addresses = new Set(entries.map(({ uri }) => uri));
  const kept = list?.children.filter(
    (entry) => !attributesOf(entry).some(({ name, value }) => name === 'uri' && addresses.has(value)),
  );
  const added = entries.map(({ uri, xml }) => `<a:ext uri="${escapeXml(uri)}">${xml}</a:ext>`);
  const xml = `<a:extLst>${[...(kept ?? []).map(xmlOf), ...added].join('')}</a:extLst>`;
  return withChild(fragment, { order: [], replaces: ['a:extLst'], xml });
}
