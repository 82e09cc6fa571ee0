/**
 * Placeholders inherit missing properties from the matching placeholder of the layout, then from that of the master.
 */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { DrawingContext } from '../drawing/fills.ts';
import { flagAttribute, wholeAttribute } from '../drawing/numbers.ts';
import { readGuideValues, readTransform } from '../drawing/transforms.ts';
import type { Sides } from '../model/appearance.ts';
import type { ElementTransform } from '../model/elements.ts';
import type { TextAnchor } from '../model/text.ts';
import { type PptxTextStyle, readListStyle } from './textStyles.ts';

/** `idx` is a string, empty if the file has none. */
export interface PlaceholderKey {
  type: string;
  idx: string;
}

export interface PptxPlaceholderEntry extends PlaceholderKey {
  transform?: ElementTransform;
  textStyle?: PptxTextStyle;
  anchor?: TextAnchor;
  anchorCtr?: boolean;
  insets?: Partial<Sides>;
  /** The shape properties, if they contain a fill. */
  fillSpPr?: XmlElement;
  presetGeom?: PresetGeometry;
}

export interface PresetGeometry {
  presetGeometry: string;
  adjust?: Record<string, number>;
}

/** All placeholders of one layout or master. */
export type PptxPlaceholderTable = readonly PptxPlaceholderEntry[];

/** The element with the non-visual properties has a different name in shapes, frames and pictures. */
const KINDS = [
  ['p:sp', 'p:nvSpPr'],
  ['p:graphicFrame', 'p:nvGraphicFramePr'],
  ['p:pic', 'p:nvPicPr'],
] as const;
/** Layouts have a few dozen at most. The limit matters because every shape of a slide is compared with all of them. */
const MAX_ENTRIES = 200;
const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill'];
const ANCHORS: Readonly<Record<string, TextAnchor>> = { t: 'top', ctr: 'middle', b: 'bottom' };

/** Takes the root element of a layout or master part. */
export function readPlaceholderTable(root: XmlElement, context: DrawingContext): PptxPlaceholderTable {
  const tree = childOf(root, 'p:cSld', 'p:spTree');
  return KINDS.flatMap(([name, properties]) =>
    childrenOf(tree, name).flatMap((element) => {
      const placeholder = childOf(element, properties, 'p:nvPr', 'p:ph');
      return placeholder ? readEntry(element, placeholder, context) : [];
    }),
  ).slice(0, MAX_ENTRIES);
}

export function placeholderKey(placeholder: XmlElement): PlaceholderKey {
  return { type: attributeOf(placeholder, 'type') ?? 'body', idx: attributeOf(placeholder, 'idx') ?? '' };
}

export function readAnchor(element: XmlElement | undefined): TextAnchor | undefined {
  return ANCHORS[attributeOf(element, 'anchor') ?? ''];
}

/** Placeholders that set nothing are skipped, so that another one can match. */
function readEntry(element: XmlElement, placeholder: XmlElement, context: DrawingContext): PptxPlaceholderEntry[] {
  const spPr = childOf(element, 'p:spPr');
  const xfrm = element.name === 'p:graphicFrame' ? childOf(element, 'p:xfrm') : childOf(spPr, 'a:xfrm');
  const body = childOf(element, 'p:txBody');
  const bodyPr = childOf(body, 'a:bodyPr');
  const properties: Omit<PptxPlaceholderEntry, keyof PlaceholderKey> = {
    transform: childOf(xfrm, 'a:off') || childOf(xfrm, 'a:ext') ? readTransform(xfrm) : undefined,
    textStyle: readListStyle(childOf(body, 'a:lstStyle'), { ...context, isForeign: true }),
    anchor: readAnchor(bodyPr),
    anchorCtr: flagAttribute(bodyPr, 'anchorCtr'),
    insets: readInsets(bodyPr),
    fillSpPr: FILLS.some((fill) => childOf(spPr, fill)) ? spPr : undefined,
    presetGeom: readPresetGeometry(spPr),
  };
  const isEmpty = Object.values(properties).every((value) => value === undefined);
  return isEmpty ? [] : [{ ...placeholderKey(placeholder), ...properties }];
}

/** Only contains the sides that the file sets. */
export function readInsets(bodyPr: XmlElement | undefined): Partial<Sides> | undefined {
  const sides = (['l', 't', 'r', 'b'] as const).flatMap((side) => {
    const inset = wholeAttribute(bodyPr, `${side}Ins`);
    return inset === undefined ? [] : [[side, inset] as const];
  });
  return sides.length > 0 ? Object.fromEntries(sides) : undefined;
}

/** Returns undefined for a rectangle, the default shape. */
export function readPresetGeometry(spPr: XmlElement | undefined): PresetGeometry | undefined {
  const preset = childOf(spPr, 'a:prstGeom');
  const presetGeometry = attributeOf(preset, 'prst');
  if (!presetGeometry || presetGeometry === 'rect') return undefined;
  return { presetGeometry, adjust: readGuideValues(childOf(preset, 'a:avLst')) };
}
