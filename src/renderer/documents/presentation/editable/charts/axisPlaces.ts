/** Maps the values of bars, lines and areas to positions in the plot. */
import type { Point } from '../../geometry/pathCommands.ts';
import type { ChartAxis, ChartModel, ChartSeries } from '../../model/chart.ts';
import type { Area } from './chartCanvas.ts';
import { type AxisScale, createScale } from './chartNumbers.ts';

export interface PlacedValue {
  from: number;
  to: number;
}

/** The series with the start and end of each value on the value axis; undefined for missing values. */
export interface PlottedSeries {
  series: ChartSeries;
  kind: 'bar' | 'area' | 'line';
  values: (PlacedValue | undefined)[];
  scale: AxisScale;
}

export function plotSeries(chart: ChartModel): PlottedSeries[] {
  const isPercent = chart.grouping === 'percentStacked';
  const isStacked = isPercent || chart.grouping === 'stacked';
  const kindOf = ({ plotKind }: ChartSeries) =>
    plotKind ?? (chart.kind === 'bar' || chart.kind === 'area' ? chart.kind : 'line');
  const isInStack = (series: ChartSeries) => isStacked && kindOf(series) === (chart.kind as string);
  const totals: number[] = [];
  // A line over stacked bars doesn't belong to their total.
  for (const { values } of chart.series.filter(isInStack)) {
    for (const [index, value] of values.entries()) totals[index] = (totals[index] ?? 0) + Math.abs(value ?? 0);
  }
  // Bars and areas start at the category axis.
  const base = chart.catAxis?.crosses === 'max' ? Number.MAX_VALUE : 0;
  const above: number[] = [];
  const below: number[] = [];
  const placed = chart.series.map((series) => {
    const stacks = isInStack(series);
    const values = series.values.map((value, index) => {
      if (value === null) return undefined;
      const own = isPercent && stacks ? value / (totals[index] || 1) : value;
      if (!stacks) return { from: base, to: own };
      const stack = own < 0 ? below : above;
      const from = stack[index] ?? 0;
      stack[index] = from + own;
      return { from, to: from + own };
    });
    return { series, kind: kindOf(series), values };
  });
  const scaleOf = (isSecondary: boolean, axis: ChartAxis | undefined) => {
    const own = placed.filter(({ series }) => (series.secondaryAxis ?? false) === isSecondary);
    const values = own.flatMap((each) => each.values.flatMap((value) => value?.to ?? []));
    const isShare = isPercent && own.some(({ series }) => isInStack(series));
    return createScale(values, isShare ? { ...axis, min: values.some((value) => value < 0) ? -1 : 0, max: 1 } : axis);
  };
  const first = scaleOf(false, chart.valAxis);
  const second = scaleOf(true, chart.valAxis2);
  return placed.map((each) => ({ ...each, scale: each.series.secondaryAxis ? second : first }));
}

/** Tells which axes have their labels on the right or at the top of the plot. */
export interface FarAxes {
  category: boolean;
  value: boolean;
}

export function farAxes({ catAxis, valAxis, valAxis2 }: ChartModel): FarAxes {
  const isFar = (axis: ChartAxis | undefined, other: ChartAxis | undefined) =>
    (axis?.tickLblPos ? axis.tickLblPos === 'high' : axis?.crosses === 'max') !== (other?.reversed ?? false);
  // The second value axis has its place on the right.
  return { category: isFar(catAxis, valAxis), value: !valAxis2 && isFar(valAxis, catAxis) };
}

export interface AxisPlaces {
  /** Returns the position of a value. `share` is the position within the category, from 0 to 1. */
  point: (category: number, value: number, scale: AxisScale, share?: number) => Point;
  categorySize: number;
  isHorizontal: boolean;
}

export function axisPlaces(
  { kind, catAxis, valAxis }: ChartModel,
  area: Area,
  { isHorizontal, count }: { isHorizontal: boolean; count: number },
): AxisPlaces {
  const length = isHorizontal ? area.h : area.w;
  // Areas fill the whole width of the plot. Other points are in the center of their category.
  const isEdgeToEdge = kind === 'area' && count > 1;
  const categorySize = length / Math.max(1, isEdgeToEdge ? count - 1 : count);
  // The first horizontal bar is at the bottom, unless the axis is reversed.
  const isBackwards = (catAxis?.reversed ?? false) !== isHorizontal;
  const point = (category: number, value: number, scale: AxisScale, share = 0.5): Point => {
    const across = (category + (isEdgeToEdge ? 0 : share)) * categorySize;
    const along = isBackwards ? length - across : across;
    const place = Math.min(1, Math.max(0, scale.place(value)));
    const up = valAxis?.reversed ? 1 - place : place;
    return isHorizontal
      ? { x: area.x + up * area.w, y: area.y + along }
      : { x: area.x + along, y: area.y + area.h - up * area.h };
  };
  return { point, categorySize, isHorizontal };
}
