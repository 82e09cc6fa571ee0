// @vitest-environment jsdom
import {
  type ISheetClipboardHook,
  ISheetClipboardService,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  getNumfmtParseValueFilter,
  type ICellData,
  Injector,
  IUniverInstanceService,
  ObjectMatrix,
} from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { readKoreanInput, withCommonForms } from './koreanInput.ts';

const day = (year: number, month: number, date: number) => Date.UTC(year, month - 1, date) / 86_400_000 + 25_569;
const THIS_YEAR = new Date().getFullYear();

test.each<[string, number | undefined, language?: 'en']>([
  ['26/12/29', day(2026, 12, 29)],
  ['27-01-05', day(2027, 1, 5)],
  [`${THIS_YEAR % 100}.1.5`, day(THIS_YEAR, 1, 5)],
  ['15. 3. 2.', day(2015, 3, 2)],
  ['98-05-12', day(1998, 5, 12)],
  ['10.1.2', undefined],
  ['12/25/27', day(2027, 12, 25)],
  ['10/11/26', day(2010, 11, 26)],
  ['10/11/26', day(2026, 10, 11), 'en'],
  ['5/6/2027', day(2027, 5, 6)],
  ['2027-01-05', day(2027, 1, 5)],
  ['26-13-45', undefined],
  ['\\1,250,000', 1_250_000],
  ['-￦1,250,000', -1_250_000],
  ['-₩5,000 ', -5000],
  ['-₩     5,000 ', -5000],
  ['-     5,000 ', -5000],
  ['₩     5,000 ', 5000],
  [' \\     5,000 ', 5000],
  ['-\\     5,000 ', -5000],
  ['-$1,250.50', -1250.5],
  ['△500,000', -500_000],
  ['△     500,000 ', -500_000],
  ['△ 창호', undefined],
  ['1,250,000원', 1_250_000],
  ['△ 500,000 원', -500_000],
  ['₩3,000원/개', undefined],
  ['2026년 12월 29일', day(2026, 12, 29)],
  ['26년 1월 5일', day(2026, 1, 5)],
  ['12월 29일', day(THIS_YEAR, 12, 29)],
  ['26년 2월 30일', undefined],
  ['\\\\NAS\\2027', undefined],
])('reads "%s" as %s', (text, value, language = 'ko' as never) => {
  expect(getNumfmtParseValueFilter(withCommonForms(text, language), { locale: language })?.v).toBe(value);
});

function startEditor(pattern?: string) {
  const intercept = vi.fn();
  const addClipboardHook = vi.fn<(hook: ISheetClipboardHook) => void>();
  const sheet = { getComposedCellStyle: () => ({ n: pattern && { pattern } }) };
  const injector = new Injector([
    [SheetInterceptorService, { useValue: { writeCellInterceptor: { intercept } } as never }],
    [ISheetClipboardService, { useValue: { addClipboardHook } as never }],
    [IUniverInstanceService, { useValue: { getUnit: () => ({ getSheetBySheetId: () => sheet }) } as never }],
  ]);
  readKoreanInput(injector, 'ko');
  const target = { unitId: 'workbook', subUnitId: 'sheet', range: { rows: [4], cols: [2] } };
  return {
    type: (cell: ICellData): ICellData => intercept.mock.calls[0]?.[1].handler(cell, {}, (next: ICellData) => next),
    paste(text: string, pasteType: string, p?: ICellData['p']) {
      const cells = new ObjectMatrix({ 0: { 0: { v: text, p } } });
      const hook = addClipboardHook.mock.calls[0]?.[0];
      const changes = hook?.onPasteCells?.(null, target, cells, { pasteType } as never);
      return changes?.redos.map(({ params }) => (params as { cellValue: unknown }).cellValue);
    },
    pasteText(text: string) {
      const changes = addClipboardHook.mock.calls[0]?.[0].onPastePlainText?.(target, text, {} as never);
      return changes?.redos.map(({ params }) => (params as { cellValue: unknown }).cellValue);
    },
  };
}

test.each([
  [undefined, '2012-3-4'],
  [CellValueType.STRING, '12-3-4'],
  [CellValueType.FORCE_STRING, '12-3-4'],
])('reads typed "12-3-4" with cell type %s as "%s"', (t, v) => {
  expect(startEditor().type({ v: '12-3-4', t })).toEqual({ v, t });
});

test.each([
  ['default-paste', undefined, [{ 4: { 2: { v: -5, t: CellValueType.NUMBER } } }]],
  ['default-paste', '@@@', [{ 4: { 2: { v: '△5', t: CellValueType.STRING, s: { n: { pattern: '@@@' } } } } }]],
  ['special-paste-format', undefined, []],
  ['special-paste-col-width', undefined, []],
])('pastes "△5" with %s into a cell with format %s', (pasteType, pattern, changes) => {
  expect(startEditor(pattern).paste('△5', pasteType)).toEqual(changes);
});

test.each([
  ['2027-01-05', '@@@', [{ 4: { 2: { v: '2027-01-05', t: CellValueType.STRING, s: { n: { pattern: '@@@' } } } } }]],
  ['2027-01-05', undefined, []],
  ['=A1', '@@@', []],
])('pastes the text "%s" into a cell with format %s', (text, pattern, changes) => {
  expect(startEditor(pattern).pasteText(text)).toEqual(changes);
});

test.each([
  [
    'reads an amount whose sign has another font',
    {},
    [{ 4: { 2: { v: 80_000, t: 2, p: null, s: expect.anything() } } }],
  ],
  ['keeps the link of a number', { customRanges: [{ startIndex: 0, endIndex: 6 }] }, []],
  ['keeps two lines with numbers', { dataStream: '1\r2\r\n' }, []],
])('%s', (_name, body, changes) => {
  const p = { id: 'd', documentStyle: {}, body: { dataStream: '₩80,000\r\n', ...body } };
  expect(startEditor().paste(p.body.dataStream.slice(0, -2), 'default-paste', p as ICellData['p'])).toEqual(changes);
});
