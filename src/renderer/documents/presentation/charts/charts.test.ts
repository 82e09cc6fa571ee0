import { describe, expect, test } from 'vitest';
import { parseXml } from '../../../../shared/office/xmlElements.ts';
import { readFill } from '../drawing/fills.ts';
import { readTheme } from '../drawing/theme.ts';
import type { ChartModel } from '../model/chart.ts';
import { THEME } from '../testDecks.ts';
import { cacheXml, chartXml, seriesXml } from '../testRichDeck.ts';
import { formatExcelDate } from './excelDates.ts';
import { createPointBudget, readPointCache } from './pointCaches.ts';
import { readChart } from './readChart.ts';

const theme = readTheme(parseXml(THEME));

function read(plotArea: string, around: Parameters<typeof chartXml>[1] = {}): ChartModel {
  const chart = readChart(parseXml(chartXml(plotArea, around)), theme, (spPr) =>
    readFill(spPr, { theme, mediaRels: new Map() }),
  );
  if (!chart) throw new Error('The chart was not read');
  return chart;
}

const plot = (kind: string, content: string) => `<c:${kind}Chart>${content}</c:${kind}Chart>`;
const bars = (grouping: string, count: number, direction = 'col') => {
  const series = Array.from({ length: count }, (_, index) => seriesXml(index, `s${index}`, [1, 2]));
  return plot('bar', `<c:barDir val="${direction}"/><c:grouping val="${grouping}"/>${series.join('')}`);
};

test('reads the plot kind of each series in a combined chart', () => {
  const line = plot('line', seriesXml(1, 'Line', [3, 4]));
  const { kind, series, categories } = read(bars('clustered', 1) + line);
  expect(kind).toBe('bar');
  expect(series.map(({ name, values, plotKind }) => [name, values, plotKind])).toEqual([
    ['s0', [1, 2], 'bar'],
    ['Line', [3, 4], 'line'],
  ]);
  expect(categories).toEqual(['', '']);
  expect(read(bars('clustered', 1)).series[0]?.plotKind).toBeUndefined();
  expect(
    readChart(parseXml(chartXml(plot('surface', seriesXml(0, 's', [1])))), theme, () => undefined),
  ).toBeUndefined();
});

test.each([
  ['stacked columns', bars('stacked', 3), [2, 1, 0]],
  ['columns side by side', bars('clustered', 3), undefined],
  ['bars side by side', bars('clustered', 3, 'bar'), [2, 1, 0]],
  [
    'bars from top to bottom',
    `${bars('clustered', 3, 'bar')}<c:catAx><c:scaling><c:orientation val="maxMin"/></c:scaling></c:catAx>`,
    undefined,
  ],
])('lists the series in their visual order in the legend: %s', (_name, plotArea, order) => {
  const { legendPos, legendOrder } = read(plotArea, { after: '<c:legend><c:legendPos val="r"/></c:legend>' });
  expect([legendPos, legendOrder]).toEqual(['r', order]);
});

test.each([
  ['one series', bars('clustered', 1), '<c:title/>', 's0'],
  ['two series', bars('clustered', 2), '<c:title/>', 'Chart Title'],
  [
    'a title of its own',
    bars('clustered', 2),
    '<c:title><c:tx><c:rich><a:p><a:r><a:t>Own</a:t></a:r></a:p></c:rich></c:tx></c:title>',
    'Own',
  ],
  ['a deleted title', bars('clustered', 1), '<c:autoTitleDeleted val="1"/>', undefined],
])('the title of a chart with %s', (_name, plotArea, before, title) => {
  expect(read(plotArea, { before }).title).toBe(title);
});

test('applies the colors of the chart style', () => {
  const colors = read(bars('clustered', 4), { space: '<c:style val="3"/>' }).series.map(({ color }) => color);
  expect(new Set(colors).size).toBe(4);
  const dark = read(bars('clustered', 1), { space: '<c:style val="42"/>' });
  expect(dark).toMatchObject({ bgFill: { type: 'solid', color: '#000000' }, defaultTextColor: '#FFFFFF' });
});

