/** Reads properties that shapes, pictures and connectors share. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readGlow, readReflection, readScene3d, readShadow } from '../drawing/effects.ts';
import { isOn, wholeAttribute } from '../drawing/numbers.ts';
import { readGuideValues, readTransform } from '../drawing/transforms.ts';
import { readCustomGeometry } from '../geometry/customGeometry.ts';
import type { ElementBase, ElementEffects, ElementGeometry, ElementTransform } from '../model/elements.ts';
import { readHyperlink } from '../text/hyperlinks.ts';
import { findInheritedTransform } from '../text/placeholderLookup.ts';
import type { PlaceholderKey } from '../text/placeholders.ts';
import type { SlideReadContext } from './readContext.ts';

const NON_VISUAL = ['p:nvSpPr', 'p:nvPicPr', 'p:nvGrpSpPr', 'p:nvGraphicFramePr', 'p:nvCxnSpPr'];

/** Returns the element with the name, id and visibility. Its tag depends on the kind of element. */
export function nonVisualProperties(element: XmlElement): XmlElement | undefined {
  const holder = element.children.find(({ name }) => NON_VISUAL.includes(name));
  return childOf(holder, 'p:cNvPr');
}

/** Returns the link of the whole element, not those in its text. */
export function readElementLink(
  element: XmlElement,
  { hlinkRels }: SlideReadContext,
): Pick<ElementBase, 'hyperlink'> | undefined {
  const { hyperlink } = readHyperlink(childOf(nonVisualProperties(element), 'a:hlinkClick'), hlinkRels);
  return hyperlink === undefined ? undefined : { hyperlink };
}

export function isHiddenElement(element: XmlElement): boolean {
  return isOn(attributeOf(nonVisualProperties(element), 'hidden'));
}

/** Placeholders without a position or size inherit it from the layout or master. */
export function readPlacedTransform(
  xfrm: XmlElement | undefined,
  key: PlaceholderKey | undefined,
  { placeholders }: SlideReadContext,
): ElementTransform {
  const own = readTransform(xfrm);
  if (!key || !placeholders || childOf(xfrm, 'a:ext')) return own;
  const inherited = findInheritedTransform(placeholders, key);
  if (!inherited) return own;
  if (!xfrm) return structuredClone(inherited);
  const { cx, cy } = inherited.offset;
  return { ...own, offset: { ...own.offset, cx, cy } };
}

export function readGeometry(spPr: XmlElement | undefined, { offset }: ElementTransform): ElementGeometry {
  const preset = childOf(spPr, 'a:prstGeom');
  return {
    presetGeometry: attributeOf(preset, 'prst'),
    adjust: readGuideValues(childOf(preset, 'a:avLst')),
    customGeometry: readCustomGeometry(childOf(spPr, 'a:custGeom'), offset),
  };
}

export function readEffects(spPr: XmlElement | undefined, context: SlideReadContext): Omit<ElementEffects, 'stroke'> {
  const softEdge = childOf(spPr, 'a:effectLst', 'a:softEdge');
  return {
    shadow: readShadow(spPr, context),
    glow: readGlow(spPr, context),
    reflection: readReflection(spPr),
    scene3d: readScene3d(spPr, context),
    softEdge: softEdge && (wholeAttribute(softEdge, 'rad') ?? 0),
  };
}
