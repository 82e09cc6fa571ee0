import ExcelJS from 'exceljs';
import { expect, it } from 'vitest';
import { estimateAmountFormula } from '../../../shared/pages/estimateAmounts.ts';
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
  expect(formulas.slice(-3)).toEqual(['E22 SUM(E7:E21)', 'E23 ROUND(E22/10,0)', 'E24 E22+E23']);
});
