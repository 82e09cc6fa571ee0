/** Settings that only some kinds of charts have. */
import { childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { ChartModel } from '../model/chart.ts';
import type { Plot } from './series.ts';
import { isSet, settingOf, wholeSetting } from './settings.ts';

export function readKindSettings(main: Plot, plotArea: XmlElement, chart: XmlElement): Partial<ChartModel> {
  const settings = readers[main.kind](main.element, plotArea);
  const stock = childOf(plotArea, 'c:stockChart');
  return { ...settings, stock: stock && readStock(stock), ...readDepth(plotArea, chart) };
}

type SettingsReader = (plot: XmlElement, plotArea: XmlElement) => Partial<ChartModel>;

const readers: Readonly<Record<Plot['kind'], SettingsReader>> = {
  bar: (plot) => ({
    grouping: settingOf(plot, 'c:grouping'),
    barDir: settingOf(plot, 'c:barDir') === 'bar' ? 'bar' : 'col',
    gapWidthPct: wholeSetting(plot, 'c:gapWidth') ?? 150,
    overlapPct: childOf(plot, 'c:overlap') && (wholeSetting(plot, 'c:overlap') ?? 0),
  }),
  area: (plot) => ({ grouping: settingOf(plot, 'c:grouping') }),
  line: (plot) => ({ grouping: settingOf(plot, 'c:grouping') }),
  pie: (plot, plotArea) => ({
    holePct: childOf(plot, 'c:holeSize')
      ? (wholeSetting(plot, 'c:holeSize') ?? 0)
      : childOf(plotArea, 'c:doughnutChart')
        ? 50
        : 0,
    firstSliceAngDeg: wholeSetting(plot, 'c:firstSliceAng'),
    varyColors: /^(0|false)$/.test(settingOf(plot, 'c:varyColors') ?? '') ? false : undefined,
    ofPie: childOf(plotArea, 'c:ofPieChart') && {
      splitPos: positiveSetting(plot, 'c:splitPos') ?? 2,
      secondPieSize: positiveSetting(plot, 'c:secondPieSize') ?? 75,
      gapWidth: positiveSetting(plot, 'c:gapWidth') ?? 150,
    },
  }),
  scatter: (plot) => ({
    scatterStyle: settingOf(plot, 'c:scatterStyle'),
    bubbleScale: positiveSetting(plot, 'c:bubbleScale'),
    bubbleSizeIsWidth: settingOf(plot, 'c:sizeRepresents') === 'w' || undefined,
  }),
  radar(plot) {
    const style = settingOf(plot, 'c:radarStyle');
    return { radarStyle: style === 'filled' || style === 'marker' ? style : 'standard' };
  },
};

function positiveSetting(parent: XmlElement, name: string): number | undefined {
  const value = wholeSetting(parent, name) ?? 0;
  return value > 0 ? value : undefined;
}

function readStock(stock: XmlElement): ChartModel['stock'] {
  const bars = childOf(stock, 'c:upDownBars');
  const gapWidthPct = wholeSetting(bars, 'c:gapWidth') ?? -1;
  return {
    hiLowLines: childOf(stock, 'c:hiLowLines') !== undefined,
    upDownBars: bars !== undefined,
    gapWidthPct: gapWidthPct >= 0 ? gapWidthPct : undefined,
  };
}

function readDepth(plotArea: XmlElement, chart: XmlElement): Partial<ChartModel> {
  const bars = childOf(plotArea, 'c:bar3DChart');
  const areas = childOf(plotArea, 'c:area3DChart');
  const hasDepth = bars ?? areas ?? childOf(plotArea, 'c:line3DChart') ?? childOf(plotArea, 'c:pie3DChart');
  const view = childOf(chart, 'c:view3D');
  const depthOf = (plot: XmlElement) => ({
    rotX: wholeSetting(view, 'c:rotX') ?? 15,
    rotY: wholeSetting(view, 'c:rotY') ?? 20,
    gapDepthPct: wholeSetting(plot, 'c:gapDepth') ?? 150,
    serAxLabels: childrenOf(plotArea, 'c:serAx').some(
      (axis) => !isSet(axis, 'c:delete') && settingOf(axis, 'c:tickLblPos') !== 'none',
    ),
  });
  return {
    pseudo3D: hasDepth ? true : undefined,
    rotXDeg: wholeSetting(view, 'c:rotX'),
    bar3D: bars && {
      ...depthOf(bars),
      depthPct: wholeSetting(view, 'c:depthPercent') ?? 100,
      rAngAx: settingOf(view, 'c:rAngAx') !== '0',
    },
    area3D: areas && depthOf(areas),
  };
}
