import { CellValueType } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { showAmountsInKorean } from './koreanAmounts.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['[DBNum4]General', '일천이백'],
  // The editor can only shorten it to the width of its column while it is a number.
  ['General', 1200],
])('shows 1200 with the format %s', (pattern, expected) => {
  const cell = { v: 1200, t: CellValueType.NUMBER, s: { n: { pattern } } };
  const { workbook, injector, close } = openTestWorkbook({ Estimate: { cellData: { 0: { 0: cell } } } });
  showAmountsInKorean(injector);
  expect(workbook.getActiveSheet().getCell(0, 0)?.v).toBe(expected);
  close();
});
