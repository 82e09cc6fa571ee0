/** Draws pie, doughnut, radar, funnel and sunburst charts. */
import type { Point } from '../../geometry/pathCommands.ts';
import type { ChartModel } from '../../model/chart.ts';
import {
  type Area,
  type ChartObject,
  drawPath,
  drawText,
  polyline,
  rectangle,
  sector,
  type TextPlace,
  textWidth,
} from './chartCanvas.ts';
import { chartText, paletteColor, pointColor, seriesColor } from './chartLooks.ts';
import { createScale, formatChartNumber } from './chartNumbers.ts';
import { drawPointLine } from './drawPlots.ts';
import { valueLabel } from './valueLabels.ts';

const TURN = Math.PI * 2;
const TOP = -TURN / 4;
/** The height of a line, as a multiple of the font size. */
const LINE = 1.2;

function centerOf({ x, y, w, h }: Area): Point {
  return { x: x + w / 2, y: y + h / 2 };
}

export function drawPie(chart: ChartModel, area: Area, scale: number): ChartObject[] {
  const center = centerOf(area);
  const outer = (Math.min(area.w, area.h) / 2) * 0.9;
  const hole = (chart.holePct ?? 0) / 100;
  // A doughnut chart shows each series as a ring, a pie chart only the first series.
  const rings = hole > 0 ? chart.series : chart.series.slice(0, 1);
  const thickness = (outer * (1 - hole)) / Math.max(1, rings.length);
  const look = chartText(chart, scale, { sizePt: chart.dataLabelPt, bold: chart.dataLabelBold });
  return rings.flatMap((series, ring) => {
    const total = series.values.reduce<number>((sum, value) => sum + Math.abs(value ?? 0), 0) || 1;
    const inner = outer * hole + ring * thickness;
    let from = TOP + ((chart.firstSliceAngDeg ?? 0) / 360) * TURN;
    return series.values.flatMap((value, index) => {
      const share = Math.abs(value ?? 0) / total;
      const to = from + share * TURN;
      const middle = (from + to) / 2;
      const moved = ((series.pointExplosionPct?.[index] ?? series.explosionPct ?? 0) / 100) * outer * 0.5;
      const at = { x: center.x + moved * Math.cos(middle), y: center.y + moved * Math.sin(middle) };
      const fallback = chart.varyColors === false ? seriesColor(chart, series) : paletteColor(chart, index);
      const color = pointColor(series, index, fallback) ?? 'transparent';
      const slice = drawPath(sector(at, { inner, outer: inner + thickness, from, to }), {
        fill: color,
        stroke: '#FFFFFF',
        width: scale * 0.75,
      });
      const distance = inner + thickness * (hole > 0 ? 0.5 : 0.65);
      const place = { x: at.x + distance * Math.cos(middle), y: at.y + distance * Math.sin(middle) };
      from = to;
      return share > 0 ? [...slice, ...drawText(valueLabel(chart, series, index, share) ?? '', place, look)] : [];
    });
  });
}

export function drawRadar(chart: ChartModel, area: Area, scale: number): ChartObject[] {
  const center = centerOf(area);
  const look = chartText(chart, scale, { sizePt: chart.catAxis?.labelSizePt, color: chart.catAxis?.labelColor });
  const names = Math.max(0, ...chart.categories.map((name) => textWidth(name, look)));
  const height = area.h / 2 - look.size * 1.6;
  // Long names may take up to half of the width.
  const width = Math.max(area.w / 4, area.w / 2 - names - look.size);
  const radius = Math.max(1, Math.min(width, height));
  const count = Math.max(chart.categories.length, 1);
  const values = createScale(
    chart.series.flatMap((series) => series.values.filter((value) => value !== null)),
    chart.valAxis,
  );
  const at = (index: number, share: number): Point => {
    const angle = TOP + (index / count) * TURN;
    return { x: center.x + share * radius * Math.cos(angle), y: center.y + share * radius * Math.sin(angle) };
  };
  // A name starts at its spoke, because centered long names would cover the chart.
  const besideSpoke = (place: Point): TextPlace => {
    const offset = place.x - center.x;
    return { ...place, originX: Math.abs(offset) < look.size ? 'center' : offset > 0 ? 'left' : 'right' };
  };
  const spokes = chart.categories.map((_, index) => index);
  const web = values.ticks.flatMap((tick) =>
    polyline(
      spokes.map((index) => at(index, values.place(tick))),
      true,
    ),
  );
  return [
    ...drawPath(web, { stroke: chart.valAxis?.gridColor ?? '#D9D9D9', width: 0.75 * scale }),
    ...chart.series.flatMap((series) => {
      const points = series.values.map((value, index) => (value === null ? undefined : at(index, values.place(value))));
      const color = seriesColor(chart, series);
      if (chart.radarStyle === 'filled')
        return drawPath(
          polyline(
            points.filter((point) => point !== undefined),
            true,
          ),
          { fill: color },
        );
      const width = (series.lineWidthPt ?? 2.25) * scale;
      const hasMarkers = series.marker ?? chart.radarStyle === 'marker';
      return drawPointLine(points, { color, width, hasLine: !series.lineHidden, hasMarkers, isClosed: true });
    }),
    ...chart.categories.flatMap((name, index) => drawText(name, besideSpoke(at(index, 1 + look.size / radius)), look)),
    ...radarValues(chart, values.ticks, scale, (tick) => at(0, values.place(tick))),
  ];
}

