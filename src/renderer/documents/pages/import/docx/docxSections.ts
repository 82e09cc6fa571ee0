import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { attributeNamed, childNamed, localName } from '../xmlNames.ts';

const PAGE_STARTS = ['nextPage', 'oddPage', 'evenPage'];

/** Returns, for the last paragraph of each section, whether the next section starts on a new page. */
export function findDocxPageBreakSections(document: XmlElement | undefined): ReadonlyMap<XmlElement, boolean> {
  const sections: { element: XmlElement; isInParagraph: boolean }[] = [];
  const rest = document ? [{ element: document, parent: '', grandparent: '' }] : [];
  for (let next = rest.pop(); next; next = rest.pop()) {
    const { element, parent, grandparent } = next;
    const name = localName(element);
    const isInParagraph = parent === 'pPr' && grandparent === 'p';
    if (name === 'sectPr' && (parent === 'body' || isInParagraph)) sections.push({ element, isInParagraph });
    for (const child of element.children.toReversed()) rest.push({ element: child, parent: name, grandparent: parent });
  }
  const breaks = new Map<XmlElement, boolean>();
  for (const [index, { element, isInParagraph }] of sections.entries()) {
    const following = sections[index + 1];
    if (!isInParagraph || !following) continue;
    const type = attributeNamed(childNamed(following.element, 'type'), 'val') ?? 'nextPage';
    breaks.set(element, PAGE_STARTS.includes(type));
  }
  return breaks;
}
