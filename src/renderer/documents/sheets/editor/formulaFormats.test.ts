import { SetRangeValuesCommand } from '@univerjs/preset-sheets-core';
import { UndoCommand } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { formatNewFormulas } from './formulaFormats.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const cell = (v: number, pattern?: string) => ({ v, t: 2, ...(pattern && { s: { n: { pattern } } }) });

/**
 * Row 1 has a price, a quantity, a rate, a price in won, one in dollars, a date, a number of pieces, two areas and a price
 * with a Korean unit.
 */
const ROW = [
  cell(85_000, '#,##0'),
  cell(24),
  cell(0.1, '0%'),
  cell(85_000, '₩#,##0'),
  cell(100, '$#,##0'),
  cell(46_385, 'yyyy-mm-dd'),
  cell(1200, '#,##0" pcs"'),
  cell(35.5),
  cell(1200.5, '#,##0.0'),
  cell(85_000, '#,##0"원"'),
];

test.each([
  ['=A1*B1', '#,##0'],
  ['=C1*A1', '#,##0'],
  ['=G1*A1+D1', '₩#,##0'],
  ['=IF(B1="","",A1*B1)', '#,##0'],
  ['=IF(A1>50000,0.1,0.05)', undefined],
  ['=IF(D1>50000,10%,5%)', undefined],
  ['=IF(D1>50000,C1,0)', undefined],
  ['=IF(D1>50000,D1*0.9,D1)', '₩#,##0'],
  ['=IF(D1>0,F1+30,"")', undefined],
  ['=IF(F1="",0,A1*B1)', '#,##0'],
  ['=ROUND(IF(SUM(D1:D1)>0,B1,0),0)', undefined],
  ['=IFS(D1>9,C1,D1>5,C1)', undefined],
  ['=SUMPRODUCT((B1:B1>0)*D1:D1,B1:B1)', '₩#,##0'],
  ['=SUM(B1:D1)', '₩#,##0'],
  ['=SUM(D:D)/1.1', '₩#,##0'],
  ['=J1/1.1', '#,##0"원"'],
  ['=A1/SUM(A1:A9)', undefined],
  ['=D1/D$9', undefined],
  ['=D1/B9', '₩#,##0'],
  ['=COUNT(A1:D1)', undefined],
  ['=E1*1380', undefined],
  ['=E1+E1', '$#,##0'],
  ['=1-C1', '0%'],
  ['=A1*A1/1000000', undefined],
  ['=A1*0.001', undefined],
  ['=A1/1.1', '#,##0'],
  ['=A1/1.15', undefined],
  ['=ROUND(SUM(A1:A1)/3,-2)', '#,##0'],
  ['=ROUND(A1/3,1)', undefined],
  ['=A1+H1', undefined],
  ['=A1*H1', '#,##0'],
  ['=A1+I1', '#,##0.0'],
  ['=B1*C1', undefined],
  ['=F1+B1', undefined],
  ['=A1*B1', '0.0', '0.0'],
])('%s has the format %s', async (f, expected, own?: string) => {
  const result = own ? { s: { n: { pattern: own } } } : {};
  const { workbook, injector, commands, close } = openTestWorkbook({
    s: { columnCount: 10, cellData: { 0: { ...ROW }, 1: { 0: result } } },
  });
  formatNewFormulas(injector);
  const range = { startRow: 1, endRow: 1, startColumn: 0, endColumn: 0 };
  commands.syncExecuteCommand(SetRangeValuesCommand.id, { unitId: 'w', subUnitId: 's', range, value: { f } });
  const sheet = workbook.getSheetBySheetId('s');
  expect(sheet?.getComposedCellStyle(1, 0).n?.pattern).toBe(expected);
  await commands.executeCommand(UndoCommand.id);
  expect(sheet?.getCellRaw(1, 0)?.f).toBeFalsy();
  expect(sheet?.getComposedCellStyle(1, 0).n?.pattern).toBe(own);
  close();
});
