import { Rectangle } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { storeFilledFormulas } from './filledFormulas.ts';
import { copySingleNumbers } from './filledNumbers.ts';
import { continuePatterns } from './filledPatterns.ts';
import { openEditedWorkbook, type Value } from './testWorkbook.ts';

/** Two items in rows 11 and 12, and two formulas beside each other in K21 and L21. */
const ROWS: Value[][] = Array.from({ length: 21 }, () => [null]);
ROWS[10] = ['Tile', 10, '=B11*2', 7];
ROWS[11] = ['Lamp', 20, '=SUM($B12:D12)', '=B12'];
ROWS[20] = [...Array.from({ length: 10 }, () => null), '=L22*2', '=K21+1'];

test.each([
  [
    'up',
    { row: 7, column: 0 },
    [
      ['Lamp', -20, '=SUM($B8:D8)', '=B8'],
      ['Tile', -10, '=B9*2', 7],
      ['Lamp', 0, '=SUM($B10:D10)', '=B10'],
    ],
  ],
  [
    'down',
    { row: 12, column: 0 },
    [
      ['Tile', 30, '=B13*2', 7],
      ['Lamp', 40, '=SUM($B14:D14)', '=B14'],
      ['Tile', 50, '=B15*2', 7],
    ],
  ],
  ['left', { row: 20, column: 7 }, [['=G21+1', '=J22*2', '=I21+1']]],
  ['right', { row: 20, column: 12 }, [['=N22*2', '=M21+1', '=P22*2']]],
])('continues cells that are filled %s', async (_direction, { row, column }, expected) => {
  const workbook = openEditedWorkbook({ Estimate: ROWS }, (injector) => {
    storeFilledFormulas(injector);
    copySingleNumbers(injector);
    continuePatterns(injector);
  });
  const source = row === 20 ? workbook.cell(20, 10, 20, 11) : workbook.cell(10, 0, 11, 3);
  const [endRow, endColumn] = [row + expected.length - 1, column + (expected[0]?.length ?? 0) - 1];
  await workbook.fill(source, Rectangle.union(source, workbook.cell(row, column, endRow, endColumn)));
  const cellAt = (row: number, column: number) => workbook.formula(row, column) ?? workbook.value(row, column);
  expect(expected.map((cells, y) => cells.map((_, x) => cellAt(row + y, column + x)))).toEqual(expected);
  workbook.close();
});
