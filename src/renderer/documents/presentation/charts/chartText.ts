import { attributeOf, childOf, childrenOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';

/** Returns undefined if there is no visible text. */
export function joinRichText(rich: XmlElement | undefined, separator = ''): string | undefined {
  const paragraphs = childrenOf(rich, 'a:p').map((paragraph) =>
    childrenOf(paragraph, 'a:r')
      .map((run) => textOf(childOf(run, 'a:t')))
      .join(''),
  );
  const text = paragraphs.join(separator);
  return text.trim() ? text : undefined;
}

/** Returns the default run properties of a `c:txPr` or `c:rich`. */
export function defaultRunProperties(text: XmlElement | undefined): XmlElement | undefined {
  return childOf(text, 'a:p', 'a:pPr', 'a:defRPr');
}

export function firstRunProperties(rich: XmlElement | undefined): XmlElement | undefined {
  return childOf(rich, 'a:p', 'a:r', 'a:rPr');
}

export function textSizePt(properties: XmlElement | undefined): number | undefined {
  const size = wholeAttribute(properties, 'sz') ?? 0;
  return size > 0 ? size / 100 : undefined;
}

export function letterSpacingPt(properties: XmlElement | undefined): number | undefined {
  const spacing = wholeAttribute(properties, 'spc');
  return spacing ? spacing / 100 : undefined;
}

export function textColor(properties: XmlElement | undefined, theme: PptxTheme | undefined): string | undefined {
  return readColor(childOf(properties, 'a:solidFill'), theme);
}

export function isBold(properties: XmlElement | undefined): true | undefined {
  return attributeOf(properties, 'b') === '1' || undefined;
}

export function isAllCaps(properties: XmlElement | undefined): true | undefined {
  return attributeOf(properties, 'cap') === 'all' || undefined;
}

/** Returns undefined for horizontal text and for angles beyond 90 degrees. */
export function textRotationDeg(text: XmlElement | undefined): number | undefined {
  const angle = wholeAttribute(childOf(text, 'a:bodyPr'), 'rot') ?? 0;
  return angle !== 0 && Math.abs(angle) <= 5_400_000 ? angle / 60_000 : undefined;
}

/** Some programs hide a text by setting this baseline instead of removing the text. */
export function isBlankedOut(properties: XmlElement | undefined): boolean {
  return attributeOf(properties, 'baseline') === '-2147483648';
}
