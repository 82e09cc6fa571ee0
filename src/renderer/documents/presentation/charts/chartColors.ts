/** Reads the background of a chart, and applies the colors of its chart style. */
import { childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { mixColors, shadeColor } from '../drawing/colorTransforms.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { Fill } from '../model/appearance.ts';
import type { ChartBorder, ChartModel, ChartSeries } from '../model/chart.ts';
import { lineWidth } from './axes.ts';
import type { ChartContext } from './chartContext.ts';
import { defaultRunProperties, textColor, textSizePt } from './chartText.ts';
import { wholeSetting } from './settings.ts';

const DEFAULT_BORDER = 9525;
const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill'];
/** Brightness factors for the series, from dark to light. */
const SHADES = [0.77, 0.93, 1.44, 1.92];
/** The fraction of white for the factor 2. */
const LIGHTEST = 0.55;

export function readThemePalette(theme: PptxTheme | undefined): string[] | undefined {
  const accents = [1, 2, 3, 4, 5, 6].flatMap((number) => theme?.colors.get(`accent${number}`) ?? []);
  return accents.length === 6 ? accents : undefined;
}

/** Most chart styles use shades of one accent color. Changes the series in place. */
export function applyStyleColors(
  space: XmlElement,
  series: readonly ChartSeries[],
  palette: readonly string[] | undefined,
): void {
  const accent = palette?.[((styleNumber(space) - 1) % 8) - 2];
  if (!accent || series.some(({ color }) => color)) return;
  for (const [index, each] of series.entries()) {
    each.color = styleShade(accent, series.length === 1 ? 1 : shadeAt(index / (series.length - 1)));
  }
}

/** Newer files contain the chart style in a fallback. Returns 0 for a chart without a style. */
function styleNumber(space: XmlElement): number {
  const known = childOf(space, 'mc:AlternateContent', 'mc:Fallback');
  return wholeSetting(space, 'c:style') ?? wholeSetting(known, 'c:style') ?? 0;
}

function shadeAt(place: number): number {
  const index = Math.min(Math.floor(place * 3), 2);
  const from = SHADES[index] ?? 1;
  const to = SHADES[index + 1] ?? from;
  return from + (to - from) * (place * 3 - index);
}

/** Factors below 1 darken the color, above 1 they lighten it. */
function styleShade(color: string, factor: number): string {
  return factor <= 1 ? shadeColor(color, factor) : mixColors(color, 1 - (factor - 1) * LIGHTEST, '#FFFFFF');
}

export function readChartAreas(space: XmlElement, plotArea: XmlElement, context: ChartContext): Partial<ChartModel> {
  const spaceLook = childOf(space, 'c:spPr');
  const plotLook = childOf(plotArea, 'c:spPr');
  const text = defaultRunProperties(childOf(space, 'c:txPr'));
  const areas = {
    plotFill: shown(context.readFill(plotLook)),
    plotBorder: readBorder(plotLook, context.theme),
    bgFill: shown(context.readFill(spaceLook)),
    border: readBorder(spaceLook, context.theme),
    defaultTextPt: textSizePt(text),
    defaultTextColor: textColor(text, context.theme),
  };
  const style = styleNumber(space);
  if (style < 41 || style > 48 || FILLS.some((fill) => childOf(spaceLook, fill))) return areas;
  return { ...areas, ...darkAreas(areas, childOf(plotLook, 'a:noFill') !== undefined, context.theme) };
}

/** The last eight styles have light text on a dark background. */
function darkAreas(
  { plotFill, defaultTextColor }: Partial<ChartModel>,
  isPlotBare: boolean,
  theme: PptxTheme | undefined,
): Partial<ChartModel> {
  const dark = theme?.colors.get('dk1') ?? '#000000';
  const plotGround: Fill = { type: 'solid', color: mixColors(dark, 0.75, '#FFFFFF') };
  return {
    bgFill: { type: 'solid', color: dark },
    plotFill: plotFill ?? (isPlotBare ? undefined : plotGround),
    defaultTextColor: defaultTextColor ?? theme?.colors.get('lt1') ?? '#FFFFFF',
  };
}

function shown(fill: Fill | undefined): Fill | undefined {
  return fill?.type === 'none' ? undefined : fill;
}

function readBorder(spPr: XmlElement | undefined, theme: PptxTheme | undefined): ChartBorder | undefined {
  const line = childOf(spPr, 'a:ln');
  const color = childOf(line, 'a:noFill') ? undefined : readColor(childOf(line, 'a:solidFill'), theme);
  return color ? { color, widthEmu: lineWidth(line) ?? DEFAULT_BORDER } : undefined;
}
