// @vitest-environment jsdom
import { SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { Worksheet } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { readPercentInput } from './percentInput.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['0%', '10', '10%'],
  ['0.0%', '-2.5', '-2.5%'],
  ['0%', '0.1', '0.1'],
  ['0%', '10%', '10%'],
  ['#,##0', '10', '10'],
])('in a cell with the format %s, reads "%s" as "%s"', (pattern, typed, read) => {
  const { workbook, injector, close } = openTestWorkbook({
    tab: { cellData: { 0: { 0: { s: { n: { pattern } } } } } },
  });
  readPercentInput(injector);
  const sheet = workbook.getActiveSheet() as Worksheet;
  expect(injector.get(SheetInterceptorService).onWriteCell(workbook, sheet, 0, 0, { v: typed })).toEqual({ v: read });
  close();
});
