// @vitest-environment jsdom
import { SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Worksheet } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { openTestWorkbook } from './testWorkbook.ts';
import { readTypedCells } from './typedCells.ts';

const formatted = (text: string) => ({ id: 'd', documentStyle: {}, body: { dataStream: `${text}\r\n` } });

test.each<[string, ICellData, string | undefined, ICellData]>([
  ['an amount', { v: '△5,000원' }, undefined, { v: '₩-5,000' }],
  ['a percentage', { v: '10' }, '0%', { v: '10%' }],
  ['an article number', { v: '007' }, undefined, { v: '007', t: CellValueType.FORCE_STRING }],
  ['a text with an apostrophe', { v: '12-3-4', t: CellValueType.FORCE_STRING }, undefined, { v: '12-3-4', t: 4 }],
  ['a text over a percentage', { p: formatted('3 EA%') }, '0%', { v: '3 EA' }],
  ['an amount over a percentage', { p: formatted('1,250,000원%') }, '0%', { v: '₩1,250,000' }],
  ['a percentage over another', { v: '12.5%' }, '0%', { v: '12.5%' }],
])('prepares %s for the editor', (_name, typed, pattern, stored) => {
  const { workbook, injector, close } = openTestWorkbook({
    tab: { cellData: { 0: { 0: { s: pattern ? { n: { pattern } } : null } } } },
  });
  readTypedCells(injector, 'ko');
  const sheet = workbook.getActiveSheet() as Worksheet;
  // Without null, the cell would keep and show the formatted text that is replaced.
  expect(injector.get(SheetInterceptorService).onWriteCell(workbook, sheet, 0, 0, typed)).toEqual({
    ...stored,
    p: null,
  });
  close();
});
