import { SetRangeValuesMutation } from '@univerjs/preset-sheets-core';
import { type ICellData, ICommandService, Injector } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { calculateFormulas } from './calculateFormulas.ts';
import { keepPastedCellsEmpty } from './emptyCells.ts';

test('calculates with empty cells of a pasted table', async () => {
  const cells = { 0: { v: '', t: 1 }, 1: { v: 5 }, 2: { f: '=A1*B1' }, 3: { f: '=COUNTA(A1:B1)' } };
  const sheet = { id: 's', name: 's', rowCount: 9, columnCount: 9, cellData: { 0: cells } };
  const { sheets } = await calculateFormulas({ id: 'w', sheetOrder: ['s'], sheets: { s: sheet } });
  expect([2, 3].map((column) => sheets.s?.cellData?.[0]?.[column]?.v)).toEqual([0, 1]);
});

test.each<[string, ICellData, object, ICellData['v']]>([
  ['a pasted cell without content', { v: '', t: 1 }, {}, null],
  ['the result of a formula', { v: '' }, { applyFormulaCalculationResult: true }, ''],
  ['a pasted formula', { v: '', f: '=""' }, {}, ''],
  ['an apostrophe', { v: '', t: 4 }, {}, ''],
])('stores %s', (_name, cell, options, expected) => {
  let run: (command: object, options: object) => void = () => {};
  const commands = {
    beforeCommandExecuted: (listener: typeof run) => {
      run = listener;
    },
  };
  keepPastedCellsEmpty(new Injector([[ICommandService, { useValue: commands as never }]]));
  run({ id: SetRangeValuesMutation.id, params: { cellValue: { 0: { 0: cell } } } }, options);
  expect(cell.v).toBe(expected);
});
