/** Draws grid lines, axis labels and titles, and computes the remaining area for the plot. */
import type { ChartAxis, ChartModel } from '../../model/chart.ts';
import { type AxisPlaces, type FarAxes, farAxes } from './axisPlaces.ts';
import { type Area, type ChartObject, drawPath, drawText, polyline, rectangle, textWidth } from './chartCanvas.ts';
import { chartText } from './chartLooks.ts';
import { type AxisScale, formatChartNumber } from './chartNumbers.ts';
import { fitLabels } from './fitLabels.ts';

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
  const side = isHorizontal
    ? (!hidden(catAxis) && widest(labels, categoryLook)) || 0
    : (!hidden(valAxis) && widest(valueTexts, valueLook)) || 0;
  const titles = {
    side: isHorizontal ? catAxis?.title : valAxis?.title,
    bottom: isHorizontal ? valAxis?.title : catAxis?.title,
  };
  const left = Math.min(room.w * 0.4, side + valueLook.size * 0.6 + (titles.side ? valueLook.size * 1.6 : 0));
  const category = (room.w - left - valueLook.size) / Math.max(1, labels.length);
  const bottom = isHorizontal
    ? (!hidden(valAxis) && valueLook.size) || 0
    : (!hidden(catAxis) && fitLabels(labels, category, categoryLook).height) || 0;
  const below = Math.min(
    room.h * 0.4,
    bottom + (bottom && valueLook.size * 0.6) + (titles.bottom ? valueLook.size * 1.6 : 0),
  );
  const above = valueLook.size * 0.5;
  const far = farSides(farAxes(chart), isHorizontal);
  return {
    x: room.x + (far.side ? valueLook.size : left),
    y: room.y + (far.bottom ? below : above),
    w: room.w - left - valueLook.size,
    h: room.h - below - above,
  };
}

const farSides = ({ category, value }: FarAxes, isHorizontal: boolean) =>
  isHorizontal ? { side: category, bottom: value } : { side: value, bottom: category };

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
  const crossing = catAxis?.crosses === 'max' ? values.max : 0;
  const zero = at.point(0, Math.min(values.max, Math.max(values.min, crossing)), values);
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
  const far = farSides(farAxes(chart), isHorizontal);
  const side = far.side
    ? { x: area.x + area.w + gap, originX: 'left' as const }
    : { x: area.x - gap, originX: 'right' as const };
  const bottom = far.bottom
    ? { y: area.y - gap, originY: 'bottom' as const }
    : { y: area.y + area.h + gap, originY: 'top' as const };
  const onSide = (text: string, y: number, axis: ChartAxis | undefined) => drawText(text, { ...side, y }, look(axis));
  const below = (text: string, x: number, axis: ChartAxis | undefined, angle = 0) =>
    drawText(text, { ...bottom, x, angle, ...(angle && { originX: far.bottom ? 'left' : 'right' }) }, look(axis));
  const isShown = (axis: ChartAxis | undefined) => !axis?.hidden && !axis?.tickLblHidden;
  const wanted = catAxis?.tickLblSkip ?? 1;
  const fitted = fitLabels(labels, at.categorySize * wanted, look(catAxis));
  const skip = isHorizontal
    ? Math.max(wanted, Math.ceil((look(catAxis).size * 0.9) / Math.max(1, at.categorySize)))
    : wanted * fitted.interval;
  const categories = labels.flatMap((text, index) => {
    if (index % skip !== 0) return [];
    const { x, y } = at.point(index, 0, values);
    return isHorizontal ? onSide(text, y, catAxis) : below(fitted.texts[index] ?? text, x, catAxis, fitted.angle);
  });
  const tickTexts = values.ticks.map((tick) => formatChartNumber(tick, tickFormat(chart)));
  const widest = Math.max(0, ...tickTexts.map((text) => textWidth(text, look(valAxis))));
  const tickRoom = area.w / Math.max(1, values.ticks.length - 1);
  const tickInterval = isHorizontal ? Math.max(1, Math.ceil((widest + gap) / Math.max(1, tickRoom))) : 1;
  const ticks = values.ticks.flatMap((tick, index) => {
    if (index % tickInterval !== 0) return [];
    const { x, y } = at.point(0, tick, values);
    const text = tickTexts[index] ?? '';
    return isHorizontal ? below(text, x, valAxis) : onSide(text, y, valAxis);
  });
  return [
    ...(isShown(catAxis) ? categories : []),
    ...(isShown(valAxis) ? ticks : []),
    ...drawAxisTitles(chart, area, { isHorizontal, scale, labelHeight: isHorizontal ? 0 : fitted.height, far }),
  ];
}

/** The labels of the value axis on the right. Without them, its lines would be read with the values on the left. */
export function secondAxisLabels(
  chart: ChartModel,
  values: AxisScale,
  scale: number,
): { width: number; draw: (area: Area, at: AxisPlaces) => ChartObject[] } | undefined {
  const axis = chart.valAxis2;
  if (!axis || axis.hidden || axis.tickLblHidden) return undefined;
  const look = chartText(chart, scale, { sizePt: axis.labelSizePt, color: axis.labelColor, bold: axis.labelBold });
  const texts = values.ticks.map((tick) => formatChartNumber(tick, axis.numFmt));
  const labelWidth = Math.max(0, ...texts.map((text) => textWidth(text, look))) + look.size * 0.6;
  const title = axis.title ?? '';
  const titleLook = chartText(chart, scale, { sizePt: axis.titleSizePt, color: axis.titleColor, bold: axis.titleBold });
  return {
    width: labelWidth + (title ? titleLook.size * 2 : 0),
    draw(area, at) {
      const right = area.x + area.w;
      const labels = values.ticks.flatMap((tick, index) => {
        const place = { x: right + look.size * 0.4, y: at.point(0, tick, values).y, originX: 'left' as const };
        return drawText(texts[index] ?? '', place, look);
      });
      const titlePlace = { x: right + labelWidth + titleLook.size, y: area.y + area.h / 2, angle: -90 };
      return [...labels, ...drawText(title, titlePlace, titleLook)];
    },
  };
}

/** The default grid color is light gray in newer charts and dark in older ones. */
export function gridColor({ hasStylePart }: ChartModel, axis: ChartAxis | undefined): string | undefined {
  return axis?.gridColorAuto && !hasStylePart ? '#868686' : axis?.gridColor;
}

export function drawAxisTitles(
  chart: ChartModel,
  area: Area,
  {
    isHorizontal,
    scale,
    labelHeight = 0,
    far,
  }: { isHorizontal: boolean; scale: number; labelHeight?: number; far?: { side: boolean; bottom: boolean } },
): ChartObject[] {
  const [side, bottom] = isHorizontal ? [chart.catAxis, chart.valAxis] : [chart.valAxis, chart.catAxis];
  const look = (axis: ChartAxis | undefined) =>
    chartText(chart, scale, {
      sizePt: axis?.titleSizePt,
      color: axis?.titleColor,
      bold: axis?.titleBold,
      italic: axis?.titleItalic,
    });
  const sideLook = look(side);
  const { size } = chartText(chart, scale);
  const labelRoom = size * 3;
  const below = Math.max(labelRoom * 0.8, labelHeight + size * 1.2);
  const x = far?.side ? area.x + area.w + labelRoom : area.x - labelRoom;
  const y = far?.bottom ? area.y - below : area.y + area.h + below;
  return [
    ...drawText(side?.title ?? '', { x, y: area.y + area.h / 2, angle: -90 }, sideLook),
    ...drawText(bottom?.title ?? '', { x: area.x + area.w / 2, y }, look(bottom)),
  ];
}
