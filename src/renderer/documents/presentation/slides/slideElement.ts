import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readGraphicFrame } from '../frames/graphicFrame.ts';
import type { ElementAnchor, SlideElement } from '../model/elements.ts';
import { readAlternateContent } from './alternateContent.ts';
import { isHiddenElement, readElementLink } from './elementParts.ts';
import { isGroupTooLarge, readGroup } from './groups.ts';
import { makePassthrough } from './passthrough.ts';
import { readPictureElement } from './pictures.ts';
import type { SlideReadContext } from './readContext.ts';
import { readConnector, readShape } from './shapes.ts';

/** Takes a top-level element of a slide, layout or master. */
export function readSlideElement(element: XmlElement, anchor: ElementAnchor, context: SlideReadContext): SlideElement {
  return { ...readElement(element, anchor, context), ...readElementLink(element, context) };
}

function readElement(element: XmlElement, anchor: ElementAnchor, context: SlideReadContext): SlideElement {
  if (isHiddenElement(element)) return { ...makePassthrough(anchor, 'unknown', element), noChip: true };
  switch (element.name) {
    case 'p:sp':
      return readShape(element, anchor, context);
    case 'p:pic':
      return readPictureElement(element, anchor, context);
    case 'p:grpSp':
      if (isGroupTooLarge(element)) return makePassthrough(anchor, 'unknown');
      return readGroup(element, anchor, context);
    case 'p:graphicFrame':
      return readGraphicFrame(element, anchor, context);
    case 'p:cxnSp':
      return readConnector(element, anchor, context);
    case 'mc:AlternateContent':
      return readAlternateContent(element, anchor, context);
    default:
      return makePassthrough(anchor, 'unknown', element);
  }
}
