// @vitest-environment jsdom
import { SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Worksheet } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { openTestWorkbook } from './testWorkbook.ts';
import { readTypedCells } from './typedCells.ts';

const formatted = (text: string) => ({ id: 'd', documentStyle: {}, body: { dataStream: `${text}\r\n` } });

const EMPTY_PERCENT: ICellData = { s: { n: { pattern: '0%' } } };
const PRICE: ICellData = { s: { n: { pattern: '₩#,##0' } } };
const PERCENT: ICellData = { ...EMPTY_PERCENT, v: 0.1, t: CellValueType.NUMBER };

test.each<[string, ICellData, ICellData, ICellData]>([
  ['an amount', { v: '△5,000원' }, {}, { v: '₩-5,000' }],
  ['a percentage', { v: '10' }, EMPTY_PERCENT, { v: 0.1, t: CellValueType.NUMBER }],
  ['a percentage below 1', { v: '0.5' }, EMPTY_PERCENT, { v: 0.005, t: CellValueType.NUMBER }],
  ['a negative percentage over another', { v: '-0.5' }, PERCENT, { v: -0.005, t: CellValueType.NUMBER }],
  ['a price without its currency', { v: '1,200' }, PRICE, { v: 1200, t: CellValueType.NUMBER }],
  [
    'a price in another currency',
    { v: '$1,200' },
    PRICE,
    { v: 1200, t: CellValueType.NUMBER, s: { n: { pattern: '$#,##0' } } },
  ],
  ['an article number', { v: '007' }, {}, { v: '007', t: CellValueType.FORCE_STRING }],
  ['a text with an apostrophe', { v: '12-3-4', t: CellValueType.FORCE_STRING }, {}, { v: '12-3-4', t: 4 }],
  ['a text over a percentage', { p: formatted('3 EA%') }, PERCENT, { v: '3 EA' }],
  [
    'an amount over a percentage',
    { p: formatted('1,250,000원%') },
    PERCENT,
    { v: 1_250_000, t: CellValueType.NUMBER, ...PRICE },
  ],
  ['a typed range of percentages', { v: '5~10%' }, EMPTY_PERCENT, { v: '5~10%' }],
  ['a formula that begins with a sign', { v: '+A1+$B$2*1.1' }, {}, { v: null, f: '=+A1+$B$2*1.1' }],
  ['a negative function', { v: '-SUM(A1:A3)' }, {}, { v: null, f: '=-SUM(A1:A3)' }],
  ['a phone number', { v: '+82-10-1234-5678' }, {}, { v: '+82-10-1234-5678' }],
  ['a word with a note', { v: '-LED(3000K)' }, {}, { v: '-LED(3000K)' }],
  ['a line of a list', { v: '- A1 용지' }, {}, { v: '- A1 용지' }],
  ['a percentage over another', { v: '12.5%' }, PERCENT, { v: 0.125, t: CellValueType.NUMBER }],
])('prepares %s for the editor', (_name, typed, replaced, stored) => {
  const { workbook, injector, close } = openTestWorkbook({ tab: { cellData: { 0: { 0: replaced } } } });
  readTypedCells(injector, 'ko');
  const sheet = workbook.getActiveSheet() as Worksheet;
  // Without null, the cell would keep and show the formatted text that is replaced.
  expect(injector.get(SheetInterceptorService).onWriteCell(workbook, sheet, 0, 0, typed)).toEqual({
    ...stored,
    p: null,
  });
  close();
});
