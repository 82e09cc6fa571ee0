import type { ICellData } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { replaceShownTexts } from './replaceCells.ts';
import { openSearchedWorkbook } from './testSearch.ts';

const number = (v: number, pattern: string): ICellData => ({ v, t: 2, s: { n: { pattern } } });

test.each<[string, ICellData, string, string, string | number | undefined, number?]>([
  ['a number', { v: 300, t: 2 }, '300', '320', 320],
  ['a formula', { v: 300, t: 2, f: '=A2*1' }, '300', '320', 300],
  ['a filled-down formula', { v: 300, t: 2, si: 'x' }, '300', '320', 300],
  ['an amount', number(99_000, '#,##0'), '99,000', '101,000', '101,000'],
  ['an amount, without separators', number(99_000, '"₩"#,##0'), '99000', '101000', '₩101,000'],
  ['a part of an amount across its separator', number(1_202_500, '#,##0'), '2025', '2026', '1,202,500'],
  ['the separator of an amount', number(99_000, '#,##0'), ',', '.', '99,000'],
  ['the separators of a date', number(46_037, 'yyyy-mm-dd'), '-', '', '2026-01-15'],
  ['a part of a rounded amount', number(12_345.67, '#,##0'), '12,', '13,', '13,346', 13_345.67],
  ['a rounded amount', number(12_345.67, '#,##0'), '12346', '13000', '13,000', 13_000],
  ['the minus sign of a rounded amount', number(-12_345.67, '#,##0'), '-12,', '12,', '12,346', 12_345.67],
  ['a date', number(46_037, 'yyyy-mm-dd'), '2026-01-15', '2026-01-17', '2026-01-17'],
  ['an amount, by a percentage', number(10, '#,##0'), '10', '10%', '10%'],
  ['an amount, by a text', number(99_000, '#,##0'), '99,000', 'TBD', 'TBD'],
  ['an amount, by nothing', number(99_000, '#,##0'), '99,000', '', undefined],
  ['a date whose year is hidden', number(40_000, 'm"월" d"일"'), '6', '7', '7월 6일'],
  ['a text, by an amount', { v: 'TBD', t: 1 }, 'TBD', '1,250,000', '1,250,000', 1_250_000],
  ['a part of a text', { v: 'Oak 2', t: 1 }, 'Oak', 'Ash', 'Ash 2'],
  ['a number with a unit', number(5, '0" pcs"'), '5', '6', '6 pcs'],
  ['a negative amount in parentheses', number(-5, '#,##0;(#,##0)'), '5', '6', '(6)', -6],
  ['a number with zeros in front', number(7, '000'), '7', '8', '008', 8],
  ['a percentage after a text', number(1.5, '"VAT "0%'), '1', '2', 'VAT 250%', 2.5],
])('replaces text in %s', async (_case, cell, searched, replacement, expected, stored) => {
  // The editor only replaces text if a cell is selected.
  const firstCell = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 };
  const { injector, service, sheet, find, close } = openSearchedWorkbook({ 0: { 0: cell } }, firstCell);
  replaceShownTexts(injector, 'ko');

  await find(searched);
  service.changeReplaceString(replacement);
  await service.replaceAll();
  expect(sheet.getCell(0, 0)?.v).toBe(expected);
  if (stored) expect(sheet.getCellRaw(0, 0)?.v).toBe(stored);
  close();
});
