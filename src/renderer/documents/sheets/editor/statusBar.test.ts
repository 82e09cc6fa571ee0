// @vitest-environment jsdom
import { IStatusBarService, StatusBarController, StatusBarService } from '@univerjs/preset-sheets-core';
import type { IRange } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { correctStatistics } from './statusBar.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const cell = (v: number, pattern: string) => ({ v, s: { n: { pattern } } });

test.each([
  ['an amount beside a date', [cell(46_385, 'yyyy-mm-dd'), cell(500, '#,##0'), cell(700, '#,##0')], 1_200, '#,##0'],
  ['amounts with different formats', [cell(0.5, '0%'), cell(700, '#,##0')], 700.5, null],
  ['dates', [cell(46_385, 'm-d'), cell(46_386, 'yyyy-mm-dd')], undefined, 'm-d'],
  ['working hours', [cell(0.25, 'h:mm'), cell(0.5, 'h:mm')], 0.75, 'h:mm'],
])('shows the sum of %s', (_name, cells, sum, format) => {
  const { injector, close } = openTestWorkbook({ prices: { cellData: { 0: cells } } });
  injector.add([IStatusBarService, { useClass: StatusBarService }]);
  injector.add([StatusBarController]);
  correctStatistics(injector);
  const statistics = injector.get(StatusBarController) as unknown as { _calculateSelection(ranges: IRange[]): void };
  statistics._calculateSelection([{ startRow: 0, endRow: 0, startColumn: 0, endColumn: cells.length - 1 }]);
  const shown = injector.get(IStatusBarService).getState();
  expect(shown?.values.find(({ func }) => func === 'SUM')?.value).toBe(sum);
  expect(shown?.pattern).toBe(format);
  close();
});
