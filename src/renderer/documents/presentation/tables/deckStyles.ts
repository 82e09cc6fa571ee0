/** Table styles defined in the presentation. They take precedence over the built-in ones. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { DEFAULT_LINE_WIDTH } from '../drawing/lines.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { LineStyle } from '../model/appearance.ts';
import { buildBuiltInTableStyle } from './builtInStyleRules.ts';
import { builtInTableStyles } from './builtInStyles.ts';
import { STYLE_PARTS, type TableStyle, type TableStylePart } from './tableStyle.ts';

/** A style id to its definition. */
export type DeckTableStyles = ReadonlyMap<string, XmlElement>;

/** A style without any properties. Its id differs from "No Style, No Grid" only in the last letter. */
const EMPTY_STYLE = '{2D5ABB26-0587-4C30-8999-92F81FD0307D}';

/** Takes the root element of the presentation's table styles. */
export function listDeckTableStyles(root: XmlElement | null): DeckTableStyles {
  const styles = root ? childrenOf(root, 'a:tblStyle') : [];
  // If an id is defined twice, the first definition wins.
  return new Map(styles.toReversed().map((style) => [attributeOf(style, 'styleId') ?? '', style]));
}

export function resolveTableStyle(
  id: string | undefined,
  deckStyles: DeckTableStyles | undefined,
  theme: PptxTheme | undefined,
): TableStyle | undefined {
  if (!id) return undefined;
  const own = deckStyles?.get(id);
  const deckStyle = own && readDeckTableStyle(own, theme);
  if (deckStyle) return deckStyle;
  const builtIn = builtInTableStyles.get(id);
  if (!builtIn) return id === EMPTY_STYLE ? {} : undefined;
  const style = buildBuiltInTableStyle(builtIn, theme);
  return { ...style, wholeTbl: { fontRef: 'minor', ...style.wholeTbl } };
}

/** Returns undefined if the definition sets nothing. */
export function readDeckTableStyle(definition: XmlElement, theme: PptxTheme | undefined): TableStyle | undefined {
  const style: TableStyle = { ...readBackground(definition, theme), ...readBorders(definition, theme) };
  for (const name of STYLE_PARTS) {
    const part = readPart(childOf(definition, `a:${name}`), theme);
    if (part) style[name] = part;
  }
  return Object.values(style).some((value) => value !== undefined) ? style : undefined;
}

function readBackground(definition: XmlElement, theme: PptxTheme | undefined): TableStyle {
  const background = childOf(definition, 'a:tblBg');
  const color = readColor(childOf(background, 'a:fill', 'a:solidFill'), theme);
  const reference = childOf(background, 'a:fillRef');
  const idx = wholeAttribute(reference, 'idx') ?? 0;
  return {
    tblBg: color ? { type: 'solid', color } : undefined,
    tblBgRef: idx > 0 ? { idx, phClr: readColor(reference, theme) } : undefined,
  };
}

function readPart(part: XmlElement | undefined, theme: PptxTheme | undefined): TableStylePart | undefined {
  const text = childOf(part, 'a:tcTxStyle');
  const look = childOf(part, 'a:tcStyle');
  // Theme fills are reduced to their color. Ignoring them would leave white text on a white background.
  const color = readColor(childOf(look, 'a:fill', 'a:solidFill') ?? childOf(look, 'a:fillRef'), theme);
  const reference = attributeOf(childOf(text, 'a:fontRef'), 'idx');
  const font = childOf(text, 'a:font');
  const face = (name: string) => attributeOf(childOf(font, name), 'typeface');
  const read: TableStylePart = {
    fill: color ? { type: 'solid', color } : undefined,
    bold: attributeOf(text, 'b') === 'on' ? true : undefined,
    fontRef: reference === 'minor' || reference === 'major' ? reference : undefined,
    font: font && { latin: face('a:latin'), ea: face('a:ea'), cs: face('a:cs') },
    textColor: readColor(text, theme),
  };
  return Object.values(read).some((value) => value !== undefined) ? read : undefined;
}

function readBorders(definition: XmlElement, theme: PptxTheme | undefined): TableStyle {
  const borders = childOf(definition, 'a:wholeTbl', 'a:tcStyle', 'a:tcBdr');
  const side = (name: string) => readStyleBorder(childOf(borders, `a:${name}`), theme);
  const outer = { l: side('left'), r: side('right'), t: side('top'), b: side('bottom') };
  return {
    insideH: side('insideH'),
    insideV: side('insideV'),
    outer: Object.values(outer).some(Boolean) ? outer : undefined,
  };
}

function readStyleBorder(side: XmlElement | undefined, theme: PptxTheme | undefined): LineStyle | undefined {
  const line = childOf(side, 'a:ln');
  const reference = childOf(side, 'a:lnRef');
  if (childOf(line, 'a:noFill')) return undefined;
  const color = readColor(line ? childOf(line, 'a:solidFill') : reference, theme);
  if (!color) return undefined;
  const drawn = line ?? theme?.lnStyles?.[(wholeAttribute(reference, 'idx') ?? 0) - 1];
  return { fill: { type: 'solid', color }, width: wholeAttribute(drawn, 'w') || DEFAULT_LINE_WIDTH };
}
