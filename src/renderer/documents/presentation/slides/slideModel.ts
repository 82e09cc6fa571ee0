import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { resolveSchemeColor } from '../drawing/colors.ts';
import { type MediaRels, readFill } from '../drawing/fills.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { Fill } from '../model/appearance.ts';
import type { PptxSlideModel, SlideElement } from '../model/elements.ts';
import type { PartReader } from '../package/partReader.ts';
import { type ShapeTreeSplit, splitShapeTree } from '../package/shapeTree.ts';
import { MAX_SLIDE_ELEMENTS } from './groups.ts';
import { makePassthrough } from './passthrough.ts';
import type { SlideReadContext } from './readContext.ts';
import { readSlideElement } from './slideElement.ts';
import { readThemeFill, referenceColor } from './styleReferences.ts';

/** The XML of a slide, split into its elements and the rest. */
export interface SlideText extends ShapeTreeSplit {
  xml: string;
  /** The slide without its elements. Missing if that XML is damaged. */
  shell?: XmlElement;
}

/** The root elements of the layout and the master. */
export interface SlideLayers {
  layout?: XmlElement;
  master?: XmlElement;
}

export function readSlideText(xml: string, { parse }: Pick<PartReader, 'parse'>): SlideText {
  const split = splitShapeTree(xml);
  return { xml, ...split, shell: parseOrNothing(() => parse(split.bodyPrefix + split.bodySuffix)) };
}

function parseOrNothing(parse: () => XmlElement): XmlElement | undefined {
  try {
    return parse();
  } catch {
    // The elements of the slide can still be read.
    return undefined;
  }
}

/** Parses each element separately, so that one error doesn't affect the offsets of the others. */
export function buildSlideModel(
  path: string,
  text: SlideText,
  { parse }: Pick<PartReader, 'parse'>,
  layers: SlideLayers,
  context: SlideReadContext,
): PptxSlideModel {
  const { xml, elements, bodyPrefix, bodySuffix, shell } = text;
  const read = elements.slice(0, MAX_SLIDE_ELEMENTS).map(({ start, end, gapAfter }, spIndex): SlideElement => {
    const anchor = { spIndex, originalXml: xml.slice(start, end), range: [start, end] as [number, number], gapAfter };
    return readSlideElement(parse(xml, start, end), anchor, context);
  });
  const own = readBackground(shell, context);
  return {
    path,
    originalXml: xml,
    bodyPrefix,
    bodySuffix,
    elements: [...read, ...foldRest(text)],
    background: own ?? inheritedBackground(layers, context),
    bgOwn: childOf(shell, 'p:cSld', 'p:bg') ? true : undefined,
    masterSpHidden: hidesMasterShapes(shell) || undefined,
    ...(isOff(shell, 'show') && { isHidden: true }),
  };
}

/** Elements above the limit are folded into one passthrough element. */
function foldRest({ xml, elements }: SlideText): SlideElement[] {
  const first = elements[MAX_SLIDE_ELEMENTS];
  const last = elements.at(-1);
  if (!first || !last) return [];
  const range: [number, number] = [first.start, last.end];
  const anchor = { spIndex: MAX_SLIDE_ELEMENTS, originalXml: xml.slice(...range), range };
  return [makePassthrough(anchor, 'unknown')];
}

export function hidesMasterShapes(root: XmlElement | undefined): boolean {
  return isOff(root, 'showMasterSp');
}

function isOff(root: XmlElement | undefined, attribute: string): boolean {
  return /^(0|false)$/.test(attributeOf(root, attribute) ?? '');
}

/** Takes the root element of a slide, layout or master. */
export function readBackground(root: XmlElement | undefined, context: SlideReadContext): Fill | undefined {
  const background = childOf(root, 'p:cSld', 'p:bg');
  const properties = childOf(background, 'p:bgPr');
  if (properties) return readFill(properties, context);
  const reference = childOf(background, 'p:bgRef');
  if (!reference) return undefined;
  // A plain color has the style index 0.
  const phClr = referenceColor(reference, context);
  return readThemeFill(wholeAttribute(reference, 'idx') ?? 0, { ...context, phClr });
}

function inheritedBackground({ layout, master }: SlideLayers, context: SlideReadContext): Fill | undefined {
  const withMedia = (mediaRels: MediaRels | undefined) => ({ ...context, mediaRels: mediaRels ?? context.mediaRels });
  const inherited =
    readBackground(layout, withMedia(context.layoutMediaRels)) ??
    readBackground(master, withMedia(context.masterMediaRels));
  if (inherited) return inherited;
  const color = resolveSchemeColor('bg1', context.theme);
  return color && color !== '#FFFFFF' ? { type: 'solid', color } : undefined;
}
