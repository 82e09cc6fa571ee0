// @vitest-environment jsdom
import {
  COPY_TYPE,
  deserializeRangeWithSheet,
  type ISheetClipboardHook,
  ISheetClipboardService,
} from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, Injector, IUniverInstanceService, ObjectMatrix } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { keepFormatOfPastedLines, pasteIntoMergedCells, readPastedCells } from './pastedCells.ts';
import { separateLines, TEXT_MARK } from './pastedLines.ts';

const NUMBER = CellValueType.NUMBER;
const TEXT_FORMAT = { n: { pattern: '@@@' } };

/** Pastes into C5, whose cell has the format. Returns what is written over the editor's own result. */
function startEditor(pattern?: string) {
  const addClipboardHook = vi.fn<(hook: ISheetClipboardHook) => void>();
  const sheet = { getComposedCellStyle: () => ({ n: pattern && { pattern } }) };
  const injector = new Injector([
    [ISheetClipboardService, { useValue: { addClipboardHook } as never }],
    [IUniverInstanceService, { useValue: { getUnit: () => ({ getSheetBySheetId: () => sheet }) } as never }],
  ]);
  readPastedCells(injector, 'ko');
  const hook = addClipboardHook.mock.calls[0]?.[0];
  const target = { unitId: 'workbook', subUnitId: 'sheet', range: { rows: [4], cols: [2] } };
  const written = (changes: ReturnType<NonNullable<ISheetClipboardHook['onPasteCells']>> | undefined) =>
    changes?.redos.map(
      ({ params }) => (params as { cellValue: Record<number, Record<number, ICellData>> }).cellValue[4]?.[2],
    );
  return {
    paste(cell: ICellData, pasteType = 'default-paste') {
      return written(hook?.onPasteCells?.(null, target, new ObjectMatrix({ 0: { 0: cell } }), { pasteType } as never));
    },
    pasteText: (text: string) => written(hook?.onPastePlainText?.(target, text, {} as never)),
  };
}

test.each([
  ['default-paste', undefined, [{ v: -5, t: NUMBER }]],
  ['default-paste', '@@@', [{ v: '△5', t: CellValueType.STRING, s: TEXT_FORMAT }]],
  ['special-paste-format', undefined, []],
  ['special-paste-col-width', undefined, []],
])('pastes "△5" with %s into a cell with format %s', (pasteType, pattern, cells) => {
  expect(startEditor(pattern).paste({ v: '△5' }, pasteType)).toEqual(cells);
});

test.each([
  ['the format of the date that the editor has read in the item "1-1"', '1-1', '1-1'],
  ['the mark of a text cell', `${TEXT_MARK}1/2`, '1/2'],
])('removes %s', (_name, copied, v) => {
  expect(startEditor().paste({ v: copied })).toEqual([{ v, t: CellValueType.FORCE_STRING, s: { n: null } }]);
});

test.each([
  ['5,000', 5_000],
  ['', null],
])('pastes the amount "%s" of an estimate without its formula if only values are pasted', (amount, v) => {
  const html = `<div class="page-estimate"><table><tbody><tr><td data-column="a">${amount}</td></tr></tbody></table></div>`;
  const { body } = new DOMParser().parseFromString(separateLines(html), 'text/html');
  const [cell] = startEditor().paste({ v: body.textContent }, 'special-paste-value') ?? [];
  expect([cell?.v, cell?.f]).toEqual([v, undefined]);
});

const google = (value: string) => `data-sheets-value="{&quot;1&quot;:3,&quot;3&quot;:${value}}"`;

test.each([
  [google('12.34'), '12.3', 12.34, '0.0'],
  [google('-1234.5'), '-₩1,235', -1234.5, '₩#,##0'],
  [google('0.1234'), '12%', 0.1234, '0%'],
  ['sdval="33.3333333333333" sdnum="1042;0;0"', '33', 33.3333333333333, '0'],
  [google('0.30000000000000004'), '0.3', 0.3, undefined],
  [google('1234567'), '1,235', 1235, '#,##0'],
  [google('46027'), '2026-01-05', 46_027, 'yyyy-mm-dd'],
  [google('1200'), '1.2K', '1.2K', undefined],
])('reads the exact number of a cell with %s that shows %s', (attributes, shown, v, pattern) => {
  const html = separateLines(`<table><tr><td ${attributes}>${shown}</td></tr></table>`);
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const [cell] = startEditor().paste({ v: body.textContent }) ?? [];
  expect([cell?.v, cell?.s]).toEqual([v, pattern && { n: { pattern } }]);
});

