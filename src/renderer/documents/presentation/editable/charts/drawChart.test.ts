import { expect, test } from 'vitest';
import type { ChartModel } from '../../model/chart.ts';
import { drawChart } from './drawChart.ts';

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
