import { expect, test } from 'vitest';
import { newWorkbook } from './newWorkbook.ts';

test('creates cells from a table, with amounts that sums include', () => {
  const row = ['Oak', '₩1,250,000', '△5,000원', '7.1%', '12345', '010-1234-5678', '=SUM(B1:C1)', 7];
  const cells = Object.values(newWorkbook('Sheet1', [row]).sheets.sheet1?.cellData?.[0] ?? {});
  expect(cells.map((cell) => cell?.v ?? cell?.f)).toEqual([
    'Oak',
    1_250_000,
    -5000,
    0.071,
    '12345',
    '010-1234-5678',
    '=SUM(B1:C1)',
    7,
  ]);
});

test('reads digits as an amount if others of the column are written as amounts', () => {
  const rows = [
    ['10234', '1,250'],
    ['10235', '950'],
    ['10236', '007'],
  ];
  const { cellData = {} } = newWorkbook('Sheet1', rows).sheets.sheet1 ?? {};
  expect(Object.values(cellData).map((cells) => Object.values(cells ?? {}).map((cell) => cell?.v))).toEqual([
    ['10234', 1250],
    ['10235', 950],
    ['10236', '007'],
  ]);
});

test('creates date cells, which sums by month include', () => {
  const row = ['2026-12-29', '2026/1/5', '2026. 1. 5.', '2026-02-30', '1899-12-31', '12-29', '2026.5'];
  const cells = Object.values(newWorkbook('Sheet1', [row]).sheets.sheet1?.cellData?.[0] ?? {});
  expect(cells.map((cell) => cell?.v)).toEqual([46_385, 46_027, 46_027, '2026-02-30', '1899-12-31', '12-29', '2026.5']);
  expect(cells[0]).toMatchObject({ t: 2, s: { n: { pattern: 'yyyy-mm-dd' } } });
});

test('creates cells from texts with thousands of spaces at once', () => {
  const start = process.threadCpuUsage();
  newWorkbook('Sheet1', [[`-${' '.repeat(3000)}Oak`, `${' '.repeat(50_000)}Oak`]]);
  expect(process.threadCpuUsage(start).user, 'microseconds').toBeLessThan(2_000_000);
});
