import {
  attributeOf,
  attributesOf,
  childOf,
  childrenOf,
  descendantsOf,
  textOf,
  type XmlElement,
  xmlOf,
} from '../../../../shared/office/xmlElements.ts';
import { colorNodeXmlUnlessPlainRgb } from '../drawing/colorXml.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type {
  ExplicitParagraphProperties,
  ParagraphRunDefaults,
  ParagraphSpacing,
  TabStop,
  TextParagraph,
  TextRun,
} from '../model/text.ts';
import { followText, readBullet } from './bullets.ts';
import type { PptxMergedLevel } from './inheritance.ts';
import { readRun, readStyledText, type TextContext } from './runs.ts';
import { normalizeRunText } from './scripts.ts';
import { type PptxRunStyle, readAlign, readRunStyle, readSpacing, strictFlag } from './textStyles.ts';

const MAX_LEVEL = 8;

/** `inherit` returns the inherited style of an outline level. */
export function readParagraph(
  paragraph: XmlElement,
  context: TextContext,
  inherit: (level: number) => PptxMergedLevel | undefined,
): TextParagraph {
  const properties = childOf(paragraph, 'a:pPr');
  const written = wholeAttribute(properties, 'lvl');
  const level = written === undefined ? undefined : Math.min(MAX_LEVEL, Math.max(0, written));
  const inherited = inherit(level ?? 0);
  const ownDefaults = childOf(properties, 'a:defRPr');
  const defaults = readRunStyle(ownDefaults, context);
  const bullet = readBullet(properties, context);
  const tabStops = readTabStops(properties);
  return {
    runs: readRuns(paragraph, context, defaults ? overlayDefaults(inherited, defaults) : inherited),
    level,
    ...readAlignment(properties, inherited),
    ...inheritSpacing(properties, inherited),
    rtl: strictFlag(properties, 'rtl'),
    hangingPunct: ownFlag(properties, 'hangingPunct') ?? inherited?.hangingPunct,
    latinLnBrk: ownFlag(properties, 'latinLnBrk') ?? inherited?.latinLnBrk,
    eaLnBrk: ownFlag(properties, 'eaLnBrk') ?? inherited?.eaLnBrk,
    bullet: bullet ?? followText(inherited?.bullet, properties),
    marL: wholeAttribute(properties, 'marL') ?? inherited?.marL,
    marR: wholeAttribute(properties, 'marR'),
    indent: wholeAttribute(properties, 'indent') ?? inherited?.indent,
    defTabSz: wholeAttribute(properties, 'defTabSz'),
    tabStops,
    defRPr: defaults && readParagraphRunDefaults(ownDefaults, defaults),
    pPrExplicit: readExplicit(properties, { bullet: bullet !== undefined, tabLst: tabStops !== undefined }),
  };
}

/** Line breaks, fields and equations become runs as well, in document order. */
function readRuns(paragraph: XmlElement, context: TextContext, base: PptxMergedLevel | undefined): TextRun[] {
  const runs = paragraph.children.flatMap((child): TextRun[] => {
    if (child.name === 'a:r') return [readRun(child, context, base)];
    if (child.name === 'a:br') return [readStyledText('\n', undefined, context, base)];
    if (child.name === 'a:fld') return [{ ...readRun(child, context, base), field: attributeOf(child, 'type') }];
    if (child.name !== 'mc:AlternateContent') return [];
    return [{ ...readStyledText(alternateText(child), undefined, context, base), rawXml: xmlOf(child) }];
  });
  const mark = childOf(paragraph, 'a:endParaRPr');
  const hasMark = mark && (attributesOf(mark).length > 0 || mark.children.length > 0);
  const isEmpty = runs.every(({ text, field, rawXml }) => !text && !field && !rawXml);
  return hasMark && isEmpty ? [{ ...readStyledText('', mark, context, base), paraMark: true }] : runs;
}

/** Equations have a text fallback for programs that don't support them. */
function alternateText(block: XmlElement): string {
  const fallback = collectText(childOf(block, 'mc:Fallback'));
  return normalizeRunText(fallback || collectText(block));
}

function collectText(element: XmlElement | undefined): string {
  const texts = [...descendantsOf(element, 'a:t'), ...descendantsOf(element, 'm:t')];
  return texts
    .sort((a, b) => a.start - b.start)
    .map(textOf)
    .join('');
}

