// @vitest-environment jsdom
import { SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { ITextRun, Worksheet } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { keepPlainTexts } from './plainTexts.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const COLOR = { cl: { rgb: '#1B1C1F' } };
const SIZE = { fs: 10 };

test.each<[string, string, ITextRun['ts'], object]>([
  ['as plain text', '△500,000', { ...COLOR, ...SIZE }, { v: '△500,000', p: null, s: COLOR }],
  ['without the line break that Excel copies', '500,000\r', { ...COLOR, ...SIZE }, { v: '500,000', p: null, s: COLOR }],
  ['with its bold letters', '△500,000', { ...COLOR, ...SIZE, bl: 1 }, {}],
  ['with its lines', 'Oak\rmatte', { ...COLOR, ...SIZE }, {}],
])('stores a text that is typed into a cell with a font size %s', (_name, text, ts, changes) => {
  const { workbook, injector, close } = openTestWorkbook({ tab: {} });
  keepPlainTexts(injector);
  const textRuns = [
    { st: 0, ed: 1, ts: COLOR },
    { st: 1, ed: text.length, ts },
  ];
  const cell = {
    s: 'small',
    p: { id: 'd', documentStyle: { textStyle: SIZE }, body: { dataStream: `${text}\r\n`, textRuns } },
  };
  const stored = injector
    .get(SheetInterceptorService)
    .onWriteCell(workbook, workbook.getActiveSheet() as Worksheet, 0, 0, cell);
  expect(stored).toEqual({ ...cell, ...changes });
  close();
});

test('stores a text without formats as plain text after a part of it was replaced', () => {
  const { workbook, injector, close } = openTestWorkbook({ tab: {} });
  keepPlainTexts(injector);
  const body = { dataStream: '△500,000\r\n', textRuns: [{ st: 1, ed: 4, ts: COLOR }] };
  const stored = injector
    .get(SheetInterceptorService)
    .onWriteCell(workbook, workbook.getActiveSheet() as Worksheet, 0, 0, { p: { id: 'd', documentStyle: {}, body } });
  expect(stored).toMatchObject({ v: '△500,000', p: null });
  close();
});

test('removes the format of a link when another text replaces it', () => {
  const format = { ...SIZE, ul: { s: 1 }, cl: { rgb: '#0563c1' } };
  const body = { dataStream: 'Oak\r\n', customRanges: [{ startIndex: 0, endIndex: 2, rangeId: 'link', rangeType: 0 }] };
  const link = { s: format, p: { id: 'd', documentStyle: {}, body } };
  const { workbook, injector, close } = openTestWorkbook({ tab: { cellData: { 0: { 0: link, 1: { s: format } } } } });
  keepPlainTexts(injector);
  const write = (column: number) =>
    injector
      .get(SheetInterceptorService)
      .onWriteCell(workbook, workbook.getActiveSheet() as Worksheet, 0, column, { v: 'Tile', s: SIZE });
  expect([0, 1].map((column) => write(column)?.s)).toEqual([{ ...SIZE, ul: null, cl: null }, SIZE]);
  close();
});
