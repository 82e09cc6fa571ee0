import { attributeOf, childOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { colorElementXml, isPlainRgb } from '../drawing/colorXml.ts';
import { readGlow, readShadow } from '../drawing/effects.ts';
import { type DrawingContext, readFill } from '../drawing/fills.ts';
import { flagAttribute, percentAttribute, wholeAttribute } from '../drawing/numbers.ts';
import type { GradientFill } from '../model/appearance.ts';
import type { RunStyleSources, TextRun } from '../model/text.ts';
import { type HyperlinkRels, readHyperlink } from './hyperlinks.ts';
import type { LabeledProperty, PptxMergedLevel } from './inheritance.ts';
import { chooseFont } from './runFonts.ts';
import { normalizeRunText } from './scripts.ts';

export interface TextContext extends DrawingContext {
  hlinkRels?: HyperlinkRels;
}

/** 0.75 points. */
const DEFAULT_OUTLINE = 9525;

/** `base` is what every run of the paragraph inherits. */
export function readRun(run: XmlElement, context: TextContext, base?: PptxMergedLevel): TextRun {
  return readStyledText(normalizeRunText(textOf(childOf(run, 'a:t'))), childOf(run, 'a:rPr'), context, base);
}

/** Builds a run from its text, its own properties and the inherited ones. */
export function readStyledText(
  text: string,
  properties: XmlElement | undefined,
  context: TextContext,
  base?: PptxMergedLevel,
): TextRun {
  const link = readHyperlink(childOf(properties, 'a:hlinkClick'), context.hlinkRels);
  const gradient = readGradient(properties, context);
  const color = readRunColor(properties, { context, base, gradient, isLink: link.hyperlink !== undefined });
  const font = chooseFont(properties, { text, base, theme: context.theme });
  const fontSize = wholeAttribute(properties, 'sz');
  const bold = flagAttribute(properties, 'b');
  const italic = flagAttribute(properties, 'i');
  const ownCap = attributeOf(properties, 'cap');
  const cap = ownCap ?? base?.cap;
  const face = (name: string) => attributeOf(childOf(properties, name), 'typeface') || undefined;
  return {
    text,
    fontSize: fontSize === undefined ? base?.fontSize : fontSize / 100,
    fontSizeImplicit: fontSize === undefined || undefined,
    bold: bold ?? base?.bold ?? false,
    boldImplicit: bold === undefined || undefined,
    italic: italic ?? base?.italic ?? false,
    italicImplicit: italic === undefined || undefined,
    cap: cap === 'none' ? undefined : cap,
    capExplicit: ownCap,
    ...readUnderline(properties, link.hyperlink !== undefined),
    ...readStrike(properties),
    ...readDistances(properties),
    latinFont: face('a:latin'),
    eaFont: face('a:ea'),
    csFont: face('a:cs'),
    fontImplicit: (!face('a:latin') && !face('a:ea')) || undefined,
    fontFamily: font.fontFamily,
    latinFamily: font.latinFamily,
    fontScriptHint: font.fontScriptHint,
    ...color.fields,
    highlight: readColor(childOf(properties, 'a:highlight'), context.theme, context.phClr),
    outline: readOutline(properties, context),
    shadow: readShadow(properties, context) ?? base?.shadow,
    gradient: gradient && { stops: gradient.stops, angle: gradient.angle, scaled: gradient.scaled },
    glow: readGlow(properties, context),
    reflection: childOf(properties, 'a:effectLst', 'a:reflection') ? true : undefined,
    ...link,
    styleSrc: {
      fontSize: fontSize === undefined ? inheritedSource(base, 'fontSize') : 'run',
      bold: bold === undefined ? inheritedSource(base, 'bold') : 'run',
      italic: italic === undefined ? inheritedSource(base, 'italic') : 'run',
      color: color.source,
      fontFamily: font.source,
    },
  };
}

function inheritedSource(base: PptxMergedLevel | undefined, property: LabeledProperty): string {
  return base?.[property] === undefined ? 'default' : (base.src?.[property] ?? 'inherited');
}

function readGradient(properties: XmlElement | undefined, context: TextContext): GradientFill | undefined {
  const fill = childOf(properties, 'a:gradFill') && readFill(properties, context);
  return fill?.type === 'gradient' ? fill : undefined;
}

interface ColorSources {
  context: TextContext;
  base: PptxMergedLevel | undefined;
  gradient: GradientFill | undefined;
  isLink: boolean;
}

function readRunColor(
  properties: XmlElement | undefined,
  { context, base, gradient, isLink }: ColorSources,
): { fields: Partial<TextRun>; source: RunStyleSources['color'] } {
  const { theme, phClr } = context;
  const solid = childOf(properties, 'a:solidFill');
  const linkColor = isLink ? theme?.colors.get('hlink') : undefined;
  const middle = gradient?.stops[Math.floor(gradient.stops.length / 2)]?.color;
  const color = readColor(solid, theme, phClr) ?? middle ?? linkColor ?? base?.color;
  const source = solid || gradient ? 'run' : linkColor ? 'theme hlink' : inheritedSource(base, 'color');
  const isPlain = solid !== undefined && isPlainRgb(solid);
  const fields = {
    color,
    colorFollowsTheme: (color !== undefined && !isPlain) || undefined,
    colorNodeXml: isPlain ? undefined : colorElementXml(solid),
    colorInherited: (color !== undefined && !solid) || undefined,
  };
  return { fields, source };
}

function readUnderline(properties: XmlElement | undefined, isLink: boolean): Partial<TextRun> {
  const style = attributeOf(properties, 'u');
  if (style === 'none') return { underlineExplicitNone: true };
  if (style) return { underline: true, underlineStyle: style };
  return isLink ? { underline: true, underlineImplicit: true } : {};
}

function readStrike(properties: XmlElement | undefined): Partial<TextRun> {
  const style = attributeOf(properties, 'strike');
  if (style === 'noStrike') return { strikeExplicitNone: true };
  return style ? { strike: true, strikeStyle: style } : {};
}

function readDistances(properties: XmlElement | undefined): Partial<TextRun> {
  const spacing = wholeAttribute(properties, 'spc');
  const baseline = percentAttribute(properties, 'baseline');
  const hasKerning = attributeOf(properties, 'kern') !== undefined;
  return {
    letterSpacing: spacing === undefined ? undefined : spacing / 100,
    kern: hasKerning ? (wholeAttribute(properties, 'kern') ?? 0) / 100 : undefined,
    baseline,
  };
}

function readOutline(properties: XmlElement | undefined, { theme, phClr }: TextContext): TextRun['outline'] {
  const line = childOf(properties, 'a:ln');
  const color = readColor(childOf(line, 'a:solidFill'), theme, phClr);
  return color ? { color, widthEmu: wholeAttribute(line, 'w') ?? DEFAULT_OUTLINE } : undefined;
}
