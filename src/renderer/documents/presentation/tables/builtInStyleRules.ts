/** Builds the built-in table styles from the theme's colors, because files only contain their ids. */
import { resolveSchemeColor } from '../drawing/colors.ts';
import { mixColors, shadeColor, tintColor } from '../drawing/colorTransforms.ts';
import { DEFAULT_LINE_WIDTH } from '../drawing/lines.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { LineStyle, SolidFill } from '../model/appearance.ts';
import type { BuiltInTableStyle, TableAccent, TableStyleFamily } from './builtInStyles.ts';
import type { TableStyle, TableStylePart } from './tableStyle.ts';

interface StyleColors {
  light: string;
  dark: string;
  accent?: string;
  /** The accent, or the dark color in styles without one. */
  main: string;
  /** The second accent of styles that have two. */
  paired: string;
}

const PAIRS: Partial<Record<TableAccent, TableAccent>> = { accent1: 'accent2', accent3: 'accent4', accent5: 'accent6' };

export function buildBuiltInTableStyle(
  { family, accent }: BuiltInTableStyle,
  theme: PptxTheme | undefined,
): TableStyle {
  const light = resolveSchemeColor('lt1', theme) ?? '#FFFFFF';
  const dark = resolveSchemeColor('dk1', theme) ?? '#000000';
  const accentColor = accent && (resolveSchemeColor(accent, theme) ?? '#4472C4');
  const paired = accent && resolveSchemeColor(PAIRS[accent] ?? accent, theme);
  return RULES[family]({ light, dark, accent: accentColor, main: accentColor ?? dark, paired: paired ?? dark });
}

const RULES: Readonly<Record<TableStyleFamily, (colors: StyleColors) => TableStyle>> = {
  themed1({ light, dark, accent }) {
    if (!accent) return { wholeTbl: { textColor: dark } };
    return {
      wholeTbl: { textColor: dark },
      firstRow: { fill: solid(accent), textColor: light },
      ...bands(mixColors(accent, 0.4, light)),
      ...grid(accent),
      outer: around(accent),
      firstRowBottom: line(light),
    };
  },
  themed2({ light, dark, accent }) {
    if (!accent) return { wholeTbl: { textColor: dark }, ...grid(dark), outer: around(dark) };
    return {
      wholeTbl: { fill: solid(accent), textColor: light },
      ...bands(mixColors(light, 0.2, accent)),
      outer: around(tintColor(accent, 0.5)),
      ...edges(light),
    };
  },
  light1: ({ light, dark, main }) => ({
    wholeTbl: { textColor: dark },
    firstRow: { textColor: dark, bold: true },
    firstCol: { bold: true },
    lastCol: { textColor: dark, bold: true },
    ...bands(mixColors(main, 0.2, light)),
    outer: { t: line(main), b: line(main) },
    ...edges(main),
  }),
  light2: ({ light, dark, main }) => ({
    wholeTbl: { textColor: dark },
    firstRow: { fill: solid(main), textColor: light, bold: true },
    outer: around(main),
    lastRowTop: line(main),
  }),
  light3: ({ light, dark, main }) => ({
    wholeTbl: { textColor: dark },
    firstRow: { textColor: main, bold: true },
    ...bands(mixColors(main, 0.2, light)),
    ...grid(main),
    outer: around(main),
    ...edges(main),
  }),
  medium1: ({ light, dark, main }) => ({
    wholeTbl: { fill: solid(light), textColor: dark },
    firstRow: { fill: solid(main), textColor: light, bold: true },
    lastRow: { fill: solid(light), bold: true },
    ...bands(tintColor(main, 0.2)),
    insideH: line(main),
    outer: around(main),
    lastRowTop: line(main),
  }),
  medium2({ light, dark, main }) {
    const strong: TableStylePart = { fill: solid(main), textColor: light, bold: true };
    return {
      wholeTbl: { fill: solid(tintColor(main, 0.2)), textColor: dark },
      firstRow: strong,
      lastRow: strong,
      firstCol: strong,
      lastCol: strong,
      ...bands(tintColor(main, 0.4)),
      ...grid(light),
      outer: around(light),
      ...edges(light),
    };
  },
  medium3({ light, dark, main }) {
    const column: TableStylePart = { fill: solid(main), textColor: light };
    return {
      wholeTbl: { fill: solid(light), textColor: dark },
      firstRow: { ...column, bold: true },
      lastRow: { fill: solid(light), bold: true },
      firstCol: column,
      lastCol: column,
      ...bands(tintColor(dark, 0.2)),
      outer: { t: line(dark), b: line(dark) },
      ...edges(dark),
    };
  },
  medium4: ({ dark, main }) => ({
    wholeTbl: { fill: solid(tintColor(main, 0.2)), textColor: dark },
    firstRow: { fill: solid(tintColor(main, 0.2)), textColor: main, bold: true },
    lastRow: { fill: solid(tintColor(dark, 0.2)) },
    ...bands(tintColor(main, 0.4)),
    ...grid(main),
    outer: around(main),
    lastRowTop: line(dark),
  }),
  dark1({ light, dark, accent, main }) {
    const mix = accent ? shadeColor : tintColor;
    const textColor = accent ? light : dark;
    const column: TableStylePart = { fill: solid(mix(main, 0.6)) };
    return {
      wholeTbl: { fill: solid(mix(main, 0.2)), textColor },
      firstRow: { fill: solid(dark), textColor: light, bold: true },
      lastRow: { fill: solid(mix(main, 0.2)), textColor, bold: true },
      firstCol: column,
      lastCol: column,
      ...bands(mix(main, 0.4)),
      ...edges(light),
    };
  },
  dark2: ({ light, dark, main, paired }) => ({
    wholeTbl: { fill: solid(tintColor(main, 0.2)), textColor: dark },
    firstRow: { fill: solid(paired), textColor: light, bold: true },
    lastRow: { fill: solid(tintColor(main, 0.2)), bold: true },
    ...bands(tintColor(main, 0.4)),
    lastRowTop: line(dark),
  }),
};

function solid(color: string): SolidFill {
  return { type: 'solid', color };
}

function line(color: string): LineStyle {
  return { fill: solid(color), width: DEFAULT_LINE_WIDTH };
}

/** Only odd bands are colored. Even bands look like the whole table. */
function bands(color: string): Pick<TableStyle, 'band1H' | 'band1V'> {
  return { band1H: { fill: solid(color) }, band1V: { fill: solid(color) } };
}

function grid(color: string): Pick<TableStyle, 'insideH' | 'insideV'> {
  return { insideH: line(color), insideV: line(color) };
}

function around(color: string): TableStyle['outer'] {
  return { l: line(color), r: line(color), t: line(color), b: line(color) };
}

/** The borders below the header row and above the total row. */
function edges(color: string): Pick<TableStyle, 'firstRowBottom' | 'lastRowTop'> {
  return { firstRowBottom: line(color), lastRowTop: line(color) };
}
