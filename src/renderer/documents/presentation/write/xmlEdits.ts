/**
 * Edits XML by replacing parts of the string, so that everything else keeps its exact bytes. If the element to change
 * isn't found, the string is returned unchanged.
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

/** Returns the root element of a fragment, undefined if the XML is invalid. */
export function fragmentElement(fragment: string): XmlElement | undefined {
  try {
    return parseXml(fragment);
  } catch {
    // Callers return such a fragment unchanged.
    return undefined;
  }
}

/** Returns the start tag with changed attributes. Undefined removes an attribute. */
export function startTagXml(
  element: XmlElement,
  changes: Readonly<Record<string, string | number | undefined>>,
): string {
  const { name: tagName, start, contentStart } = element;
  const tag = element.source.slice(start, contentStart);
  const attributes = attributesOf(element);
  const lastEnd = (attributes.at(-1)?.end ?? start + 1 + tagName.length) - start;
  const edits = Object.entries(changes).flatMap(([name, value]) => {
    const text = value === undefined ? '' : ` ${name}="${escapeXml(String(value))}"`;
    const old = attributes.find((attribute) => attribute.name === name);
    if (!old) return [{ start: lastEnd, end: lastEnd, text }];
    return old.value === value?.toString() ? [] : [{ start: old.start - start, end: old.end - start, text }];
  });
  return applyEdits(tag, edits);
}

export function withAttributes(
  element: XmlElement,
  changes: Readonly<Record<string, string | number | undefined>>,
): string {
  return startTagXml(element, changes) + element.source.slice(element.contentStart, element.end);
}

interface ChildChange {
  /** The children in schema order. PowerPoint reports a damaged file if the order is wrong. */
  order: readonly string[];
  /** The children to replace. */
  replaces: readonly string[];
  /** An empty string removes them. */
  xml: string;
}

/** Inserts, replaces or removes a child element. */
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

/** Adds content to an empty element such as `<a/>`. */
function opened(element: XmlElement, content: string): string {
  const tag = xmlOf(element).replace(/\s*\/>$/, '>');
  return `${element.source.slice(0, element.start)}${tag}${content}</${element.name}>`;
}

export interface ChildRange {
  name: string;
  start: number;
  end: number;
}

/** Lists the top-level elements between two offsets. */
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

/** Sets the attribute on the first tag of the fragment. */
export function setTypefaceAttribute(fragment: string, typeface: string): string {
  const element = fragment.startsWith('<') ? fragmentElement(fragment) : undefined;
  return element ? withAttributes(element, { typeface }) + fragment.slice(element.end) : fragment;
}

export interface ExtensionEntry {
  uri: string;
  /** The content of the entry. */
  xml: string;
}

/** Replaces entries with the same `uri`. */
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
