/** Converts a chart part to a `ChartModel`. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { decimalNumber, isOn } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import { resolveThemeFont } from '../drawing/themeFonts.ts';
import type { Fill } from '../model/appearance.ts';
import type { ChartDataTable, ChartModel } from '../model/chart.ts';
import { readAxis } from './axes.ts';
import { sortCategoriesByDate } from './categoryOrder.ts';
import { applyStyleColors, readChartAreas, readThemePalette } from './chartColors.ts';
import type { ChartContext } from './chartContext.ts';
import { defaultRunProperties, firstRunProperties, textColor, textSizePt } from './chartText.ts';
import { readDataLabelSettings } from './dataLabels.ts';
import { readKindSettings } from './kindSettings.ts';
import { readLegend } from './legend.ts';
import { findPlots, secondaryAxis } from './plots.ts';
import { createPointBudget } from './pointCaches.ts';
import { type Plot, readChartSeries } from './series.ts';
import { isSet, settingOf } from './settings.ts';
import { readChartTitle } from './titles.ts';

/** Takes the `c:chartSpace`. Returns undefined for unsupported chart types. */
export function readChart(
  space: XmlElement,
  theme: PptxTheme | undefined,
  readFill: (spPr: XmlElement | undefined) => Fill | undefined,
): ChartModel | undefined {
  const chart = childOf(space, 'c:chart');
  const plotArea = childOf(chart, 'c:plotArea');
  if (!chart || !plotArea) return undefined;
  const plots = findPlots(plotArea);
  const main = plots[0];
  if (!main) return undefined;
  const context: ChartContext = { theme, readFill, budget: createPointBudget(), is1904: countsFrom1904(space) };
  const { series, groups, categories, dateSerials, categoryGroups } = readChartSeries(plots, context);
  if (series.length === 0) return undefined;

  const themePalette = readThemePalette(theme);
  applyStyleColors(space, series, themePalette);
  const longest = series.reduce((most, { values }) => Math.max(most, values.length), 0);
  const labelNodes = plots.flatMap(({ element }) => [...childrenOf(element, 'c:ser'), element]);
  const axes = readAxes(plotArea, plots, context);
  const labels = readDataLabelSettings(labelNodes);
  const model: ChartModel = {
    kind: main.kind,
    categories: categories.length > 0 ? categories : new Array<string>(longest).fill(''),
    series,
    categoryGroups,
    ...readKindSettings(main, plotArea, chart),
    ...readLegend(childOf(chart, 'c:legend'), { theme, groups, isReversed: isReversed(plotArea) }),
    plotLayout: readPlotLayout(childOf(plotArea, 'c:layout', 'c:manualLayout')),
    ...readChartAreas(space, plotArea, context),
    themePalette,
    ...readChartTitle(chart, series, context),
    ...labels,
    dataLabelFmt: labels.dataLabels ? (labels.dataLabelFmt ?? axes.valAxis?.numFmt) : undefined,
    fontFamily: chartFontFamily({ space, chart, plotArea }, labelNodes, theme),
    ...axes,
    dataTable: main.kind === 'pie' ? undefined : readChartDataTable(childOf(plotArea, 'c:dTable'), theme),
  };
  if (model.catAxis?.isDate && dateSerials && !categoryGroups) sortCategoriesByDate(model, dateSerials);
  return model;
}

/** The element without a value means true. */
function countsFrom1904(space: XmlElement): boolean {
  const element = childOf(space, 'c:date1904');
  const value = attributeOf(element, 'val')?.trim().toLowerCase();
  return element !== undefined && (!value || value === 'on' || isOn(value));
}

function categoryAxes(plotArea: XmlElement): XmlElement[] {
  return [...childrenOf(plotArea, 'c:catAx'), ...childrenOf(plotArea, 'c:dateAx')];
}

function isReversed(plotArea: XmlElement): boolean {
  return categoryAxes(plotArea).some(
    (axis) => !isSet(axis, 'c:delete') && settingOf(childOf(axis, 'c:scaling'), 'c:orientation') === 'maxMin',
  );
}

function readAxes(
  plotArea: XmlElement,
  plots: readonly Plot[],
  { theme, budget }: ChartContext,
): Pick<ChartModel, 'catAxis' | 'valAxis' | 'valAxis2'> {
  const values = childrenOf(plotArea, 'c:valAx');
  const read = (axis: XmlElement | undefined) => readAxis(axis, theme, budget);
  const at = (position: string) => values.find((axis) => settingOf(axis, 'c:axPos') === position);
  if (plots[0]?.kind === 'scatter' && values.length > 1) {
    const across = at('b') ?? values[0];
    return { catAxis: read(across), valAxis: read(values.find((axis) => axis !== across)) };
  }
  const categories = categoryAxes(plotArea);
  const category = categories.find((axis) => !isSet(axis, 'c:delete')) ?? categories[0];
  const catAxis = read(category);
  return {
    catAxis: category?.name === 'c:dateAx' ? { ...catAxis, isDate: true } : catAxis,
    valAxis: read(at('l') ?? values[0]),
    valAxis2: plots.length > 1 ? read(secondaryAxis(plotArea)) : undefined,
  };
}

function readPlotLayout(layout: XmlElement | undefined): ChartModel['plotLayout'] {
  const isEdge = ['c:xMode', 'c:yMode'].every((mode) => (settingOf(layout, mode) ?? 'edge') === 'edge');
  if (settingOf(layout, 'c:layoutTarget') !== 'inner' || !isEdge) return undefined;
  const [x, y, w, h] = ['c:x', 'c:y', 'c:w', 'c:h'].map((name) => decimalNumber(settingOf(layout, name)));
  return x !== undefined && y !== undefined && w && h && w > 0 && h > 0 ? { x, y, w, h } : undefined;
}

/** Returns the first font set anywhere in the chart, or the theme's font. */
function chartFontFamily(
  { space, chart, plotArea }: Record<'space' | 'chart' | 'plotArea', XmlElement>,
  labelNodes: readonly XmlElement[],
  theme: PptxTheme | undefined,
): string | undefined {
  const axes = ['c:catAx', 'c:valAx', 'c:dateAx', 'c:serAx'].flatMap((name) => childrenOf(plotArea, name));
  const texts = [
    childOf(space, 'c:txPr'),
    ...axes.map((axis) => childOf(axis, 'c:txPr')),
    childOf(chart, 'c:legend', 'c:txPr'),
    ...labelNodes.map((node) => childOf(node, 'c:dLbls', 'c:txPr')),
    childOf(chart, 'c:title', 'c:tx', 'c:rich'),
    childOf(chart, 'c:title', 'c:txPr'),
  ];
  for (const text of texts) {
    const font = childOf(firstRunProperties(text), 'a:latin') ?? childOf(defaultRunProperties(text), 'a:latin');
    const family = resolveThemeFont(attributeOf(font, 'typeface'), theme);
    if (family) return family;
  }
  return theme?.minorFont;
}

function readChartDataTable(table: XmlElement | undefined, theme: PptxTheme | undefined): ChartDataTable | undefined {
  if (!table) return undefined;
  const isShown = (name: string) => settingOf(table, name) !== '0';
  const properties = defaultRunProperties(childOf(table, 'c:txPr'));
  return {
    showKeys: isShown('c:showKeys'),
    horzBorder: isShown('c:showHorzBorder'),
    vertBorder: isShown('c:showVertBorder'),
    outline: isShown('c:showOutline'),
    sizePt: textSizePt(properties),
    textColor: textColor(properties, theme),
    lineColor: readColor(childOf(table, 'c:spPr', 'a:ln', 'a:solidFill'), theme),
  };
}
