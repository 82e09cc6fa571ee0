import { mixColors, shadeColor } from '../../drawing/colorTransforms.ts';
import type { ChartModel, ChartSeries } from '../../model/chart.ts';
import { singleFillColor } from '../fillColors.ts';
import type { PathLook, TextLook } from './chartCanvas.ts';

const OFFICE_PALETTE = ['#4472C4', '#ED7D31', '#A5A5A5', '#FFC000', '#5B9BD5', '#70AD47'];
const DEFAULT_TEXT_PT = 10;

/** After the six accent colors, darker and then lighter variants follow. */
export function paletteColor({ themePalette = OFFICE_PALETTE }: ChartModel, index: number): string {
  const color = themePalette[index % 6] ?? '#4472C4';
  const round = Math.floor(index / 6) % 3;
  if (round === 0) return color;
  return round === 1 ? shadeColor(color, 0.6) : mixColors(color, 0.6, '#FFFFFF');
}

export function seriesColor(chart: ChartModel, series: ChartSeries): string {
  return series.color ?? paletteColor(chart, series.paletteIdx ?? chart.series.indexOf(series));
}

/** Returns null for a point without a fill. */
export function pointColor(series: ChartSeries, index: number, fallback: string): string | null {
  if (series.pointNoFill?.[index]) return null;
  return series.pointColors?.[index] ?? singleFillColor(series.pointFills?.[index]).color ?? fallback;
}

/** Without an index, returns the look of the whole series, for the legend. */
export function barLook(
  chart: ChartModel,
  series: ChartSeries,
  { index = -1, scale }: { index?: number; scale: number },
): PathLook {
  const fill = series.noFill ? null : pointColor(series, index, seriesColor(chart, series));
  const line = series.pointLines?.[index] ?? series.outline;
  return { ...(fill && { fill }), ...(line?.color && { stroke: line.color, width: (line.widthPt ?? 0.75) * scale }) };
}

/** `scale` is page pixels per point. */
export function chartText(
  chart: ChartModel,
  scale: number,
  own: Partial<Record<'sizePt', number>> & Omit<Partial<TextLook>, 'size'> = {},
): TextLook {
  return {
    size: (own.sizePt ?? chart.defaultTextPt ?? DEFAULT_TEXT_PT) * scale,
    color: own.color ?? chart.defaultTextColor ?? (chart.hasStylePart ? '#595959' : '#000000'),
    family: chart.fontFamily,
    bold: own.bold,
    italic: own.italic,
  };
}
