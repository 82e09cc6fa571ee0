import type { ChartModel, ChartSeries } from '../model/chart.ts';

const PER_POINT = ['pointColors', 'pointFills', 'pointNoFill', 'pointLines', 'pointExplosionPct'] as const;

/** Sorts the categories of a date axis, and all series with them. Changes the chart in place. */
export function sortCategoriesByDate(chart: ChartModel, serials: readonly number[]): void {
  const { categories } = chart;
  if (serials.length !== categories.length) return;
  const order = categories.map((_, index) => index).sort((a, b) => (serials[a] ?? 0) - (serials[b] ?? 0));
  if (order.every((old, index) => old === index)) return;
  const newPlaces = new Map(order.map((old, index) => [old, index]));
  const sorted = <Value>(list: readonly Value[]) => order.map((old) => list[old]);
  chart.categories = sorted(categories).map((category) => category ?? '');
  for (const series of chart.series) {
    series.values = [...sorted(series.values).map((value) => value ?? null), ...series.values.slice(order.length)];
    if (series.pointLabels) {
      const labels = sorted(series.pointLabels).map((label) => label ?? '');
      series.pointLabels = [...labels, ...series.pointLabels.slice(order.length)];
    }
    for (const key of PER_POINT) sortPoints(series, key, sorted);
    for (const label of series.dLblOverrides ?? []) label.idx = newPlaces.get(label.idx) ?? label.idx;
  }
}

function sortPoints(
  series: ChartSeries,
  key: (typeof PER_POINT)[number],
  sorted: (list: readonly unknown[]) => unknown[],
): void {
  const list = series[key];
  if (!list) return;
  const moved = sorted(list);
  while (moved.length > 0 && moved.at(-1) === undefined) moved.pop();
  Object.assign(series, { [key]: moved.length > 0 ? moved : undefined });
}
