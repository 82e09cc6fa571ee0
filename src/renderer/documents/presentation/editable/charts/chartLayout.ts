/** Draws the title and the legend, and computes the remaining area for the plot. */
import type { ChartModel } from '../../model/chart.ts';
import { singleFillColor } from '../fillColors.ts';
import {
  type Area,
  type ChartObject,
  drawPath,
  drawText,
  type PathLook,
  polyline,
  rectangle,
  textWidth,
} from './chartCanvas.ts';
import { barLook, chartText, paletteColor, pointColor, seriesColor } from './chartLooks.ts';

interface LegendEntry {
  name: string;
  look: PathLook;
  isLine: boolean;
}

/** The objects drawn so far, and the remaining area for the plot. */
export interface ChartFrame {
  objects: ChartObject[];
  plot: Area;
}

export function layoutChartFrame(chart: ChartModel, frame: Area, scale: number): ChartFrame {
  const margin = Math.min(frame.w, frame.h) * 0.03;
  const inner = { x: frame.x + margin, y: frame.y + margin, w: frame.w - 2 * margin, h: frame.h - 2 * margin };
  const title = drawTitle(chart, inner, scale);
  const body = chart.titleOverlay ? inner : { ...inner, y: inner.y + title.height, h: inner.h - title.height };
  const legend = drawLegend(chart, body, frame, scale);
  return { objects: [...drawBackground(chart, frame, scale), ...title.objects, ...legend.objects], plot: legend.rest };
}

function drawBackground({ bgFill, border }: ChartModel, frame: Area, scale: number): ChartObject[] {
  const fill = singleFillColor(bgFill, { keepAlpha: true }).color;
  if (!fill && !border) return [];
  return drawPath(rectangle(frame), { fill, stroke: border?.color, width: ((border?.widthEmu ?? 0) / 12_700) * scale });
}

function drawTitle(chart: ChartModel, { x, y, w }: Area, scale: number): { objects: ChartObject[]; height: number } {
  if (!chart.title) return { objects: [], height: 0 };
  const look = chartText(chart, scale, {
    sizePt: chart.titlePt ?? (chart.defaultTextPt ?? 10) * 1.2,
    color: chart.titleColor,
    bold: chart.titleBold ?? !chart.hasStylePart,
    italic: chart.titleItalic,
  });
  const text = chart.titleCaps ? chart.title.toUpperCase() : chart.title;
  const lines = text.split('\n').length;
  return {
    objects: drawText(text, { x: x + w / 2, y, originY: 'top' }, look),
    height: look.size * (1.2 * lines + 0.5),
  };
}

function legendEntries(chart: ChartModel, scale: number): LegendEntry[] {
  const [first] = chart.series;
  if (chart.kind === 'pie' && first) {
    return chart.categories.map((name, index) => ({
      name,
      look: { fill: pointColor(first, index, paletteColor(chart, index)) ?? 'transparent' },
      isLine: false,
    }));
  }
  const order = chart.legendOrder ?? chart.series.map((_, index) => index);
  return order.flatMap((index) => {
    const series = chart.series[index];
    if (!series) return [];
    const kind = series.plotKind ?? chart.kind;
    const isLine = kind === 'line' || kind === 'radar' || (kind === 'scatter' && !series.bubbleSizes);
    const look = isLine ? { stroke: seriesColor(chart, series) } : barLook(chart, series, { scale });
    return [{ name: series.name ?? `Series ${index + 1}`, look, isLine }];
  });
}

function drawLegend(chart: ChartModel, body: Area, frame: Area, scale: number): { objects: ChartObject[]; rest: Area } {
  if (!chart.legendPos) return { objects: [], rest: body };
  const look = chartText(chart, scale, { sizePt: chart.legendPt, color: chart.legendColor, bold: chart.legendBold });
  const entries = legendEntries(chart, scale);
  const key = look.size * 0.7;
  const widths = entries.map(({ name }) => key * 1.6 + textWidth(name, look) + look.size * 0.8);
  const isBeside = ['r', 'l', 'tr'].includes(chart.legendPos);
  const rowHeight = look.size * 1.5;
  const rows = isBeside ? entries.map((_, index) => [index]) : breakRows(widths, body.w);
  const width = Math.min(
    body.w * 0.5,
    Math.max(0, ...rows.map((row) => row.reduce((sum, index) => sum + (widths[index] ?? 0), 0))),
  );
  const height = rows.length * rowHeight;
  const place = placeLegend(chart, { body, frame, width, height });
  const objects = rows.flatMap((row, rowIndex) => {
    const rowWidth = row.reduce((sum, index) => sum + (widths[index] ?? 0), 0);
    let x = isBeside ? place.x : place.x + (width - rowWidth) / 2;
    return row.flatMap((index) => {
      const entry = entries[index];
      const left = x;
      x += widths[index] ?? 0;
      return entry ? drawEntry(entry, { x: left, y: place.y + (rowIndex + 0.5) * rowHeight }, key, look) : [];
    });
  });
  return { objects, rest: chart.legendOverlay ? body : restBeside(chart.legendPos, body, { width, height }) };
}

function drawEntry(
  { name, look: keyLook, isLine }: LegendEntry,
  { x, y }: { x: number; y: number },
  key: number,
  look: ReturnType<typeof chartText>,
): ChartObject[] {
  const mark = isLine
    ? drawPath(
        polyline([
          { x, y },
          { x: x + key * 1.4, y },
        ]),
        { ...keyLook, width: key * 0.25 },
      )
    : drawPath(rectangle({ x, y: y - key / 2, w: key, h: key }), keyLook);
  return [...mark, ...drawText(name, { x: x + key * 1.7, y, originX: 'left' }, look)];
}

function breakRows(widths: readonly number[], available: number): number[][] {
  const rows: number[][] = [[]];
  let used = 0;
  for (const [index, width] of widths.entries()) {
    if (used > 0 && used + width > available) {
      rows.push([]);
      used = 0;
    }
    rows.at(-1)?.push(index);
    used += width;
  }
  return rows;
}

function placeLegend(
  { legendPos = 'r', legendLayout }: ChartModel,
  { body, frame, width, height }: { body: Area; frame: Area; width: number; height: number },
): { x: number; y: number } {
  const middle = { x: body.x + (body.w - width) / 2, y: body.y + (body.h - height) / 2 };
  const right = body.x + body.w - width;
  const places: Readonly<Record<string, { x: number; y: number }>> = {
    l: { x: body.x, y: middle.y },
    t: { x: middle.x, y: body.y },
    b: { x: middle.x, y: body.y + body.h - height },
    tr: { x: right, y: body.y },
  };
  const place = places[legendPos] ?? { x: right, y: middle.y };
  const { x, xMode, y, yMode } = legendLayout ?? {};
  return {
    x: x !== undefined && xMode === 'edge' ? frame.x + x * frame.w : place.x,
    y: y !== undefined && yMode === 'edge' ? frame.y + y * frame.h : place.y,
  };
}

function restBeside(position: string, { x, y, w, h }: Area, legend: { width: number; height: number }): Area {
  const width = Math.max(1, w - legend.width * 1.05);
  const height = Math.max(1, h - legend.height * 1.15);
  if (position === 't') return { x, y: y + h - height, w, h: height };
  if (position === 'b') return { x, y, w, h: height };
  return { x: position === 'l' ? x + w - width : x, y, w: width, h };
}
