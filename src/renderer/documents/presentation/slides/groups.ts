import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readFill } from '../drawing/fills.ts';
import { readBox, readTransform } from '../drawing/transforms.ts';
import { readGraphicFrame } from '../frames/graphicFrame.ts';
import type { Box, ElementAnchor, GroupElement, SlideElement } from '../model/elements.ts';
import { readAlternateContent } from './alternateContent.ts';
import { makeElementId, noAnchor } from './anchors.ts';
import { isHiddenElement, nonVisualProperties, readElementLink } from './elementParts.ts';
import { readPictureElement } from './pictures.ts';
import type { SlideReadContext } from './readContext.ts';
import { readConnector, readShape } from './shapes.ts';

export const MAX_SLIDE_ELEMENTS = 10_000;
export const MAX_GROUP_DEPTH = 64;

const ELEMENTS = new Set(['p:sp', 'p:pic', 'p:grpSp', 'p:graphicFrame', 'p:cxnSp']);
/** The largest size of a scaled child in EMU. Damaged groups scale their children far beyond the slide. */
const MAX_SCALED_EXTENT = 1e12;

/** Whether the group is nested too deeply or has too many elements. */
export function isGroupTooLarge(group: XmlElement): boolean {
  let count = 0;
  for (const rest = [{ element: group, depth: 1 }]; ; ) {
    const next = rest.pop();
    if (!next) return false;
    if (next.depth > MAX_GROUP_DEPTH || count > MAX_SLIDE_ELEMENTS) return true;
    for (const child of next.element.children) {
      if (ELEMENTS.has(child.name)) count++;
      rest.push({ element: child, depth: next.depth + (child.name === 'p:grpSp' ? 1 : 0) });
    }
  }
}

export function readGroup(group: XmlElement, anchor: ElementAnchor, context: SlideReadContext): GroupElement {
  const properties = childOf(group, 'p:grpSpPr');
  const xfrm = childOf(properties, 'a:xfrm');
  const transform = readTransform(xfrm);
  // Children can use the group's fill, which can refer to that of the parent group.
  const inner = { ...context, groupFill: readFill(properties, context) ?? context.groupFill };
  return {
    id: makeElementId('grp'),
    type: 'group',
    anchor,
    transform,
    name: attributeOf(nonVisualProperties(group), 'name'),
    children: group.children.flatMap((child) => readGroupChild(child, inner)),
    childOffset: readChildOffset(xfrm, transform.offset),
  };
}

/** Returns the coordinate system of the children, undefined if its values are invalid. */
function readChildOffset(xfrm: XmlElement | undefined, { cx, cy }: Box): Box | undefined {
  const position = childOf(xfrm, 'a:chOff');
  const size = childOf(xfrm, 'a:chExt');
  if (!position && !size) return undefined;
  const box = readBox(position, size);
  const isSound = (extent: number, inner: number) => inner <= 0 || extent ** 2 / inner <= MAX_SCALED_EXTENT;
  return isSound(cx, box.cx) && isSound(cy, box.cy) ? box : undefined;
}

function readGroupChild(child: XmlElement, context: SlideReadContext): SlideElement[] {
  if (isHiddenElement(child)) return [];
  const element = readChild(child, context);
  return element
    ? [{ ...element, ...readElementLink(child, context), nvId: attributeOf(nonVisualProperties(child), 'id') }]
    : [];
}

function readChild(child: XmlElement, context: SlideReadContext): SlideElement | undefined {
  switch (child.name) {
    case 'p:sp':
      return readShape(child, noAnchor(), context);
    case 'p:pic':
      return readPictureElement(child, noAnchor(), context);
    case 'p:grpSp':
      return readGroup(child, noAnchor(), context);
    case 'p:graphicFrame':
      return readGraphicFrame(child, noAnchor(), context);
    case 'p:cxnSp':
      return readConnector(child, noAnchor(), context);
    case 'mc:AlternateContent':
      return readAlternateContent(child, noAnchor(), context);
    default:
      return undefined;
  }
}
