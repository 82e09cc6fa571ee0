/** Keeps the original XML of colors, so that theme colors stay theme colors when a text is edited. */
import { childOf, type XmlElement, xmlOf } from '../../../../shared/office/xmlElements.ts';

const COLOR_ELEMENTS = ['a:srgbClr', 'a:schemeClr', 'a:sysClr', 'a:prstClr', 'a:hslClr', 'a:scrgbClr'];

/** Takes the element that holds a color. */
export function colorElementXml(parent: XmlElement | undefined): string | undefined {
  const name = COLOR_ELEMENTS.find((each) => childOf(parent, each));
  const element = name && childOf(parent, name);
  return element ? xmlOf(element) : undefined;
}

/** Returns undefined for a plain RGB color, which needs no XML. */
export function colorNodeXmlUnlessPlainRgb(parent: XmlElement | undefined): string | undefined {
  return isPlainRgb(parent) ? undefined : colorElementXml(parent);
}

export function isPlainRgb(parent: XmlElement | undefined): boolean {
  return childOf(parent, 'a:srgbClr')?.children.length === 0;
}
