import { expect, test } from 'vitest';
import { newWorkbook } from './newWorkbook.ts';

test('creates cells from a table', () => {
  const row = ['Oak', '12345', '=SUM(B1:C1)', 7, true, null, '₩18,500'];
  const { cellData } = newWorkbook('Sheet1', [row]).sheets.sheet1 ?? {};
  expect(cellData?.[0]).toEqual({
    0: { v: 'Oak', t: 1 },
    1: { v: '12345', t: 1 },
    2: { f: '=SUM(B1:C1)' },
    3: { v: 7, t: 2 },
    4: { v: 1, t: 3 },
    // As a text, sums would leave it out.
    6: { v: 18_500, s: { n: { pattern: '"₩"#,##0' } } },
  });
});
