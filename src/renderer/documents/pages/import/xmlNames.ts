/** Finds elements and attributes by local name, because each program can use other namespace prefixes. */
import { attributesOf, decodeXmlText, type XmlElement } from '../../../../shared/office/xmlElements.ts';

export function localName({ name }: { name: string }): string {
  return name.slice(name.indexOf(':') + 1);
}

export function childrenNamed(element: XmlElement | undefined, name: string): readonly XmlElement[] {
  return element?.children.filter((child) => localName(child) === name) ?? [];
}

/** Follows a path of names, using the first child with each name. */
export function childNamed(element: XmlElement | undefined, ...path: readonly string[]): XmlElement | undefined {
  return path.reduce<XmlElement | undefined>(
    (parent, name) => parent?.children.find((child) => localName(child) === name),
    element,
  );
}

/** Returns all descendants with that name, in document order. */
export function elementsNamed(element: XmlElement | undefined, name: string): XmlElement[] {
  const found: XmlElement[] = [];
  const rest = element?.children.toReversed() ?? [];
  for (let next = rest.pop(); next; next = rest.pop()) {
    if (localName(next) === name) found.push(next);
    rest.push(...next.children.toReversed());
  }
  return found;
}

export function elementNamed(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return elementsNamed(element, name)[0];
}

export function attributeNamed(element: XmlElement | undefined, name: string): string | undefined {
  return element && attributesOf(element).find((attribute) => localName(attribute) === name)?.value;
}

export function numberNamed(element: XmlElement | undefined, name: string): number {
  const number = Number(attributeNamed(element, name));
  return Number.isFinite(number) ? number : 0;
}

/** Returns the texts and elements within an element, in order. */
export function mixedContentOf(element: XmlElement): (string | XmlElement)[] {
  const { source, children, contentStart, contentEnd } = element;
  const content: (string | XmlElement)[] = [];
  let at = contentStart;
  const addText = (end: number) => {
    const text = decodeXmlText(source.slice(at, end).replace(/<!--[\s\S]*?-->|<\?[\s\S]*?\?>/g, ''));
    if (text) content.push(text);
  };
  for (const child of children) {
    addText(child.start);
    content.push(child);
    at = child.end;
  }
  addText(contentEnd);
  return content;
}

/** Returns the text directly within an element. */
export function textIn(element: XmlElement): string {
  return mixedContentOf(element)
    .filter((part) => typeof part === 'string')
    .join('');
}
