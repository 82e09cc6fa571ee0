/** Draws grid lines, axis labels and titles, and computes the remaining area for the plot. */
import type { ChartAxis, ChartModel } from '../../model/chart.ts';
import type { AxisPlaces } from './axisPlaces.ts';
import { type Area, type ChartObject, drawPath, drawText, polyline, rectangle, textWidth } from './chartCanvas.ts';
import { chartText } from './chartLooks.ts';
import { type AxisScale, formatChartNumber } from './chartNumbers.ts';

export interface PlotRoom {
  room: Area;
  frame: Area;
  scale: number;
  isHorizontal: boolean;
  values: AxisScale;
  labels: readonly string[];
}

/** Uses the plot's position in the file, or else the area that the labels leave free. */
export function plotArea(chart: ChartModel, { room, frame, scale, isHorizontal, values, labels }: PlotRoom): Area {
  const { plotLayout: layout, catAxis, valAxis } = chart;
  if (layout) {
    const { x, y, w, h } = layout;
    return { x: frame.x + x * frame.w, y: frame.y + y * frame.h, w: w * frame.w, h: h * frame.h };
  }
  const valueLook = chartText(chart, scale, { sizePt: valAxis?.labelSizePt });
  const categoryLook = chartText(chart, scale, { sizePt: catAxis?.labelSizePt });
  const valueTexts = values.ticks.map((tick) => formatChartNumber(tick, tickFormat(chart)));
  const widest = (texts: readonly string[], look: typeof valueLook) =>
    Math.max(0, ...texts.map((text) => textWidth(text, look)));
  const hidden = (axis: ChartAxis | undefined) => axis?.hidden || axis?.tickLblHidden;
  const [side, bottom] = isHorizontal
    ? [hidden(catAxis) ? 0 : widest(labels, categoryLook), hidden(valAxis) ? 0 : valueLook.size]
    : [hidden(valAxis) ? 0 : widest(valueTexts, valueLook), hidden(catAxis) ? 0 : categoryLook.size];
  const titles = {
    side: isHorizontal ? catAxis?.title : valAxis?.title,
    bottom: isHorizontal ? valAxis?.title : catAxis?.title,
  };
  const left = Math.min(room.w * 0.4, side + valueLook.size * 0.6 + (titles.side ? valueLook.size * 1.6 : 0));
  const below = Math.min(room.h * 0.4, bottom * 1.6 + (titles.bottom ? valueLook.size * 1.6 : 0));
  const above = valueLook.size * 0.5;
  return { x: room.x + left, y: room.y + above, w: room.w - left - valueLook.size, h: room.h - below - above };
}

function tickFormat({ grouping, valAxis, series }: ChartModel): string | undefined {
  return valAxis?.numFmt ?? (grouping === 'percentStacked' ? '0%' : series[0]?.valFmt);
}

export interface AxisDrawing {
  area: Area;
  at: AxisPlaces;
  values: AxisScale;
  isHorizontal: boolean;
  scale: number;
}

export function drawGrid(chart: ChartModel, { area, at, values, isHorizontal, scale }: AxisDrawing): ChartObject[] {
  const { valAxis, catAxis, plotFill, plotBorder } = chart;
  const ground = plotFill?.type === 'solid' ? plotFill.color : undefined;
  const width = ((valAxis?.gridWidthEmu ?? 9525) / 12_700) * scale;
  const grid = values.ticks.flatMap((tick) => {
    const { x, y } = at.point(0, tick, values);
    return polyline(
      isHorizontal
        ? [
            { x, y: area.y },
            { x, y: area.y + area.h },
          ]
        : [
            { x: area.x, y },
            { x: area.x + area.w, y },
          ],
    );
  });
  const zero = at.point(0, Math.min(values.max, Math.max(values.min, 0)), values);
  const base = isHorizontal
    ? [
        { x: zero.x, y: area.y },
        { x: zero.x, y: area.y + area.h },
      ]
    : [
        { x: area.x, y: zero.y },
        { x: area.x + area.w, y: zero.y },
      ];
  const hasBase = !catAxis?.hidden && !catAxis?.lineHidden;
  return [
    ...(ground || plotBorder ? drawPath(rectangle(area), { fill: ground, stroke: plotBorder?.color, width }) : []),
    ...(valAxis?.gridColor ? drawPath(grid, { stroke: gridColor(chart, valAxis), width }) : []),
    ...(hasBase ? drawPath(polyline(base), { stroke: catAxis?.lineColor ?? '#868686', width }) : []),
  ];
}

