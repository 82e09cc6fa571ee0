import { expect, test } from 'vitest';
import type { ChartModel, ChartSeries } from '../../model/chart.ts';
import { plotSeries } from './axisPlaces.ts';
import { formatChartNumber } from './chartNumbers.ts';
import { drawChart } from './drawChart.ts';
import { valueLabel } from './valueLabels.ts';

test('labels the second value axis, whose lines would be read with the values of the first', () => {
  const chart = {
    kind: 'bar',
    categories: ['March', 'April'],
    series: [{ values: [1_000_000, 4_000_000] }, { values: [0.1, 0.4], plotKind: 'line', secondaryAxis: true }],
    // In thousands.
    valAxis: { numFmt: '#,##0,' },
    valAxis2: { numFmt: '0%', title: 'Share' },
  } as unknown as ChartModel;
  const box = { x: 0, y: 0, w: 800, h: 600, angle: 0, flipH: false, flipV: false };
  const texts = drawChart(chart, box, 2).flatMap((object) => ('text' in object ? [object] : []));
  const leftOf = (wanted: string) => texts.find(({ text }) => text === wanted)?.left ?? Number.NaN;
  expect(leftOf('4,000')).toBeLessThan(leftOf('March'));
  expect(leftOf('40%')).toBeGreaterThan(leftOf('April'));
  expect(leftOf('Share')).toBeGreaterThan(leftOf('40%'));
});

test.each([
  ['on the left', {}, {}, false],
  ['on the right if the axis crosses at the maximum', {}, { crosses: 'max' }, true],
  ['on the right of reversed categories', { reversed: true }, {}, true],
  ['on the left of reversed categories with both', { reversed: true }, { crosses: 'max' }, false],
])('draws the values %s', (_place, catAxis, valAxis, isRight) => {
  const series = [{ values: [10, 40] }];
  const chart = { kind: 'bar', categories: ['March', 'April'], series, catAxis, valAxis } as unknown as ChartModel;
  const box = { x: 0, y: 0, w: 800, h: 600, angle: 0, flipH: false, flipV: false };
  const texts = drawChart(chart, box, 2).flatMap((object) => ('text' in object ? [object] : []));
  const leftOf = (wanted: string) => texts.find(({ text }) => text === wanted)?.left ?? Number.NaN;
  expect(leftOf('40') > Math.max(leftOf('March'), leftOf('April'))).toBe(isRight);
});

test.each([
  [0, '0;;;', ''],
  [0, '#,##0;-#,##0;"-"', '-'],
  [0, '_(* #,##0_);_(* \\(#,##0\\);_(* "-"??_)', '-'],
  [-1200, '#,##0;-#,##0;"-"', '-1,200'],
])('writes %s in the format %s', (value, format, text) => {
  expect(formatChartNumber(value, format)).toBe(text);
});

test.each<[string, Partial<ChartModel>, Partial<ChartSeries>, number | undefined, string]>([
  ['the value, and not its share', { grouping: 'percentStacked', dataLabelFmt: '0%' }, {}, undefined, '30'],
  ['the value of the second axis', { dataLabelFmt: '0%' }, { secondaryAxis: true }, undefined, '30'],
  ['a share with decimals', { dataLabelFmt: '0.0%', dataLabelsPct: true }, {}, 1 / 3, '33.3%'],
])('labels a point with %s', (_case, chart, series, share, text) => {
  const labeled = { values: [30], dataLabels: true, ...series } as ChartSeries;
  const model = { categories: ['March'], valAxis: { numFmt: '0%' }, ...chart } as unknown as ChartModel;
  expect(valueLabel(model, labeled, 0, share)).toBe(text);
});

test('leaves lines out of the total of stacked bars', () => {
  const series = [{ values: [30] }, { values: [70] }, { values: [900], plotKind: 'line', secondaryAxis: true }];
  const [first, second, line] = plotSeries({
    kind: 'bar',
    grouping: 'percentStacked',
    series,
  } as unknown as ChartModel);
  expect([first?.values[0], second?.values[0]]).toEqual([
    { from: 0, to: 0.3 },
    { from: 0.3, to: 1 },
  ]);
  expect(line?.scale.max).toBeGreaterThan(900);
});

test('draws the borders of bars, also without a fill, and shows the same look in the legend', () => {
  const chart = {
    kind: 'bar',
    categories: ['March', 'April'],
    series: [{ values: [1, 4], name: 'Plan', noFill: true, outline: { color: '#112233', widthPt: 2 } }],
    legendPos: 'r',
  } as unknown as ChartModel;
  const box = { x: 0, y: 0, w: 800, h: 600, angle: 0, flipH: false, flipV: false };
  const looks = drawChart(chart, box, 2).flatMap((object) => ('path' in object ? [object] : []));
  expect(looks.filter(({ stroke }) => stroke === '#112233')).toEqual([
    expect.objectContaining({ fill: 'transparent', strokeWidth: 4 }),
    expect.objectContaining({ fill: 'transparent', strokeWidth: 4 }),
  ]);
});
