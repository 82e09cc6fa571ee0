import { childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readTransform } from '../drawing/transforms.ts';
import type { ElementAnchor, PassthroughElement } from '../model/elements.ts';
import { makeElementId } from './anchors.ts';

/** Creates an element that is written back unchanged. */
export function makePassthrough(
  anchor: ElementAnchor,
  kind: PassthroughElement['kind'],
  element?: XmlElement,
): PassthroughElement {
  const properties = childOf(element, 'p:spPr') ?? childOf(element, 'p:grpSpPr');
  const transform = readTransform(childOf(properties, 'a:xfrm'));
  return { id: makeElementId('pt'), type: 'passthrough', anchor, transform, kind };
}
