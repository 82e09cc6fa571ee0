/** Draws scatter and bubble charts. */
import type { Point } from '../../geometry/pathCommands.ts';
import type { ChartModel, ChartSeries } from '../../model/chart.ts';
import { drawAxisTitles, gridColor } from './axisDrawing.ts';
import { type Area, type ChartObject, circle, drawPath, drawText, polyline, textWidth } from './chartCanvas.ts';
import { chartText, seriesColor } from './chartLooks.ts';
import { createScale, formatChartNumber } from './chartNumbers.ts';
import { drawPointLine } from './drawPlots.ts';
import { valueLabel } from './valueLabels.ts';

export function drawScatter(chart: ChartModel, room: Area, frame: Area, scale: number): ChartObject[] {
  const across = createScale(chart.series.flatMap(xValues), chart.catAxis);
  const up = createScale(
    chart.series.flatMap(({ values }) => values.filter((value) => value !== null)),
    chart.valAxis,
  );
  const look = chartText(chart, scale, { sizePt: chart.valAxis?.labelSizePt, color: chart.valAxis?.labelColor });
  const texts = up.ticks.map((tick) => formatChartNumber(tick, chart.valAxis?.numFmt));
  const area = scatterArea(chart, room, frame, {
    size: look.size,
    width: Math.max(0, ...texts.map((text) => textWidth(text, look))),
  });
  const at = (x: number, y: number): Point => ({
    x: area.x + Math.min(1, Math.max(0, across.place(x))) * area.w,
    y: area.y + area.h - Math.min(1, Math.max(0, up.place(y))) * area.h,
  });
  const line = (axis: ChartModel['valAxis']) => ({ stroke: gridColor(chart, axis), width: 0.75 * scale });
  const rows = up.ticks.flatMap((tick) => polyline([at(across.min, tick), at(across.max, tick)]));
  const columns = across.ticks.flatMap((tick) => polyline([at(tick, up.min), at(tick, up.max)]));
  const corner = [at(across.min, up.max), at(across.min, up.min), at(across.max, up.min)];
  const bottom = area.y + area.h + look.size * 0.4;
  return [
    ...(chart.valAxis?.gridColor ? drawPath(rows, line(chart.valAxis)) : []),
    ...(chart.catAxis?.gridColor ? drawPath(columns, line(chart.catAxis)) : []),
    ...drawPath(polyline(corner), { stroke: '#868686', width: 0.75 * scale }),
    ...chart.series.flatMap((series) => drawSeries(chart, series, at, { area, scale })),
    ...up.ticks.flatMap((tick, index) =>
      drawText(texts[index] ?? '', { x: area.x - look.size * 0.4, y: at(across.min, tick).y, originX: 'right' }, look),
    ),
    ...across.ticks.flatMap((tick) =>
      drawText(
        formatChartNumber(tick, chart.catAxis?.numFmt),
        { x: at(tick, up.min).x, y: bottom, originY: 'top' },
        look,
      ),
    ),
    ...drawAxisTitles(chart, area, { isHorizontal: false, scale }),
  ];
}

/** Without x values, the points are at 1, 2, 3 and so on. */
function xValues({ xValues: own, values }: ChartSeries): number[] {
  return values.map((_, index) => own?.[index] ?? index + 1);
}

function scatterArea(
  { plotLayout }: ChartModel,
  room: Area,
  frame: Area,
  label: { size: number; width: number },
): Area {
  if (plotLayout) {
    const { x, y, w, h } = plotLayout;
    return { x: frame.x + x * frame.w, y: frame.y + y * frame.h, w: w * frame.w, h: h * frame.h };
  }
  const left = label.width + label.size;
  return { x: room.x + left, y: room.y + label.size / 2, w: room.w - left - label.size, h: room.h - label.size * 2.2 };
}

function drawSeries(
  chart: ChartModel,
  series: ChartSeries,
  at: (x: number, y: number) => Point,
  { area, scale }: { area: Area; scale: number },
): ChartObject[] {
  const places = xValues(series);
  const points = series.values.map((value, index) => (value === null ? undefined : at(places[index] ?? 0, value)));
  const color = seriesColor(chart, series);
  const look = chartText(chart, scale, { sizePt: chart.dataLabelPt });
  const labels = points.flatMap((point, index) =>
    point ? drawText(valueLabel(chart, series, index) ?? '', { x: point.x, y: point.y - look.size }, look) : [],
  );
  if (series.bubbleSizes) return [...drawBubbles(chart, series, points, { color, area }), ...labels];
  const hasLine = !series.lineHidden && chart.scatterStyle !== 'marker' && chart.scatterStyle !== 'none';
  const width = (series.lineWidthPt ?? 2.25) * scale;
  return [
    ...drawPointLine(points, { color, width, hasLine, hasMarkers: series.marker ?? true, isSmooth: series.smooth }),
    ...labels,
  ];
}

function drawBubbles(
  { series: all, bubbleScale = 100, bubbleSizeIsWidth }: ChartModel,
  { bubbleSizes = [] }: ChartSeries,
  points: readonly (Point | undefined)[],
  { color, area }: { color: string; area: Area },
): ChartObject[] {
  const largest = Math.max(
    1e-9,
    ...all.flatMap((series) => (series.bubbleSizes ?? []).map((size) => Math.abs(size ?? 0))),
  );
  // The diameter of the largest bubble is a quarter of the shorter side.
  const reach = (Math.min(area.w, area.h) / 8) * (bubbleScale / 100);
  const bubbles = points.flatMap((point, index) => {
    const share = Math.abs(bubbleSizes[index] ?? 0) / largest;
    return point && share > 0 ? circle(point, reach * (bubbleSizeIsWidth ? share : Math.sqrt(share))) : [];
  });
  return drawPath(bubbles, { fill: `${color.slice(0, 7)}BF` });
}
