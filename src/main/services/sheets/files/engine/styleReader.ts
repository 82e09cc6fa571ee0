/** Reads the cell formats of a workbook, with the colors of its theme. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { EngineStyle } from '../engineProtocol.ts';

/** Formats that are stored as a number instead of a text. */
const BUILTIN_FORMATS: Readonly<Record<number, string>> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  14: 'yyyy-mm-dd',
  15: 'd-mmm-yy',
  16: 'd-mmm',
  17: 'mmm-yy',
  18: 'h:mm',
  19: 'h:mm:ss',
  20: 'h:mm',
  21: 'h:mm:ss',
  22: 'yyyy-mm-dd h:mm',
  37: '#,##0',
  38: '#,##0',
  39: '#,##0.00',
  40: '#,##0.00',
  41: '#,##0',
  42: '#,##0',
  43: '#,##0.00',
  44: '#,##0.00',
  45: 'mm:ss',
  46: '[h]:mm:ss',
  47: 'mm:ss',
};
/**
 * The theme attribute of a color is a position in this list, so the order matters: 0 gives lt1,
 * and 4 gives accent1.
 */
const THEME_COLORS = ['lt1', 'dk1', 'lt2', 'dk2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6'];
/**
 * Indexes 0 to 7 and 8 to 15 both lead to the first eight entries: 10 gives FF0000, as 2 does. An
 * index from 64 on is past the end and gives no color.
 */
const INDEXED_COLORS =
  '000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF 800000 008000 000080 808000 800080 008080 C0C0C0 808080 9999FF 993366 FFFFCC CCFFFF 660066 FF8080 0066CC CCCCFF 000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF 00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99 3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696 003366 339966 003300 333300 993300 993366 333399 333333'.split(
    ' ',
  );

export function readStyles(styles: XmlElement, theme: XmlElement): EngineStyle[] {
  const colors = themeColors(theme);
  const colorOf = (element: XmlElement | undefined): string | undefined => {
    // Of an rgb value with eight digits, the last six are used, so FF1F4E79 gives 1F4E79. It takes
    // precedence over a theme color, and that over an indexed one.
    const rgb = attributeOf(element, 'rgb');
    // A missing attribute becomes NaN, which finds nothing in a list, so the next source of the
    // color is tried.
    const indexed = Number(attributeOf(element, 'indexed') ?? Number.NaN);
    const themed = colors[Number(attributeOf(element, 'theme') ?? Number.NaN)];
    // The first eight colors occur twice in the list.
    const plain = rgb?.slice(-6) ?? themed ?? INDEXED_COLORS[indexed < 8 ? indexed : indexed - 8];
    // A value that is not six hexadecimal digits, such as the name of a system color, gives no
    // color at all.
    return plain && /^[0-9a-f]{6}$/i.test(plain) ? tinted(plain, Number(attributeOf(element, 'tint') ?? 0)) : undefined;
  };
  const formats = new Map(
    childrenOf(childOf(styles, 'numFmts'), 'numFmt').map((format) => [
      Number(attributeOf(format, 'numFmtId')),
      attributeOf(format, 'formatCode'),
    ]),
  );
  // Cell formats refer to fonts and fills by position, so both lists need an entry for each
  // element, even for one without usable content.
  const fonts = childrenOf(childOf(styles, 'fonts'), 'font').map((font) => ({
    bold: isSet(font, 'b'),
    italic: isSet(font, 'i'),
    underline: isSet(font, 'u'),
    strikethrough: isSet(font, 'strike'),
    fontColor: colorOf(childOf(font, 'color')),
    fontSize: Number(attributeOf(childOf(font, 'sz'), 'val') ?? 0) || undefined,
  }));
  const fills = childrenOf(childOf(styles, 'fills'), 'fill').map((fill) => {
    const pattern = childOf(fill, 'patternFill');
    // The color of a solid fill stands in fgColor. Other patterns leave the cell without a fill.
    return attributeOf(pattern, 'patternType') === 'solid' ? colorOf(childOf(pattern, 'fgColor')) : undefined;
  });
  // Cells refer to these formats by position as well, so the order of the file must be kept.
  return childrenOf(childOf(styles, 'cellXfs'), 'xf').map((format) => {
    // A code from the file wins over the built-in one with the same number. Number 0 is not in the
    // built-in table, so it usually leaves numberFormat undefined.
    const numberFormatId = Number(attributeOf(format, 'numFmtId') ?? 0);
    return {
      ...fonts[Number(attributeOf(format, 'fontId') ?? 0)],
      fillColor: fills[Number(attributeOf(format, 'fillId') ?? 0)],
      horizontalAlignment: attributeOf(childOf(format, 'alignment'), 'horizontal'),
      wrapsText: ['1', 'true'].includes(attributeOf(childOf(format, 'alignment'), 'wrapText') ?? ''),
      numberFormat: formats.get(numberFormatId) ?? BUILTIN_FORMATS[numberFormatId],
    };
  });
}

function isSet(font: XmlElement, name: string): boolean {
  const element = childOf(font, name);
  // The element alone, without a value, switches the property on. It takes an explicit 0, false or
  // none to switch it off.
  return element !== undefined && !['0', 'false', 'none'].includes(attributeOf(element, 'val') ?? '');
}

function themeColors(theme: XmlElement): (string | undefined)[] {
  const scheme = childOf(theme, 'a:themeElements', 'a:clrScheme');
  return THEME_COLORS.map((name) => {
    // The first child holds the color. A system color has its last known digits in lastClr and a
    // mere name in val, so lastClr is tried first.
    const [color] = childOf(scheme, `a:${name}`)?.children ?? [];
    return attributeOf(color, 'lastClr') ?? attributeOf(color, 'val');
  });
}

/** Positive values make the color lighter, negative ones darker. */
function tinted(color: string, tint: number): string {
  const channels = [0, 2, 4].map((at) => {
    const value = Number.parseInt(color.slice(at, at + 2), 16);
    // The channel 80, which is 128, becomes 96 or 60 with a tint of -0.25, and 191.5, rounded to
    // 192 or c0, with a tint of 0.5. A tint of 0 changes nothing.
    const changed = tint < 0 ? value * (1 + tint) : value + (255 - value) * tint;
    return Math.round(Math.min(255, Math.max(0, changed)))
      .toString(16)
      .padStart(2, '0');
  });
  return `#${channels.join('')}`;
}
