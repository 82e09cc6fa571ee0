import { expect, test } from 'vitest';
import { calculateFormulas } from './calculateFormulas.ts';

test('replaces outdated results, but keeps those of unknown functions', async () => {
  const row = {
    0: { v: 5, t: 2 },
    1: { f: '=A1*2', si: 'double', v: 4, t: 2 },
    2: { si: 'double', v: 8, t: 2 },
    3: { f: '=OTHERPROGRAM(A1)', v: 7, t: 2 },
  };
  const sheet = { id: 's', name: 's', rowCount: 9, columnCount: 9, cellData: { 0: row } };
  const { sheets } = await calculateFormulas({ id: 'w', sheetOrder: ['s'], sheets: { s: sheet } });
  expect(Object.values(sheets.s?.cellData?.[0] ?? {}).map((cell) => cell?.v)).toEqual([5, 10, 20, 7]);
});
