import { childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readTransform } from '../drawing/transforms.ts';
import type { ElementAnchor, PassthroughElement } from '../model/elements.ts';
import { makeElementId } from './anchors.ts';

/** Stands for a piece of the slide that is written back as it is. */
export function makePassthrough(
  anchor: ElementAnchor,
  kind: PassthroughElement['kind'],
  element?: XmlElement,
): PassthroughElement {
  const properties = childOf(element, 'p:spPr') ?? childOf(element, 'p:grpSpPr');
  const transform = readTransform(childOf(properties, 'a:xfrm'));
  return { id: makeElementId('pt'), type: 'passthrough', anchor, transform, kind };
}
