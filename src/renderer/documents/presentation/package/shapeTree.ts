/** Finds the top-level elements in the XML of a slide, so that each can be changed without touching the others. */
import { walkXmlTags, type XmlTag } from '../../../../shared/office/xmlTags.ts';

export interface ShapeTreeElement {
  /** Such as "p:sp". */
  name: string;
  start: number;
  end: number;
  /** The text between this element and the next one. */
  gapAfter?: string;
}

/** Joining the prefix, all elements with their gaps and the suffix gives the original text. */
export interface ShapeTreeSplit {
  elements: ShapeTreeElement[];
  bodyPrefix: string;
  bodySuffix: string;
}

const TREE = 'p:spTree';
/** The other children are properties of the tree. */
const ELEMENT_NAMES = new Set(['p:sp', 'p:pic', 'p:grpSp', 'p:graphicFrame', 'p:cxnSp', 'mc:AlternateContent']);

export function splitShapeTree(xml: string): ShapeTreeSplit {
  const { elements, treeEnd } = findElements(xml, findTree(xml));
  for (const [index, element] of elements.entries()) {
    const next = elements[index + 1];
    if (next && next.start > element.end) element.gapAfter = xml.slice(element.end, next.start);
  }
  return {
    elements,
    bodyPrefix: xml.slice(0, elements[0]?.start ?? treeEnd),
    bodySuffix: xml.slice(elements.at(-1)?.end ?? treeEnd),
  };
}

function findTree(xml: string): number {
  let contentStart = -1;
  walkXmlTags(xml, 0, xml.length, ({ kind, name, end }) => {
    if (kind !== 'open' || name !== TREE) return true;
    contentStart = end;
    return false;
  });
  if (contentStart < 0) throw new Error('slide xml has no <p:spTree> element');
  return contentStart;
}

function findElements(xml: string, contentStart: number): { elements: ShapeTreeElement[]; treeEnd: number } {
  const elements: ShapeTreeElement[] = [];
  let treeEnd = -1;
  let depth = 0;
  let first: XmlTag | undefined;
  walkXmlTags(xml, contentStart, xml.length, (tag) => {
    if (tag.kind === 'close' && depth === 0) {
      if (tag.name !== TREE) throw new Error(`unexpected closing tag </${tag.name}> at spTree level`);
      treeEnd = tag.start;
      return false;
    }
    if (depth === 0) first = tag;
    if (tag.kind === 'open') depth++;
    if (tag.kind === 'close') depth--;
    if (depth === 0 && first && ELEMENT_NAMES.has(first.name)) {
      elements.push({ name: first.name, start: first.start, end: tag.end });
    }
    return true;
  });
  if (treeEnd < 0) throw new Error('slide xml: unterminated <p:spTree>');
  return { elements, treeEnd };
}
