/** Resolves references to theme styles, which consist of an index and a color. */
import { childOf, wrapInParent, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { readGlow, readShadow } from '../drawing/effects.ts';
import { readFill } from '../drawing/fills.ts';
import { DEFAULT_LINE_WIDTH, readLineElement } from '../drawing/lines.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { Fill, GlowEffect, LineStyle, ShadowEffect } from '../model/appearance.ts';
import type { SlideReadContext } from './readContext.ts';

/** Higher indexes refer to background styles. */
const BACKGROUNDS = 1000;

export function referenceColor(reference: XmlElement | undefined, context: SlideReadContext): string | undefined {
  return readColor(reference, context.theme, context.phClr);
}

export function readStyleFill(reference: XmlElement | undefined, context: SlideReadContext): Fill | undefined {
  const index = wholeAttribute(reference, 'idx') ?? 0;
  return index > 0 ? readThemeFill(index, { ...context, phClr: referenceColor(reference, context) }) : undefined;
}

/** Uses the color `phClr` of the context. Without such a style, the fill is that color. */
export function readThemeFill(index: number, context: SlideReadContext): Fill | undefined {
  const { theme, themeMediaRels, mediaRels, phClr } = context;
  const isBackground = index > BACKGROUNDS;
  const style = isBackground ? theme?.bgFillStyles?.[index - BACKGROUNDS - 1] : theme?.fillStyles?.[index - 1];
  const fill = style && readFill(wrapInParent(style), { ...context, mediaRels: themeMediaRels ?? mediaRels });
  return fill ?? (phClr ? { type: 'solid', color: phClr } : undefined);
}

export function readStyleLine(reference: XmlElement | undefined, context: SlideReadContext): LineStyle | undefined {
  const index = wholeAttribute(reference, 'idx') ?? 0;
  if (index < 1) return undefined;
  const phClr = referenceColor(reference, context);
  const style = context.theme?.lnStyles?.[index - 1];
  const line = style && readLineElement(style, { ...context, phClr });
  return line ?? (phClr ? { fill: { type: 'solid', color: phClr }, width: DEFAULT_LINE_WIDTH } : undefined);
}

export function readStyleEffects(
  reference: XmlElement | undefined,
  context: SlideReadContext,
): { shadow?: ShadowEffect; glow?: GlowEffect } {
  const style = context.theme?.effectStyles?.[(wholeAttribute(reference, 'idx') ?? 0) - 1];
  const styled = { ...context, phClr: referenceColor(reference, context) };
  return { shadow: readShadow(style, styled), glow: readGlow(style, styled) };
}

/** Returns the text color of a shape's style. */
export function readStyleFontColor(style: XmlElement | undefined, context: SlideReadContext): string | undefined {
  return referenceColor(childOf(style, 'a:fontRef'), context);
}
