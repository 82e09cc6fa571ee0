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
  const labelFormat = series.dataLabelFmt ?? chartLabelFormat(chart, series);
  const format = labelFormat ?? series.valFmt;
  const shows = own ?? {
    ser: chart.dataLabelSerName,
    cat: chart.dataLabelCatName,
    val: !chart.dataLabelsPct && !chart.dataLabelNoValue,
    pct: chart.dataLabelsPct || chart.dataLabelsValPct,
  };
  // With a value before it, the format is that of the value.
  const percentFormat = !shows.val && labelFormat?.includes('%') ? labelFormat : '0%';
  const texts = [
    shows.ser && series.name,
    shows.cat && chart.categories[index],
    shows.val && formatChartNumber(value, format),
    shows.pct && share !== undefined && formatChartNumber(share, percentFormat),
  ];
  return texts.filter(Boolean).join('; ') || undefined;
}

/**
 * Charts without a label format use that of the value axis. It doesn't fit the values if the axis shows their shares, or
 * if they belong to the second axis: a label would say 3000% instead of 30.
 */
function chartLabelFormat(
  { dataLabelFmt, grouping, valAxis }: ChartModel,
  { secondaryAxis }: ChartSeries,
): string | undefined {
  const isOtherAxis = grouping === 'percentStacked' || secondaryAxis;
  return isOtherAxis && dataLabelFmt === valAxis?.numFmt ? undefined : dataLabelFmt;
}
