/** Reads charts in the newer `chartex` format. Only funnel and sunburst charts are supported. */
import { attributeOf, childOf, childrenOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { decimalNumber, wholeAttribute } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { ChartModel } from '../model/chart.ts';
import { readThemePalette } from './chartColors.ts';

const MAX_POINTS = 100_000;

/** Takes the `cx:chartSpace`. */
export function readChartEx(space: XmlElement, theme: PptxTheme | undefined): ChartModel | undefined {
  const chart = childOf(space, 'cx:chart');
  const plotArea = childOf(chart, 'cx:plotArea');
  const series = childOf(plotArea, 'cx:plotAreaRegion', 'cx:series');
  const kind = attributeOf(series, 'layoutId');
  if (!series || (kind !== 'funnel' && kind !== 'sunburst')) return undefined;
  const all = childrenOf(childOf(space, 'cx:chartData'), 'cx:data');
  const id = attributeOf(childOf(series, 'cx:dataId'), 'val') ?? '0';
  const data = all.find((each) => attributeOf(each, 'id') === id) ?? all[0];
  const levels = childrenOf(childOf(data, 'cx:strDim'), 'cx:lvl').map(readChartExLevel);
  const numbers = childOf(data, 'cx:numDim', 'cx:lvl');
  const values = numbers ? readChartExLevel(numbers).map((text) => decimalNumber(text) ?? null) : [];
  if (values.every((value) => value === null)) return undefined;
  return {
    kind,
    categories: levels[0] ?? [],
    series: [{ values, dataLabels: childOf(series, 'cx:dataLabels') !== undefined }],
    title: readTitle(childOf(chart, 'cx:title')),
    themePalette: readThemePalette(theme),
    ...(kind === 'sunburst'
      ? { sunburst: { levels, sizes: values, pointColors: readPointColors(series, values.length, theme) } }
      : { gapWidthPct: readGapWidth(plotArea) }),
  };
}

function readChartExLevel(level: XmlElement): string[] {
  const length = Math.min(Math.max(0, wholeAttribute(level, 'ptCount') ?? 0), MAX_POINTS);
  const texts = new Array<string>(length).fill('');
  for (const point of childrenOf(level, 'cx:pt')) {
    const index = wholeAttribute(point, 'idx') ?? -1;
    if (index >= 0 && index < length) texts[index] = textOf(point);
  }
  return texts;
}

function readTitle(title: XmlElement | undefined): string | undefined {
  if (!title) return undefined;
  const rich = childOf(title, 'cx:tx', 'cx:rich') ?? childOf(title, 'cx:tx');
  const runs = childrenOf(rich, 'a:p').flatMap((paragraph) => childrenOf(paragraph, 'a:r'));
  const text = runs.map((run) => textOf(childOf(run, 'a:t'))).join('');
  return text || textOf(childOf(title, 'cx:tx', 'cx:txData', 'cx:v')) || 'Chart Title';
}

function readPointColors(
  series: XmlElement,
  pointCount: number,
  theme: PptxTheme | undefined,
): (string | undefined)[] | undefined {
  const colors = new Array<string | undefined>(pointCount).fill(undefined);
  for (const point of childrenOf(series, 'cx:dataPt')) {
    const index = wholeAttribute(point, 'idx') ?? -1;
    if (index >= 0 && index < pointCount) colors[index] = readColor(childOf(point, 'cx:spPr', 'a:solidFill'), theme);
  }
  return colors.some(Boolean) ? colors : undefined;
}

/** A fraction here, unlike in the older format. */
function readGapWidth(plotArea: XmlElement | undefined): number | undefined {
  const scalings = childrenOf(plotArea, 'cx:axis').flatMap((axis) => childOf(axis, 'cx:catScaling') ?? []);
  const width = decimalNumber(attributeOf(scalings[0], 'gapWidth')) ?? -1;
  return width >= 0 ? width * 100 : undefined;
}