/** Draws the values of the web on the left of its first spoke. Leaves out some if there is no room for all. */
function radarValues(
  chart: ChartModel,
  ticks: readonly number[],
  scale: number,
  placeOf: (tick: number) => Point,
): ChartObject[] {
  const { valAxis } = chart;
  if (valAxis?.hidden || valAxis?.tickLblHidden) return [];
  const look = chartText(chart, scale, { sizePt: valAxis?.labelSizePt, color: valAxis?.labelColor });
  const [first = 0, second = first] = ticks;
  const distance = Math.abs(placeOf(first).y - placeOf(second).y);
  const interval = Math.max(1, Math.ceil((look.size * LINE) / Math.max(1, distance)));
  return ticks.flatMap((tick, index) => {
    if (index % interval !== 0) return [];
    const { x, y } = placeOf(tick);
    return drawText(formatChartNumber(tick, valAxis?.numFmt), { x: x - look.size * 0.4, y, originX: 'right' }, look);
  });
}

/** Draws centered bars below each other. */
export function drawFunnel(chart: ChartModel, area: Area, scale: number): ChartObject[] {
  const [series] = chart.series;
  const look = chartText(chart, scale);
  const names = Math.min(area.w * 0.3, Math.max(0, ...chart.categories.map((name) => name.length * look.size * 0.5)));
  const height = area.h / Math.max(1, series?.values.length ?? 0);
  const bar = height / (1 + (chart.gapWidthPct ?? 6) / 100);
  const largest = Math.max(1, ...(series?.values ?? []).map((value) => Math.abs(value ?? 0)));
  return (series?.values ?? []).flatMap((value, index) => {
    const w = ((area.w - names) * Math.abs(value ?? 0)) / largest;
    const middle = { x: area.x + names + (area.w - names) / 2, y: area.y + (index + 0.5) * height };
    const box = { x: middle.x - w / 2, y: middle.y - bar / 2, w, h: bar };
    return [
      ...drawPath(rectangle(box), { fill: paletteColor(chart, 0) }),
      ...drawText(
        chart.categories[index] ?? '',
        { x: area.x + names - look.size * 0.5, y: middle.y, originX: 'right' },
        look,
      ),
      ...drawText(value === null ? '' : formatChartNumber(value), middle, { ...look, color: '#FFFFFF' }),
    ];
  });
}

/** Draws one ring per level. The angle of a segment is the sum of its children. */
export function drawSunburst(chart: ChartModel, area: Area, scale: number): ChartObject[] {
  const { levels = [], sizes = [], pointColors } = chart.sunburst ?? {};
  // The file lists the outermost level first.
  const rings = levels.toReversed();
  const center = centerOf(area);
  const outer = Math.min(area.w, area.h) / 2;
  const thickness = outer / (rings.length + 1);
  const total = sizes.reduce<number>((sum, size) => sum + (size ?? 0), 0) || 1;
  const look = { ...chartText(chart, scale), color: '#FFFFFF' };
  const colors = new Map<string, string>();
  for (const name of rings[0] ?? []) if (name && !colors.has(name)) colors.set(name, paletteColor(chart, colors.size));
  return rings.flatMap((names, ring) => {
    let from = TOP;
    return joinEqual(names, rings.slice(0, ring), sizes).flatMap(({ name, size, first }) => {
      const to = from + (size / total) * TURN;
      const middle = (from + to) / 2;
      const inner = thickness * (ring + 1);
      const fill = pointColors?.[first] ?? colors.get(rings[0]?.[first] ?? '') ?? paletteColor(chart, 0);
      const slice = sector(center, { inner, outer: inner + thickness, from, to });
      from = to;
      if (!name) return [];
      const place = {
        x: center.x + (inner + thickness / 2) * Math.cos(middle),
        y: center.y + (inner + thickness / 2) * Math.sin(middle),
      };
      return [...drawPath(slice, { fill, stroke: '#FFFFFF', width: scale }), ...drawText(name, place, look)];
    });
  });
}

/** Neighbors with the same name and parent are one segment. */
function joinEqual(
  names: readonly string[],
  parents: readonly (readonly string[])[],
  sizes: readonly (number | null)[],
) {
  const parts: { key: string; name: string; size: number; first: number }[] = [];
  for (const [index, size] of sizes.entries()) {
    const name = names[index] ?? '';
    const key = JSON.stringify([...parents.map((level) => level[index]), name]);
    const last = parts.at(-1);
    if (last?.key === key) last.size += size ?? 0;
    else parts.push({ key, name, size: size ?? 0, first: index });
  }
  return parts;
}
