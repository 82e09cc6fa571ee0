/** Draws a chart with the objects of a page, so that its texts and colors can be edited. */
import type { ChartModel, ChartUserLine } from '../../model/chart.ts';
import { type Area, type ChartObject, drawPath, polyline } from './chartCanvas.ts';
import { layoutChartFrame } from './chartLayout.ts';
import { drawAxesChart } from './drawPlots.ts';
import { drawFunnel, drawPie, drawRadar, drawSunburst } from './drawRounds.ts';
import { drawScatter } from './drawScatter.ts';

/** `scale` is page pixels per point. */
export function drawChart(chart: ChartModel, frame: Area, scale: number): ChartObject[] {
  const { objects, plot } = layoutChartFrame(chart, frame, scale);
  return [
    ...objects,
    ...drawPlot(chart, plot, frame, scale),
    ...(chart.userLines ?? []).flatMap((line) => drawUserLine(line, frame, scale)),
  ];
}

function drawPlot(chart: ChartModel, plot: Area, frame: Area, scale: number): ChartObject[] {
  switch (chart.kind) {
    case 'pie':
      return drawPie(chart, plot, scale);
    case 'radar':
      return drawRadar(chart, plot, scale);
    case 'funnel':
      return drawFunnel(chart, plot, scale);
    case 'sunburst':
      return drawSunburst(chart, plot, scale);
    case 'scatter':
      return drawScatter(chart, plot, frame, scale);
    default:
      return drawAxesChart(chart, plot, frame, scale);
  }
}

function drawUserLine(
  { x1, y1, x2, y2, color, widthEmu }: ChartUserLine,
  { x, y, w, h }: Area,
  scale: number,
): ChartObject[] {
  const points = [
    { x: x + x1 * w, y: y + y1 * h },
    { x: x + x2 * w, y: y + y2 * h },
  ];
  return drawPath(polyline(points), { stroke: color, width: (widthEmu / 12_700) * scale });
}