test('reads the colors and labels of single points', () => {
  const point = (index: number, color: string) =>
    `<c:dPt><c:idx val="${index}"/><c:spPr><a:solidFill><a:srgbClr val="${color}"/></a:solidFill></c:spPr></c:dPt>`;
  const labels = '<c:dLbls><c:dLbl><c:idx val="1"/><c:showVal val="1"/></c:dLbl><c:showVal val="0"/></c:dLbls>';
  const [series] = read(
    plot('pie', seriesXml(0, 's', [1, 2], point(1, 'FF0000') + point(7, '00FF00') + labels)),
  ).series;
  expect(series?.pointColors).toEqual([undefined, '#FF0000']);
  expect(series).toMatchObject({ dataLabels: true, dLblOnlyPoints: true, dLblOverrides: [{ idx: 1, val: true }] });
});

describe('dates', () => {
  test.each([
    [45_000, 'yyyy-mm-dd', false, '2023-03-15'],
    [45_000, 'yyyy-mm-dd', true, '2027-03-16'],
    [45_000, 'd-mmm-yy', false, '15-Mar-23'],
    [45_000, 'm/d/yyyy;@', false, '3/15/2023'],
    [45_000, '[$-412]yyyy"년" m"월"', false, '2023년 3월'],
  ])('%d as %s', (serial, format, is1904, text) => {
    expect(formatExcelDate(serial, format, is1904)).toBe(text);
  });

  test('sorts the categories of a date axis with their points', () => {
    const dates = `<c:cat>${cacheXml('num', [45_002, 45_001], 'd/m')}</c:cat>`;
    const first =
      '<c:dPt><c:idx val="0"/><c:spPr><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></c:spPr></c:dPt>';
    const chart = read(`${plot('bar', seriesXml(0, 's', [1, 2], first + dates))}<c:dateAx/>`);
    expect([chart.categories, chart.series[0]?.values]).toEqual([
      ['16/3', '17/3'],
      [2, 1],
    ]);
    expect(chart.series[0]?.pointColors).toEqual([undefined, '#FF0000']);
  });

  test.each([
    ['<c:date1904/>', '16/3/2027'],
    ['<c:date1904 val="0"/>', '15/3/2023'],
    ['', '15/3/2023'],
  ])('use the date system of the file: "%s"', (space, category) => {
    const dates = `<c:cat>${cacheXml('num', [45_000], 'd/m/yyyy')}</c:cat>`;
    expect(read(plot('bar', seriesXml(0, 's', [1], dates)), { space }).categories).toEqual([category]);
  });
});

test('reads missing points as gaps, and limits the declared number of points', () => {
  const cache = (count: number, points: string) =>
    parseXml(`<c:numCache><c:ptCount val="${count}"/>${points}</c:numCache>`);
  const point = (index: string, value: number) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`;
  expect(readPointCache(cache(5, point('0', 1) + point('3', 4)), createPointBudget())).toEqual([
    '1',
    undefined,
    undefined,
    '4',
    undefined,
  ]);
  expect(readPointCache(cache(1, point('x', 7)), createPointBudget())).toEqual(['7']);
  const budget = createPointBudget();
  const lengths = Array.from(
    { length: 50 },
    () => readPointCache(cache(4_000_000_000, point('3999999999', 1)), budget).length,
  );
  expect(lengths.reduce((sum, length) => sum + length, 0)).toBeLessThan(1_000_000);
});

test('reads the grid, the range and the title of an axis', () => {
  const axis =
    '<c:valAx><c:scaling><c:max val="9"/><c:min val="-1"/></c:scaling><c:majorGridlines/><c:title/></c:valAx>';
  expect(read(bars('clustered', 1) + axis).valAxis).toMatchObject({
    min: -1,
    max: 9,
    gridColor: '#E6E6E6',
    gridColorAuto: true,
    title: 'Axis Title',
  });
});