test.each([
  ['2027-01-05', '@@@', [{ v: '2027-01-05', t: CellValueType.STRING, s: TEXT_FORMAT, p: null }]],
  ['△5', '#,##0', [{ v: -5, t: NUMBER, p: null }]],
  ['10', '0%', [{ v: 0.1, t: NUMBER, p: null }]],
  ['Oak', undefined, [{ v: 'Oak', p: null }]],
  ['=A1', '@@@', []],
])('pastes the text "%s" into a cell with format %s', (text, pattern, cells) => {
  expect(startEditor(pattern).pasteText(text)).toEqual(cells);
});

const LINK = { customRanges: [{ startIndex: 0, endIndex: 2 }] };

test.each([
  ['reads an amount whose sign has another font', '₩80,000', {}, [expect.objectContaining({ v: 80_000, p: null })]],
  ['reads an amount above an empty line', '80,000\r', {}, [expect.objectContaining({ v: 80_000, p: null })]],
  ['empties a cell with only a line break', '\r', {}, [{ v: null, t: null, p: null }]],
  ['empties a cell with only the space of Korean Excel', '\u3000', {}, [{ v: null, t: null, p: null }]],
  ['reads a price that is a link', '15,000원', LINK, [expect.objectContaining({ v: 15_000, p: null })]],
  ['keeps the link of an item number', '1-1', LINK, []],
  ['keeps two lines with numbers', '1\r2', {}, []],
])('%s', (_name, text, body, cells) => {
  const p = { id: 'd', documentStyle: {}, body: { dataStream: `${text}\r\n`, ...body } };
  expect(startEditor().paste({ v: text, p: p as ICellData['p'] })).toEqual(cells);
});

test.each([
  ['gives a copied cell the size of the merged one', COPY_TYPE.COPY, 'A1:C2', { v: 7, rowSpan: 2, colSpan: 3 }],
  ['keeps a copied cell small beside other selected cells', COPY_TYPE.COPY, 'A1:C3', { v: 7 }],
  ['keeps a cell that is cut small', COPY_TYPE.CUT, 'A1:C2', { v: 7 }],
])('%s', (_name, copyType, selected, pasted) => {
  const merged = deserializeRangeWithSheet('A1:C2').range;
  const target = { unitId: 'workbook', subUnitId: 'sheet', range: deserializeRangeWithSheet(selected).range };
  const cells = new ObjectMatrix<ICellData>({ 0: { 0: { v: 7 } } });
  const clipboard = {
    copyContentCache: () => ({ get: () => ({ copyType }) }),
    _getPastedRange: () => null,
    _pasteInternal: (_copyId: string) => (clipboard._getPastedRange as (...all: unknown[]) => null)(cells, target),
  };
  const sheet = { getMergedCell: () => merged };
  pasteIntoMergedCells(
    new Injector([
      [ISheetClipboardService, { useValue: clipboard as never }],
      [IUniverInstanceService, { useValue: { getUnit: () => ({ getSheetBySheetId: () => sheet }) } as never }],
    ]),
  );
  clipboard._pasteInternal('copied');
  expect(cells.getValue(0, 0)).toEqual(pasted);
});

test('lets cells keep their format when lines of plain text are pasted, but not when a table is', async () => {
  const pasteTypes: string[] = [];
  const clipboard = {
    _pastePlainText: async (_text: string) => clipboard._pasteHTML('<table>', 'default-paste'),
    _pasteHTML: async (_html: string, pasteType: string) => pasteTypes.push(pasteType),
  };
  keepFormatOfPastedLines(new Injector([[ISheetClipboardService, { useValue: clipboard as never }]]));
  await clipboard._pastePlainText('5\n7');
  await clipboard._pasteHTML('<table>', 'default-paste');
  expect(pasteTypes).toEqual(['special-paste-value', 'default-paste']);
});
