import { childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { ChartModel, ChartSeries } from '../model/chart.ts';
import type { ChartContext } from './chartContext.ts';
import { readSeriesLabels } from './dataLabels.ts';
import {
  readCachedNumbers,
  readCachedStrings,
  readCategoryDateSerials,
  readNumberFormat,
  readPointCache,
} from './pointCaches.ts';
import { readOutline, readPointStyles } from './seriesPoints.ts';
import { isSet, settingOf, wholeSetting } from './settings.ts';

export type SeriesKind = Exclude<ChartModel['kind'], 'funnel' | 'sunburst'>;

/** A chart can combine several plots, such as bars and a line. */
export interface Plot {
  element: XmlElement;
  kind: SeriesKind;
  isStock?: boolean;
  isSecondary?: boolean;
}

/** The series of one plot, for the order in the legend. */
export interface SeriesGroup {
  start: number;
  end: number;
  stacked: boolean;
  hbar: boolean;
}

export interface SeriesList {
  series: ChartSeries[];
  groups: SeriesGroup[];
  categories: string[];
  dateSerials?: number[];
  categoryGroups?: ChartModel['categoryGroups'];
}

/** The maximum in Excel. */
const MAX_SERIES = 255;

/** Skips series without values. The chart uses the categories of the first series that has some. */
export function readChartSeries(plots: readonly Plot[], context: ChartContext): SeriesList {
  const list: SeriesList = { series: [], groups: [], categories: [] };
  for (const plot of plots) {
    const start = list.series.length;
    for (const element of childrenOf(plot.element, 'c:ser')) {
      if (list.series.length >= MAX_SERIES) break;
      const values = readCachedNumbers(childOf(element, plot.kind === 'scatter' ? 'c:yVal' : 'c:val'), context.budget);
      if (values.length === 0) continue;
      list.series.push({
        ...readOneSeries(element, plot, values, context),
        plotKind: plots.length > 1 && isCombinable(plot.kind) ? plot.kind : undefined,
      });
      readCategories(childOf(element, 'c:cat'), list, context);
    }
    const grouping = settingOf(plot.element, 'c:grouping');
    list.groups.push({
      start,
      end: list.series.length,
      stacked: (plot.kind === 'bar' || plot.kind === 'area') && /^(s|percentS)tacked$/.test(grouping ?? ''),
      hbar: plot.kind === 'bar' && settingOf(plot.element, 'c:barDir') === 'bar',
    });
  }
  return list;
}

function isCombinable(kind: SeriesKind): kind is 'bar' | 'area' | 'line' {
  return kind === 'bar' || kind === 'area' || kind === 'line';
}

function readOneSeries(
  element: XmlElement,
  { element: plot, kind, isStock, isSecondary }: Plot,
  values: ChartSeries['values'],
  context: ChartContext,
): ChartSeries {
  const { budget, theme } = context;
  const spPr = childOf(element, 'c:spPr');
  const line = childOf(spPr, 'a:ln');
  const lineWidth = wholeAttribute(line, 'w') ?? 0;
  const dash = settingOf(line, 'a:prstDash');
  const explosion = wholeSetting(element, 'c:explosion') ?? 0;
  const numbers = (name: string) => {
    const found = kind === 'scatter' ? readCachedNumbers(childOf(element, name), budget) : [];
    return found.length > 0 ? found : undefined;
  };
  const bubbleSizes = numbers('c:bubbleSize');
  const isDrawnAsLine = kind === 'line' || kind === 'radar' || (kind === 'scatter' && !bubbleSizes);
  return {
    values,
    valFmt: readNumberFormat(childOf(element, kind === 'scatter' ? 'c:yVal' : 'c:val')),
    paletteIdx: wholeSetting(element, 'c:idx'),
    secondaryAxis: isSecondary || undefined,
    fromStock: isStock || undefined,
    noFill: (kind === 'bar' && childOf(spPr, 'a:noFill') !== undefined) || undefined,
    outline: kind === 'bar' ? readOutline(line, context) : undefined,
    xValues: numbers('c:xVal'),
    bubbleSizes,
    name: readCachedStrings(childOf(element, 'c:tx'), budget)[0],
    color: readSeriesColor(element, isDrawnAsLine, context),
    smooth: isSet(element, 'c:smooth') || undefined,
    pointLabels: readPointLabels(element, context),
    dash: dash === 'solid' ? undefined : dash,
    lineWidthPt: lineWidth > 0 ? lineWidth / 12_700 : undefined,
    lineHidden: (isDrawnAsLine && childOf(line, 'a:noFill') !== undefined) || undefined,
    ...readSeriesLabels(element, plot, theme),
    marker: readMarker(element, plot, kind, isStock),
    explosionPct: explosion > 0 ? explosion : undefined,
    ...readPointStyles(element, values.length, context),
  };
}

/** The color of a line series is that of its stroke, or of its markers if it has no stroke. */
function readSeriesColor(element: XmlElement, isLine: boolean, { theme, readFill }: ChartContext): string | undefined {
  const spPr = childOf(element, 'c:spPr');
  const stroke = readColor(childOf(spPr, 'a:ln', 'a:solidFill'), theme);
  const markers = readColor(childOf(element, 'c:marker', 'c:spPr', 'a:solidFill'), theme);
  if (isLine) return stroke ?? markers;
  const fill = readFill(spPr);
  if (fill?.type === 'solid') return fill.color;
  if (fill?.type === 'gradient') return fill.stops[Math.floor(fill.stops.length / 2)]?.color;
  return fill?.type === 'pattern' ? fill.fg : undefined;
}

function readMarker(
  element: XmlElement,
  plot: XmlElement,
  kind: SeriesKind,
  isStock: boolean | undefined,
): boolean | undefined {
  const symbol = settingOf(childOf(element, 'c:marker'), 'c:symbol');
  if (kind === 'scatter' || kind === 'radar') return symbol === undefined ? undefined : symbol !== 'none';
  if (kind !== 'line') return undefined;
  if (isStock || symbol !== undefined) return symbol !== 'none';
  return childOf(plot, 'c:marker') !== undefined && settingOf(plot, 'c:marker') !== '0';
}

/** Reads "value from cells" labels, which newer files use instead of values. */
function readPointLabels(element: XmlElement, { budget }: ChartContext): string[] | undefined {
  const extensions = (parent: XmlElement | undefined) => childrenOf(childOf(parent, 'c:extLst'), 'c:ext');
  const isShown = extensions(childOf(element, 'c:dLbls')).some((each) => isSet(each, 'c15:showDataLabelsRange'));
  if (!isShown) return undefined;
  const caches = extensions(element).flatMap(
    (each) => childOf(each, 'c15:datalabelsRange', 'c15:dlblRangeCache') ?? [],
  );
  const labels = caches[0] && readPointCache(caches[0], budget).map((text) => text ?? '');
  return labels?.some(Boolean) ? labels : undefined;
}

function readCategories(category: XmlElement | undefined, list: SeriesList, { budget, is1904 }: ChartContext): void {
  if (list.categories.length === 0) {
    list.categories = readCachedStrings(category, budget, { is1904 });
    list.dateSerials = readCategoryDateSerials(category, budget);
  }
  const outer = childrenOf(childOf(category, 'c:multiLvlStrRef', 'c:multiLvlStrCache'), 'c:lvl')[1];
  if (list.categoryGroups || !outer) return;
  const groups = childrenOf(outer, 'c:pt').map((point) => ({
    label: readCachedStrings(point, budget)[0] ?? '',
    start: wholeAttribute(point, 'idx') ?? 0,
  }));
  if (groups.length > 0) list.categoryGroups = groups.sort((a, b) => a.start - b.start);
}
