/** Reads list styles: text properties by outline level, set in layouts, masters and text boxes. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { readShadow } from '../drawing/effects.ts';
import { flagAttribute, isOn, percentAttribute, wholeAttribute } from '../drawing/numbers.ts';
import { type EaScript, languageScript, resolveThemeFont } from '../drawing/themeFonts.ts';
import type { ShadowEffect } from '../model/appearance.ts';
import type { Bullet, ParagraphSpacing, TextAlign } from '../model/text.ts';
import { type BulletContext, readBullet } from './bullets.ts';

export interface PptxRunStyle {
  fontSize?: number;
  bold?: boolean;
  italic?: boolean;
  cap?: string;
  color?: string;
  shadow?: ShadowEffect;
  eaScript?: EaScript;
  latinFont?: string;
  eaFont?: string;
  csFont?: string;
  /** The reference to the theme that the font came from, such as "+mn-ea". */
  latinFontRef?: string;
  eaFontRef?: string;
}

export interface PptxLevelStyle extends PptxRunStyle, ParagraphSpacing {
  align?: TextAlign;
  bullet?: Bullet;
  marL?: number;
  indent?: number;
  hangingPunct?: boolean;
  latinLnBrk?: boolean;
  eaLnBrk?: boolean;
}

export interface PptxTextStyle {
  /** By outline level from 0 to 8. */
  levels: (PptxLevelStyle | undefined)[];
  /** Describes where the style comes from. */
  src?: string;
}

const LEVEL_COUNT = 9;

/** Returns undefined if no level sets anything. */
export function readListStyle(style: XmlElement | undefined, context: BulletContext): PptxTextStyle | undefined {
  if (!style || style.children.length === 0) return undefined;
  const levels = Array.from({ length: LEVEL_COUNT }, (_, level) =>
    readParagraphLevel(childOf(style, `a:lvl${level + 1}pPr`), context),
  );
  return levels.some(Boolean) ? { levels } : undefined;
}

export function readParagraphLevel(
  properties: XmlElement | undefined,
  context: BulletContext,
): PptxLevelStyle | undefined {
  if (!properties) return undefined;
  return stated({
    align: readAlign(properties),
    ...readSpacing(properties),
    bullet: readBullet(properties, context),
    marL: wholeAttribute(properties, 'marL'),
    indent: wholeAttribute(properties, 'indent'),
    hangingPunct: strictFlag(properties, 'hangingPunct'),
    latinLnBrk: strictFlag(properties, 'latinLnBrk'),
    eaLnBrk: strictFlag(properties, 'eaLnBrk'),
    ...readRunStyle(childOf(properties, 'a:defRPr'), { ...context, phClr: undefined }),
  });
}

const ALIGNS: Readonly<Record<string, TextAlign>> = { l: 'left', ctr: 'center', r: 'right', just: 'justify' };

export function readAlign(properties: XmlElement | undefined): TextAlign | undefined {
  return ALIGNS[attributeOf(properties, 'algn') ?? ''];
}

/** "1" and "true", "0" and "false"; undefined for anything else. */
export function strictFlag(element: XmlElement | undefined, name: string): boolean | undefined {
  const text = attributeOf(element, name);
  if (isOn(text)) return true;
  return text === '0' || text === 'false' ? false : undefined;
}

export function readSpacing(properties: XmlElement | undefined): ParagraphSpacing {
  const [lineHeight, lineExact] = readDistance(childOf(properties, 'a:lnSpc'));
  const [spaceBeforePct, spaceBefore] = readDistance(childOf(properties, 'a:spcBef'));
  const [spaceAfterPct, spaceAfter] = readDistance(childOf(properties, 'a:spcAft'));
  return { lineHeight, lineExact, spaceBefore, spaceBeforePct, spaceAfter, spaceAfterPct };
}

function readDistance(element: XmlElement | undefined): [percent?: number, points?: number] {
  const percent = childOf(element, 'a:spcPct');
  const points = childOf(element, 'a:spcPts');
  return [percent && (percentAttribute(percent, 'val') ?? 0), points && (wholeAttribute(points, 'val') ?? 0) / 100];
}

/** Takes an `a:rPr`, `a:defRPr` or `a:endParaRPr`. Returns undefined if it sets nothing. */
export function readRunStyle(
  properties: XmlElement | undefined,
  context: Pick<BulletContext, 'theme' | 'phClr' | 'mediaRels'>,
): PptxRunStyle | undefined {
  if (!properties) return undefined;
  const { theme, phClr } = context;
  const size = wholeAttribute(properties, 'sz');
  const script = languageScript(attributeOf(properties, 'altLang')) ?? languageScript(attributeOf(properties, 'lang'));
  const face = (name: string) => attributeOf(childOf(properties, name), 'typeface');
  const latin = face('a:latin');
  const ea = face('a:ea');
  return stated({
    fontSize: size === undefined ? undefined : size / 100,
    bold: flagAttribute(properties, 'b'),
    italic: flagAttribute(properties, 'i'),
    cap: attributeOf(properties, 'cap'),
    color: readColor(childOf(properties, 'a:solidFill'), theme, phClr),
    shadow: childOf(properties, 'a:effectLst', 'a:outerShdw') && readShadow(properties, context),
    eaScript: script,
    latinFont: resolveThemeFont(latin, theme, script),
    eaFont: resolveThemeFont(ea, theme, script),
    csFont: resolveThemeFont(face('a:cs'), theme, script),
    latinFontRef: themeReference(latin),
    eaFontRef: themeReference(ea),
  });
}

function themeReference(face: string | undefined): string | undefined {
  return face?.startsWith('+') ? face : undefined;
}

/** Removes undefined fields. Returns undefined if no field is left. */
function stated<Style extends object>(style: Style): Style | undefined {
  for (const key of Object.keys(style) as (keyof Style)[]) if (style[key] === undefined) delete style[key];
  return Object.keys(style).length > 0 ? style : undefined;
}
