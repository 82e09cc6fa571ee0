import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { attributeNamed, childNamed, childrenNamed, elementNamed, elementsNamed } from '../xmlNames.ts';

/** The number format of each level of each list. */
export type DocxNumbering = ReadonlyMap<string, ReadonlyMap<string, string>>;

export function readDocxNumbering(numbering: XmlElement | undefined): DocxNumbering {
  const abstract = new Map<string | undefined, ReadonlyMap<string, string>>();
  for (const element of elementsNamed(numbering, 'abstractNum')) {
    const levels = childrenNamed(element, 'lvl').map((level): [string, string] => [
      attributeNamed(level, 'ilvl') ?? '0',
      // Newer formats are followed by a fallback for older programs.
      attributeNamed(elementNamed(level, 'numFmt'), 'val') ?? 'bullet',
    ]);
    abstract.set(attributeNamed(element, 'abstractNumId'), new Map(levels));
  }
  const lists = new Map<string, ReadonlyMap<string, string>>();
  for (const element of elementsNamed(numbering, 'num')) {
    const levels = abstract.get(attributeNamed(childNamed(element, 'abstractNumId'), 'val'));
    const id = attributeNamed(element, 'numId');
    if (levels && id !== undefined) lists.set(id, levels);
  }
  return lists;
}
