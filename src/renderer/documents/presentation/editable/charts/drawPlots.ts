/** Bars, lines and areas on a pair of axes. */
import type { PathCommand, Point } from '../../geometry/pathCommands.ts';
import type { ChartModel } from '../../model/chart.ts';
import { drawAxisLabels, drawGrid, plotArea, secondAxisLabels } from './axisDrawing.ts';
import { type AxisPlaces, axisPlaces, type PlacedValue, type PlottedSeries, plotSeries } from './axisPlaces.ts';
import {
  type Area,
  type ChartObject,
  circle,
  drawPath,
  drawText,
  type PathLook,
  polyline,
  rectangle,
} from './chartCanvas.ts';
import { barLook, chartText, seriesColor } from './chartLooks.ts';
import { valueLabel } from './valueLabels.ts';

export function drawAxesChart(chart: ChartModel, room: Area, frame: Area, scale: number): ChartObject[] {
  const isHorizontal = chart.kind === 'bar' && chart.barDir === 'bar';
  const plotted = plotSeries(chart);
  const main = plotted.find(({ series }) => !series.secondaryAxis) ?? plotted[0];
  if (!main) return [];
  const labels = categoryLabels(chart, plotted);
  const second = isHorizontal ? undefined : plotted.find(({ series }) => series.secondaryAxis)?.scale;
  const secondAxis = second && secondAxisLabels(chart, second, scale);
  const plotRoom = { ...room, w: room.w - Math.min(room.w * 0.3, secondAxis?.width ?? 0) };
  const area = plotArea(chart, { room: plotRoom, frame, scale, isHorizontal, values: main.scale, labels });
  const at = axisPlaces(chart, area, { isHorizontal, count: labels.length });
  const bars = plotted.filter(({ kind }) => kind === 'bar');
  return [
    ...drawGrid(chart, { area, at, values: main.scale, isHorizontal, scale }),
    ...plotted.filter(({ kind }) => kind === 'area').flatMap((each) => drawArea(chart, each, at)),
    ...drawBars(chart, bars, at, scale),
    ...plotted.filter(({ kind }) => kind === 'line').flatMap((each) => drawLine(chart, each, at, scale)),
    ...drawStock(chart, plotted, at, scale),
    ...drawAxisLabels(chart, { area, at, values: main.scale, labels, isHorizontal, scale }),
    ...(secondAxis?.draw(area, at) ?? []),
    ...plotted.flatMap((each) => drawValueLabels(chart, each, bars, at, scale)),
  ];
}

function categoryLabels(chart: ChartModel, plotted: readonly PlottedSeries[]): string[] {
  const count = Math.max(chart.categories.length, ...plotted.map(({ values }) => values.length));
  return Array.from({ length: count }, (_, index) => chart.categories[index] ?? '');
}

/** Draws all bars with the same look as a single object, so that large charts don't create thousands of objects. */
function drawBars(chart: ChartModel, bars: readonly PlottedSeries[], at: AxisPlaces, scale: number): ChartObject[] {
  return bars.flatMap((plotted) => {
    const { series, values } = plotted;
    const shown = values.flatMap((value, index) => (value ? [{ value, index }] : []));
    const byLook = Map.groupBy(shown, ({ index }) => JSON.stringify(barLook(chart, series, { index, scale })));
    return [...byLook].flatMap(([look, group]) => {
      const { fill, stroke, width }: PathLook = JSON.parse(look);
      if (!fill && !stroke) return [];
      const boxes = group.flatMap(({ index, value }) => rectangle(barBox(chart, bars, plotted, { index, value, at })));
      return drawPath(boxes, { fill, stroke, width });
    });
  });
}

function barBox(
  { gapWidthPct = 150, overlapPct = 0, grouping }: ChartModel,
  bars: readonly PlottedSeries[],
  plotted: PlottedSeries,
  { index, value, at }: { index: number; value: PlacedValue; at: AxisPlaces },
): Area {
  const isStacked = grouping === 'stacked' || grouping === 'percentStacked';
  const count = isStacked ? 1 : bars.length;
  const step = 1 - overlapPct / 100;
  const width = 1 / (1 + (count - 1) * step + gapWidthPct / 100);
  const start = (width * gapWidthPct) / 200 + (isStacked ? 0 : bars.indexOf(plotted)) * width * step;
  const a = at.point(index, value.from, plotted.scale, start);
  const b = at.point(index, value.to, plotted.scale, start + width);
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), w: Math.abs(a.x - b.x), h: Math.abs(a.y - b.y) };
}

function drawArea(chart: ChartModel, { series, values, scale }: PlottedSeries, at: AxisPlaces): ChartObject[] {
  const points = values.flatMap((value, index) => (value ? [{ value, index }] : []));
  const upper = points.map(({ value, index }) => at.point(index, value.to, scale));
  const lower = points.map(({ value, index }) => at.point(index, value.from, scale)).reverse();
  return drawPath(polyline([...upper, ...lower], true), { fill: seriesColor(chart, series) });
}

