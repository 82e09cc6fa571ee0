import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { degreesAttribute, flagAttribute, fractionAttribute, wholeAttribute } from '../drawing/numbers.ts';
import { readGuideValues } from '../drawing/transforms.ts';
import type { Sides } from '../model/appearance.ts';
import type { TextBody, TextExtrusion, TextWarp } from '../model/text.ts';
import { type ListStyleChain, mergeTextStyleLevel } from './inheritance.ts';
import { readParagraph } from './paragraphs.ts';
import { readAnchor, readInsets } from './placeholders.ts';
import type { TextContext } from './runs.ts';
import { readListStyle } from './textStyles.ts';

/** 0.1 inches left and right, 0.05 inches above and below. */
export const DEFAULT_TEXT_INSETS: Readonly<Sides> = { l: 91_440, t: 45_720, r: 91_440, b: 45_720 };

const DIRECTIONS = ['eaVert', 'vert', 'vert270', 'wordArtVert'] as const;
const FLAT_WARPS = new Set(['textNoShape', 'textPlain']);

/** Takes a `p:txBody` or `a:txBody`. `chain` and `insets` are inherited from the placeholder. */
export function readTextBody(
  body: XmlElement,
  context: TextContext,
  { chain = [], insets }: { chain?: ListStyleChain; insets?: Partial<Sides> } = {},
): TextBody {
  const properties = childOf(body, 'a:bodyPr');
  const own = readListStyle(childOf(body, 'a:lstStyle'), context);
  const inherit = rememberLevels(own ? [{ ...own, src: 'shape lstStyle' }, ...chain] : chain);
  const columns = wholeAttribute(properties, 'numCol') ?? 1;
  return {
    paragraphs: childrenOf(body, 'a:p').map((paragraph) => readParagraph(paragraph, context, inherit)),
    anchor: readAnchor(properties),
    anchorCtr: flagAttribute(properties, 'anchorCtr'),
    insets: { ...DEFAULT_TEXT_INSETS, ...insets, ...readInsets(properties) },
    ...readAutofit(properties),
    wrap: attributeOf(properties, 'wrap') !== 'none',
    vert: DIRECTIONS.find((direction) => direction === attributeOf(properties, 'vert')),
    numCol: columns > 1 ? columns : undefined,
    spcCol: columns > 1 ? (wholeAttribute(properties, 'spcCol') ?? 0) : undefined,
    extrusion3d: readExtrusion(properties, context),
    txWarp: readWarp(childOf(properties, 'a:prstTxWarp')),
  };
}

/** Caches the merged styles: texts have many paragraphs but few levels. */
function rememberLevels(chain: ListStyleChain): (level: number) => ReturnType<typeof mergeTextStyleLevel> {
  const known = new Map<number, ReturnType<typeof mergeTextStyleLevel>>();
  return (level) => {
    if (!known.has(level)) known.set(level, mergeTextStyleLevel(chain, level));
    return known.get(level);
  };
}

function readAutofit(properties: XmlElement | undefined): Pick<TextBody, 'autofit' | 'fontScale' | 'lnSpcReduction'> {
  const shrink = childOf(properties, 'a:normAutofit');
  if (!shrink) return { autofit: childOf(properties, 'a:spAutoFit') ? 'resize' : 'none' };
  const positive = (name: string) => {
    const share = fractionAttribute(shrink, name) ?? 0;
    return share > 0 ? share : undefined;
  };
  return { autofit: 'shrink', fontScale: positive('fontScale'), lnSpcReduction: positive('lnSpcReduction') };
}

function readExtrusion(properties: XmlElement | undefined, context: TextContext): TextExtrusion | undefined {
  const depth = childOf(properties, 'a:sp3d');
  const depthEmu = wholeAttribute(depth, 'extrusionH') ?? 0;
  if (depthEmu <= 0) return undefined;
  const rotation = childOf(properties, 'a:scene3d', 'a:camera', 'a:rot');
  return {
    depthEmu,
    color: readColor(childOf(depth, 'a:extrusionClr'), context.theme, context.phClr) ?? '#808080',
    latDeg: degreesAttribute(rotation, 'lat') ?? 0,
    lonDeg: degreesAttribute(rotation, 'lon') ?? 0,
  };
}

function readWarp(element: XmlElement | undefined): TextWarp | undefined {
  const prst = attributeOf(element, 'prst');
  return prst && !FLAT_WARPS.has(prst) ? { prst, adj: readGuideValues(childOf(element, 'a:avLst')) } : undefined;
}
