// @vitest-environment jsdom
import {
  IStatusBarService,
  RemoveColCommand,
  SelectionMoveType,
  SheetsSelectionsService,
  StatusBarController,
  StatusBarService,
} from '@univerjs/preset-sheets-core';
import type { ICellData } from '@univerjs/presets';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { correctStatistics } from './statusBar.ts';
import { openTestWorkbook } from './testWorkbook.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function openRow(cells: ICellData[]) {
  const { injector, commands, close } = openTestWorkbook({ prices: { cellData: { 0: cells } } });
  injector.add([IStatusBarService, { useClass: StatusBarService }]);
  injector.add([StatusBarController]);
  correctStatistics(injector);
  const range = (startColumn: number, endColumn: number) => ({ startRow: 0, endRow: 0, startColumn, endColumn });
  return {
    select(startColumn: number, endColumn = startColumn, type?: SelectionMoveType) {
      const selection = { range: range(startColumn, endColumn), primary: null, style: null };
      injector.get(SheetsSelectionsService).setSelections([selection], type);
    },
    removeColumn: (column: number) =>
      commands.executeCommand(RemoveColCommand.id, { unitId: 'w', subUnitId: 'prices', range: range(column, column) }),
    shown() {
      vi.runAllTimers();
      const { values = [], pattern } = injector.get(IStatusBarService).getState() ?? {};
      return { sum: values.find(({ func }) => func === 'SUM')?.value, pattern };
    },
    close,
  };
}

const cell = (v: number, pattern: string) => ({ v, s: { n: { pattern } } });

test.each([
  ['an amount beside a date', [cell(46_385, 'yyyy-mm-dd'), cell(500, '#,##0'), cell(700, '#,##0')], 1_200, '#,##0'],
  ['amounts with different formats', [cell(0.5, '0%'), cell(700, '#,##0')], 700.5, null],
  ['dates', [cell(46_385, 'm-d'), cell(46_386, 'yyyy-mm-dd')], undefined, 'm-d'],
  ['working hours', [cell(0.25, 'h:mm'), cell(0.5, 'h:mm')], 0.75, 'h:mm'],
])('shows the sum of %s', (_name, cells, sum, pattern) => {
  const { select, shown, close } = openRow(cells);
  select(0, cells.length - 1);
  expect(shown()).toEqual({ sum, pattern });
  close();
});

test('shows the sum of the cells that are selected now', async () => {
  const { select, removeColumn, shown, close } = openRow([{ v: 1 }, { v: 2 }, { v: 4 }, { v: 8 }]);
  // The user drags over the cells, and then clicks another one at once.
  select(0, 1, SelectionMoveType.MOVING);
  select(3, 3, SelectionMoveType.MOVE_END);
  expect(shown().sum).toBeUndefined();
  select(0, 1);
  expect(shown().sum).toBe(3);
  await removeColumn(0);
  expect(shown().sum).toBe(6);
  close();
});
