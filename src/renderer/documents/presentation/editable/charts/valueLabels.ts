import type { ChartModel, ChartSeries } from '../../model/chart.ts';
import { formatChartNumber } from './chartNumbers.ts';

/** Returns the label of a point, undefined if it has none. `share` is the fraction of the whole pie. */
export function valueLabel(chart: ChartModel, series: ChartSeries, index: number, share?: number): string | undefined {
  const own = series.dLblOverrides?.find(({ idx }) => idx === index);
  const value = series.values[index];
  if (own?.hidden || value === null || value === undefined) return undefined;
  if (!own && (!series.dataLabels || series.dLblOnlyPoints)) return undefined;
  const fromCells = series.pointLabels?.[index];
  if (own?.text ?? fromCells) return own?.text ?? fromCells;
  const format = series.dataLabelFmt ?? chart.dataLabelFmt ?? series.valFmt;
  const percent = share === undefined ? undefined : `${Math.round(share * 100)}%`;
  const shows = own ?? {
    ser: chart.dataLabelSerName,
    cat: chart.dataLabelCatName,
    val: !chart.dataLabelsPct && !chart.dataLabelNoValue,
    pct: chart.dataLabelsPct || chart.dataLabelsValPct,
  };
  const texts = [
    shows.ser && series.name,
    shows.cat && chart.categories[index],
    shows.val && formatChartNumber(value, format),
    shows.pct && percent,
  ];
  return texts.filter(Boolean).join('; ') || undefined;
}