function drawLine(
  chart: ChartModel,
  { series, values, scale: axis }: PlottedSeries,
  at: AxisPlaces,
  scale: number,
): ChartObject[] {
  const color = seriesColor(chart, series);
  const width = (series.lineWidthPt ?? 2.25) * scale;
  const points = values.map((value, index) => value && at.point(index, value.to, axis));
  return drawPointLine(points, {
    color,
    width,
    hasLine: !series.lineHidden && !series.fromStock,
    hasMarkers: series.marker,
    isSmooth: series.smooth,
  });
}

/** A missing point interrupts the line. */
export function drawPointLine(
  points: readonly (Point | undefined)[],
  look: {
    color: string;
    width: number;
    hasLine: boolean;
    hasMarkers?: boolean;
    isClosed?: boolean;
    isSmooth?: boolean;
  },
): ChartObject[] {
  const stretches: Point[][] = [[]];
  for (const point of points) {
    if (point) stretches.at(-1)?.push(point);
    else stretches.push([]);
  }
  const line = stretches
    .filter(({ length }) => length > 1)
    .flatMap((stretch) => (look.isSmooth ? curve(stretch) : polyline(stretch, look.isClosed)));
  const markers = points.flatMap((point) => (point ? circle(point, look.width * 1.6) : []));
  return [
    ...(look.hasLine ? drawPath(line, { stroke: look.color, width: look.width }) : []),
    ...(look.hasMarkers ? drawPath(markers, { fill: look.color }) : []),
  ];
}

/** A smooth curve through all points. */
function curve(points: readonly Point[]): PathCommand[] {
  const handle = (point: Point, before: Point, after: Point, side: number) => ({
    x: point.x + (side * (after.x - before.x)) / 6,
    y: point.y + (side * (after.y - before.y)) / 6,
  });
  return points.map((point, index): PathCommand => {
    const last = points[index - 1];
    if (!last) return { op: 'M', points: [point] };
    const ahead = handle(last, points[index - 2] ?? last, point, 1);
    return { op: 'C', points: [ahead, handle(point, last, points[index + 1] ?? point, -1), point] };
  });
}

/** Draws a line from high to low and a box from open to close for each day. */
function drawStock(
  { stock }: ChartModel,
  plotted: readonly PlottedSeries[],
  at: AxisPlaces,
  scale: number,
): ChartObject[] {
  const prices = plotted.filter(({ series }) => series.fromStock);
  const [first] = prices;
  if (!stock || !first) return [];
  const days = first.values.map((_, index) => prices.flatMap(({ values }) => values[index]?.to ?? []));
  const lines = days.flatMap((values, index) =>
    values.length > 1
      ? polyline([Math.min(...values), Math.max(...values)].map((value) => at.point(index, value, first.scale)))
      : [],
  );
  const boxes = days.map((values, index) => {
    const [open = 0, close = 0] = [values[0], values.at(-1)];
    const [a, b] = [at.point(index, open, first.scale, 0.3), at.point(index, close, first.scale, 0.7)];
    const box = rectangle({
      x: Math.min(a.x, b.x),
      y: Math.min(a.y, b.y),
      w: Math.abs(a.x - b.x),
      h: Math.abs(a.y - b.y),
    });
    return { box, isUp: close >= open };
  });
  const look = { stroke: '#404040', width: 0.75 * scale };
  return [
    ...(stock.hiLowLines ? drawPath(lines, look) : []),
    ...(stock.upDownBars
      ? [true, false].flatMap((isUp) =>
          drawPath(
            boxes.filter((each) => each.isUp === isUp).flatMap(({ box }) => box),
            { ...look, fill: isUp ? '#FFFFFF' : '#404040' },
          ),
        )
      : []),
  ];
}

function drawValueLabels(
  chart: ChartModel,
  plotted: PlottedSeries,
  bars: readonly PlottedSeries[],
  at: AxisPlaces,
  scale: number,
): ChartObject[] {
  const { series, values, kind, scale: axis } = plotted;
  const look = chartText(chart, scale, { sizePt: chart.dataLabelPt, bold: chart.dataLabelBold });
  const isStacked = chart.grouping === 'stacked' || chart.grouping === 'percentStacked';
  return values.flatMap((value, index) => {
    const text = value && valueLabel(chart, series, index);
    if (!text || !value) return [];
    const box = kind === 'bar' ? barBox(chart, bars, plotted, { index, value, at }) : undefined;
    const end = at.point(index, value.to, axis);
    const middle = box && { x: box.x + box.w / 2, y: box.y + box.h / 2 };
    if (isStacked && middle) return drawText(text, middle, look);
    const gap = look.size * 0.7;
    if (at.isHorizontal) return drawText(text, { x: end.x + gap * 0.4, y: middle?.y ?? end.y, originX: 'left' }, look);
    return drawText(text, { x: middle?.x ?? end.x, y: end.y - gap }, look);
  });
}
