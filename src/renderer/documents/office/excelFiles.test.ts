import type { Injector } from '@univerjs/presets';
import ExcelJS from 'exceljs';
import { expect, it } from 'vitest';
import { estimateAmountFormula, estimateSumFormula } from '../../../shared/pages/estimateAmounts.ts';
import { whenCalculated } from '../sheets/editor/calculation.ts';
import { openEditedWorkbook } from '../sheets/editor/testWorkbook.ts';
import { sheetSnapshotToXlsx } from '../sheets/export/sheetSnapshotToXlsx.ts';
import { estimateTemplate } from './excelFiles.ts';

it('calculates the amounts of an estimate from its rows', async () => {
  const book = new ExcelJS.Workbook();
  await book.xlsx.load((await sheetSnapshotToXlsx(estimateTemplate('2026-12-28'))).buffer as ArrayBuffer);
  const formulas: string[] = [];
  book.worksheets[0]?.eachRow((row) =>
    row.eachCell((cell) => cell.formula && formulas.push(`${cell.address} ${cell.formula}`)),
  );
  expect(formulas.slice(0, 2)).toEqual([7, 8].map((row) => `E${row} ${estimateAmountFormula(row).slice(1)}`));
  expect(formulas.slice(-3)).toEqual([
    `E22 ${estimateSumFormula(6, 22).slice(1)}`,
    'E23 ROUND(E22/10,0)',
    'E24 E22+E23',
  ]);
});

it('includes new items in the total, although their rows have no formula', async () => {
  const rows = Object.values(estimateTemplate().sheets.sheet1?.cellData ?? {});
  const values = rows.map((row) => Object.values(row ?? {}).map((cell) => cell?.f ?? (cell?.v as string) ?? null));
  let injector: Injector | undefined;
  // Without `addNewRowsToTotals`, formulas behave as in Excel.
  const { insertRow, write, value, close } = openEditedWorkbook({ Estimate: values }, (given) => {
    injector = given;
  });
  write(8, 0, [['Prepared', 2, '', 50]]);
  for (const [row, item] of [
    [21, ['Last', null, '', null, 100]],
    [10, ['Discount', null, '', -7]],
    [10, ['Note', 'by hand', '', 'on request']],
    [10, ['Oak', 3, 'm2', 1000]],
    [6, ['First', 1.5, '', 333]],
  ] as const) {
    await insertRow(row);
    write(row, 0, [[...item]]);
  }
  if (injector) await whenCalculated(injector);
  expect([26, 27, 28].map((row) => value(row, 4))).toEqual([3693, 369, 4062]);
  close();
});
