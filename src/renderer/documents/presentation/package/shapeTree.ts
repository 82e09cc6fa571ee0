/** Finds the elements of a slide, layout or master in its text, so that one can be changed without the others. */
import { walkXmlTags, type XmlTag } from '../../../../shared/office/xmlTags.ts';

export interface ShapeTreeElement {
  /** Such as "p:sp". */
  name: string;
  start: number;
  end: number;
  /** The text up to the next element, unless there is none. */
  gapAfter?: string;
}

/** The prefix, each element with its gap and the suffix give the whole text again. */
export interface ShapeTreeSplit {
  elements: ShapeTreeElement[];
  bodyPrefix: string;
  bodySuffix: string;
}

const TREE = 'p:spTree';
/** The other children of the tree describe the tree itself. */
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
