/** Reads the styles of a Word file. A style inherits all properties that it doesn't define from its base style. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { TextStyles } from '../documentPieces.ts';
import { pageColorName } from '../pageColors.ts';
import { attributeNamed, childNamed, childrenNamed } from '../xmlNames.ts';

export interface DocxStyles {
  /** Returns the paragraph style with that id, or the default one, followed by its base styles. */
  ofParagraph(id: string | undefined): readonly XmlElement[];
  ofText(id: string | undefined): readonly XmlElement[];
  ofTable(id: string | undefined): readonly XmlElement[];
  textDefaults: XmlElement | undefined;
}

export function readDocxStyles(root: XmlElement | undefined): DocxStyles {
  const styles = new Map<string | undefined, XmlElement>();
  let standard: string | undefined;
  for (const style of childrenNamed(root, 'style')) {
    const id = attributeNamed(style, 'styleId');
    styles.set(id, style);
    if (attributeNamed(style, 'type') === 'paragraph' && isOn(attributeNamed(style, 'default') ?? '0')) standard = id;
  }
  function chainOf(id: string | undefined): readonly XmlElement[] {
    const chain = new Set<XmlElement>();
    let style = id === undefined ? undefined : styles.get(id);
    while (style && !chain.has(style)) {
      chain.add(style);
      style = styles.get(attributeNamed(childNamed(style, 'basedOn'), 'val'));
    }
    return [...chain];
  }
  return {
    ofParagraph: (id) => chainOf(styles.has(id) ? id : standard),
    ofText: chainOf,
    ofTable: chainOf,
    textDefaults: childNamed(root, 'docDefaults', 'rPrDefault', 'rPr'),
  };
}

const HIGHLIGHTS: Readonly<Record<string, string>> = {
  yellow: 'yellow',
  darkYellow: 'yellow',
  green: 'green',
  darkGreen: 'green',
  cyan: 'blue',
  darkCyan: 'blue',
  blue: 'blue',
  darkBlue: 'blue',
  magenta: 'pink',
  darkMagenta: 'purple',
  red: 'red',
  darkRed: 'red',
  lightGray: 'gray',
  darkGray: 'gray',
};

/** `properties` contains those of the text and its styles, the most specific ones first. */
export function docxTextStyles(properties: readonly (XmlElement | undefined)[]): TextStyles {
  const textAt = (name: string, attribute = 'val') => attributeNamed(firstWith(properties, name), attribute);
  const isSet = (name: string) => {
    const element = firstWith(properties, name);
    return element !== undefined && isOn(attributeNamed(element, 'val'));
  };
  const textColor = pageColorName(textAt('color'));
  const backgroundColor = HIGHLIGHTS[textAt('highlight') ?? ''] ?? pageColorName(textAt('shd', 'fill'));
  const hasLine = firstWith(properties, 'u') !== undefined && textAt('u') !== 'none';
  return {
    ...(isSet('b') && { bold: true }),
    ...(isSet('i') && { italic: true }),
    ...(hasLine && { underline: true }),
    ...((isSet('strike') || isSet('dstrike')) && { strike: true }),
    ...(textColor && { textColor }),
    ...(backgroundColor && { backgroundColor }),
  };
}

/** Returns the first element with that name, so order the properties by priority. */
export function firstWith(properties: readonly (XmlElement | undefined)[], name: string): XmlElement | undefined {
  for (const element of properties) {
    const found = childNamed(element, name);
    if (found) return found;
  }
  return undefined;
}

/** A property without a value means true. */
export function isOn(value: string | undefined): boolean {
  return value === undefined || !['0', 'false', 'off', 'none'].includes(value);
}