export function drawAxisLabels(
  chart: ChartModel,
  { area, at, values, labels, isHorizontal, scale }: AxisDrawing & { labels: readonly string[] },
): ChartObject[] {
  const { catAxis, valAxis } = chart;
  const look = (axis: ChartAxis | undefined) =>
    chartText(chart, scale, { sizePt: axis?.labelSizePt, color: axis?.labelColor, bold: axis?.labelBold });
  const gap = look(valAxis).size * 0.4;
  const edge = { side: area.x - gap, bottom: area.y + area.h + gap };
  const onSide = (text: string, y: number, axis: ChartAxis | undefined) =>
    drawText(text, { x: edge.side, y, originX: 'right' }, look(axis));
  const below = (text: string, x: number, axis: ChartAxis | undefined) =>
    drawText(text, { x, y: edge.bottom, originY: 'top' }, look(axis));
  const isShown = (axis: ChartAxis | undefined) => !axis?.hidden && !axis?.tickLblHidden;
  const skip = catAxis?.tickLblSkip ?? labelInterval(labels, at, look(catAxis));
  const categories = labels.flatMap((text, index) => {
    if (index % skip !== 0) return [];
    const { x, y } = at.point(index, 0, values);
    return isHorizontal ? onSide(text, y, catAxis) : below(text, x, catAxis);
  });
  const ticks = values.ticks.flatMap((tick) => {
    const { x, y } = at.point(0, tick, values);
    const text = formatChartNumber(tick, tickFormat(chart));
    return isHorizontal ? below(text, x, valAxis) : onSide(text, y, valAxis);
  });
  return [
    ...(isShown(catAxis) ? categories : []),
    ...(isShown(valAxis) ? ticks : []),
    ...drawAxisTitles(chart, area, isHorizontal, scale),
  ];
}

/** The default grid color is light gray in newer charts and dark in older ones. */
export function gridColor({ hasStylePart }: ChartModel, axis: ChartAxis | undefined): string | undefined {
  return axis?.gridColorAuto && !hasStylePart ? '#868686' : axis?.gridColor;
}

/** Skips labels that would overlap. */
function labelInterval(
  labels: readonly string[],
  { categorySize, isHorizontal }: AxisPlaces,
  look: { size: number },
): number {
  const needed = isHorizontal ? look.size : Math.max(0, ...labels.map((text) => textWidth(text, look)));
  return Math.max(1, Math.ceil((needed * 0.9) / Math.max(1, categorySize)));
}

export function drawAxisTitles(chart: ChartModel, area: Area, isHorizontal: boolean, scale: number): ChartObject[] {
  const [side, bottom] = isHorizontal ? [chart.catAxis, chart.valAxis] : [chart.valAxis, chart.catAxis];
  const look = (axis: ChartAxis | undefined) =>
    chartText(chart, scale, {
      sizePt: axis?.titleSizePt,
      color: axis?.titleColor,
      bold: axis?.titleBold,
      italic: axis?.titleItalic,
    });
  const sideLook = look(side);
  const labelRoom = chartText(chart, scale).size * 3;
  return [
    ...drawText(side?.title ?? '', { x: area.x - labelRoom, y: area.y + area.h / 2, angle: -90 }, sideLook),
    ...drawText(bottom?.title ?? '', { x: area.x + area.w / 2, y: area.y + area.h + labelRoom * 0.8 }, look(bottom)),
  ];
}
