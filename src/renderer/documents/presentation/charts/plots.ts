/** Finds the plots of a chart. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { Plot } from './series.ts';
import { isSet, settingOf } from './settings.ts';

/** Plots that can be combined. The 3D version is only used if there is no flat one. */
const COMBINABLE = [
  { names: ['c:barChart', 'c:bar3DChart'], kind: 'bar' },
  { names: ['c:areaChart', 'c:area3DChart'], kind: 'area' },
  { names: ['c:lineChart', 'c:line3DChart'], kind: 'line' },
  { names: ['c:stockChart'], kind: 'line', isStock: true },
] as const;

const SINGLE = [
  { names: ['c:pieChart', 'c:pie3DChart', 'c:doughnutChart', 'c:ofPieChart'], kind: 'pie' },
  { names: ['c:scatterChart', 'c:bubbleChart'], kind: 'scatter' },
  { names: ['c:radarChart'], kind: 'radar' },
] as const;

/** The first plot defines the kind of the chart. */
export function findPlots(plotArea: XmlElement): Plot[] {
  const combined = COMBINABLE.flatMap(({ names, ...plot }): Plot[] => {
    const name = names.find((each) => childOf(plotArea, each));
    return name ? childrenOf(plotArea, name).map((element) => ({ ...plot, element })) : [];
  });
  if (combined.length > 0) return markSecondary(combined, plotArea);
  for (const { names, kind } of SINGLE) {
    const element = names.map((name) => childOf(plotArea, name)).find(Boolean);
    if (element) return [{ kind, element }];
  }
  return [];
}

/** Returns the secondary value axis, on the right. */
export function secondaryAxis(plotArea: XmlElement): XmlElement | undefined {
  return childrenOf(plotArea, 'c:valAx').find((axis) => settingOf(axis, 'c:axPos') === 'r' && !isSet(axis, 'c:delete'));
}

function markSecondary(plots: Plot[], plotArea: XmlElement): Plot[] {
  const id = settingOf(secondaryAxis(plotArea), 'c:axId');
  if (plots.length < 2 || id === undefined) return plots;
  return plots.map((plot) => {
    const axes = childrenOf(plot.element, 'c:axId').map((axis) => attributeOf(axis, 'val'));
    return { ...plot, isSecondary: axes.includes(id) };
  });
}
