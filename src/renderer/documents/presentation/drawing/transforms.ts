import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { Box, ElementTransform } from '../model/elements.ts';
import { isOn, wholeAttribute } from './numbers.ts';

/** Takes an `a:xfrm` or `p:xfrm`. Without one, all values are 0. */
export function readTransform(xfrm: XmlElement | undefined): ElementTransform {
  return {
    offset: readBox(childOf(xfrm, 'a:off'), childOf(xfrm, 'a:ext')),
    rot: wholeAttribute(xfrm, 'rot') ?? 0,
    flipH: isOn(attributeOf(xfrm, 'flipH')),
    flipV: isOn(attributeOf(xfrm, 'flipV')),
  };
}

export function readBox(position: XmlElement | undefined, size: XmlElement | undefined): Box {
  return {
    x: wholeAttribute(position, 'x') ?? 0,
    y: wholeAttribute(position, 'y') ?? 0,
    cx: wholeAttribute(size, 'cx') ?? 0,
    cy: wholeAttribute(size, 'cy') ?? 0,
  };
}

const PLAIN_GUIDE = /^val\s+(-?\d+)$/;

/** Reads the adjust values of a preset shape and skips formulas. */
export function readGuideValues(list: XmlElement | undefined): Record<string, number> | undefined {
  const values = childrenOf(list, 'a:gd').flatMap((guide) => {
    const name = attributeOf(guide, 'name');
    const value = PLAIN_GUIDE.exec(attributeOf(guide, 'fmla')?.trim() ?? '')?.[1];
    return name && value ? [[name, Number(value)] as const] : [];
  });
  return values.length > 0 ? Object.fromEntries(values) : undefined;
}