function overlayDefaults(inherited: PptxMergedLevel | undefined, defaults: PptxRunStyle): PptxMergedLevel {
  const base: PptxMergedLevel = { ...inherited, ...defaults, src: { ...inherited?.src } };
  // Otherwise the inherited theme reference would override the paragraph's own font.
  if (defaults.latinFont) base.latinFontRef = defaults.latinFontRef;
  if (defaults.eaFont) base.eaFontRef = defaults.eaFontRef;
  for (const property of ['fontSize', 'bold', 'italic', 'color', 'latinFont', 'eaFont', 'csFont'] as const) {
    if (defaults[property] !== undefined) Object.assign(base.src ?? {}, { [property]: 'paragraph defRPr' });
  }
  return base;
}

export function readParagraphRunDefaults(
  element: XmlElement | undefined,
  { fontSize, bold, italic, cap, color }: PptxRunStyle,
): ParagraphRunDefaults {
  const face = (name: string) => attributeOf(childOf(element, name), 'typeface') || undefined;
  const colorNodeXml = colorNodeXmlUnlessPlainRgb(childOf(element, 'a:solidFill'));
  const fonts = { latinFont: face('a:latin'), eaFont: face('a:ea'), csFont: face('a:cs') };
  return { fontSize, bold, italic, cap, color, colorNodeXml, ...fonts };
}

/** An unsupported alignment still overrides the inherited one. */
function readAlignment(
  properties: XmlElement | undefined,
  inherited: PptxMergedLevel | undefined,
): Pick<TextParagraph, 'align' | 'alignSrc'> {
  if (attributeOf(properties, 'algn') !== undefined) return { align: readAlign(properties), alignSrc: 'paragraph' };
  return inherited?.align ? { align: inherited.align, alignSrc: inherited.src?.align ?? 'inherited' } : {};
}

function inheritSpacing(properties: XmlElement | undefined, inherited: ParagraphSpacing = {}): ParagraphSpacing {
  const own = readSpacing(properties);
  const line = childOf(properties, 'a:lnSpc') ? own : inherited;
  const before = childOf(properties, 'a:spcBef') ? own : inherited;
  const after = childOf(properties, 'a:spcAft') ? own : inherited;
  return {
    lineHeight: line.lineHeight,
    lineExact: line.lineExact,
    spaceBefore: before.spaceBefore,
    spaceBeforePct: before.spaceBeforePct,
    spaceAfter: after.spaceAfter,
    spaceAfterPct: after.spaceAfterPct,
  };
}

function ownFlag(properties: XmlElement | undefined, name: string): boolean | undefined {
  return attributeOf(properties, name) === undefined ? undefined : (strictFlag(properties, name) ?? false);
}

function readTabStops(properties: XmlElement | undefined): TabStop[] | undefined {
  const stops = childrenOf(childOf(properties, 'a:tabLst'), 'a:tab').flatMap((tab) => {
    const pos = wholeAttribute(tab, 'pos');
    return pos === undefined ? [] : [{ pos, algn: attributeOf(tab, 'algn') }];
  });
  return stops.length > 0 ? stops.sort((a, b) => a.pos - b.pos) : undefined;
}

function readExplicit(
  properties: XmlElement | undefined,
  { bullet, tabLst }: { bullet: boolean; tabLst: boolean },
): ExplicitParagraphProperties {
  const isWritten = (name: string) => attributeOf(properties, name) !== undefined;
  const isNumber = (name: string) => wholeAttribute(properties, name) !== undefined;
  const explicit: Record<keyof ExplicitParagraphProperties, boolean> = {
    align: isWritten('algn'),
    lnSpc: childOf(properties, 'a:lnSpc') !== undefined,
    spcBef: childOf(properties, 'a:spcBef') !== undefined,
    spcAft: childOf(properties, 'a:spcAft') !== undefined,
    bullet,
    marL: isNumber('marL'),
    marR: isNumber('marR'),
    indent: isNumber('indent'),
    defTabSz: isNumber('defTabSz'),
    tabLst,
    hangingPunct: isWritten('hangingPunct'),
    latinLnBrk: isWritten('latinLnBrk'),
    eaLnBrk: isWritten('eaLnBrk'),
  };
  return Object.fromEntries(Object.entries(explicit).filter(([, isSet]) => isSet));
}
