// @vitest-environment jsdom
import {
  COPY_TYPE,
  IDefinedNamesService,
  type ISheetClipboardHook,
  ISheetClipboardService,
} from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, Injector, IUniverInstanceService, ObjectMatrix } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { keepCopiedTexts, keepCopiedValues } from './copiedValues.ts';

/** The formulas that the editor adds to the pasted cells. */
let pasted: string[] = [];

/** Copies a column of cells, and returns what other sheet documents receive. */
function copy(cells: ICellData[], { hiddenRow, copyType }: { hiddenRow?: number; copyType?: COPY_TYPE } = {}) {
  const formulas = cells.flatMap(({ f }, row) => (f ? [{ row, column: 0, f }] : []));
  const size = { rowCount: cells.length, columnCount: 1, origin: { row: 0, column: 0 } };
  const clipboard = {
    generateCopyContent: (...[, , , options]: Parameters<ISheetClipboardService['generateCopyContent']>) => ({
      html: `<table>${cells.map(({ v }) => `<tr><td>${v}</td></tr>`).join('')}</table>`,
      matrixFragment: new ObjectMatrix(Object.fromEntries(cells.map((cell, row) => [row, { 0: cell }]))),
      discreteRange: { rows: cells.map((_, row) => row), cols: [0] },
      ...(options?.copyType !== COPY_TYPE.CUT && { formulaClipboardPayload: JSON.stringify({ ...size, formulas }) }),
    }),
    _applyFormulaClipboardPayload(_cells: unknown, payload: string) {
      pasted = JSON.parse(payload).formulas.map(({ f }: ICellData) => f);
    },
  };
  const sheet = {
    getRowVisible: (row: number) => row !== hiddenRow,
    getRowHeight: () => 20,
    getColVisible: () => true,
    getColumnWidth: () => 80,
    getComposedCellStyle: () => ({}),
  };
  const names = { getDefinedNameMap: () => ({ id: { name: 'Rate' } }) };
  const injector = new Injector([
    [ISheetClipboardService, { useValue: clipboard as never }],
    [IUniverInstanceService, { useValue: { getUnit: () => ({ getSheetBySheetId: () => sheet }) } as never }],
    [IDefinedNamesService, { useValue: names as never }],
  ]);
  const onCutCopied = vi.fn();
  keepCopiedValues(injector, onCutCopied);
  const range = { startRow: 0, endRow: cells.length - 1, startColumn: 0, endColumn: 0 };
  const content = injector.get(ISheetClipboardService).generateCopyContent('workbook', 'sheet', range, { copyType });
  const payload = content?.formulaClipboardPayload ?? '{}';
  const paste = () => clipboard._applyFormulaClipboardPayload(new ObjectMatrix(), payload);
  return { ...JSON.parse(payload), paste, onCutCopied };
}

test.each([
  ['=A1*2', true],
  ['=A1&"Sold!"', true],
  ['=IF(A1,"Rate",Rates)', true],
  ['=시트1!E20', false],
  ["=SUM('내 시트'!A1:A4)", false],
  ['=A1*rate', false],
])('copies the formula %s to other documents: %s', (f, isCopied) => {
  const { formulas, cells } = copy([{ f, v: 12.345 }]);
  expect(formulas).toHaveLength(isCopied ? 1 : 0);
  expect(cells).toEqual([{ row: 0, column: 0, v: 12.345 }]);
});

test('copies the formulas of cells that are cut', () => {
  expect(copy([{ f: '=1+2', v: 3 }], { copyType: COPY_TYPE.CUT }).formulas).toMatchObject([{ f: '=1+2' }]);
});

test.each([
  [COPY_TYPE.CUT, 'offer', 1],
  [COPY_TYPE.CUT, 'costs', 0],
  [COPY_TYPE.COPY, 'offer', 0],
])('after %s in "costs", reports cells that stay there when pasted into "%s": %i', (copyType, sheet, reports) => {
  location.hash = '#/sheets?sheet=costs';
  const { paste, onCutCopied } = copy([{ v: 1 }], { copyType });
  location.hash = `#/sheets?sheet=${sheet}`;
  paste();
  expect(onCutCopied).toHaveBeenCalledTimes(reports);
});

test('copies the exact values beside a hidden row, and formulas that read only visible cells', () => {
  const copied = copy(
    [
      { v: 12.345 },
      { v: 700 },
      { f: '=A1*2', v: 24.69 },
      { f: '=A2*2', v: 1_400 },
      { f: '=SUM(A3:A4)', v: 1_424.69 },
      { f: '=A$3*2', v: 49.38 },
      { f: '=SUM(A1:A4)', v: 2_137.035 },
      { f: '=SUM(2:3)', v: 0 },
    ],
    { hiddenRow: 1 },
  );
  expect(copied).toMatchObject({ rowCount: 7, columnCount: 1 });
  expect(copied.formulas).toMatchObject([
    { row: 1, f: '=A1*2' },
    { row: 3, f: '=SUM(A2:A3)' },
  ]);
  expect(copied.cells.map(({ v }: ICellData) => v)).toEqual([12.345, 24.69, 1_400, 1_424.69, 49.38, 2_137.035, 0]);
});

test('pastes totals as values into other documents if the cells that they add up were not copied', () => {
  const total = { f: '=SUM(A1:A2)', v: 3 };
  for (const [sheet, cells, formulas] of [
    ['costs', [total], [total.f]],
    ['offer', [total], []],
    ['offer', [{ v: 1 }, { v: 2 }, total], [total.f]],
  ] as const) {
    location.hash = '#/sheets?sheet=costs';
    const { paste } = copy([...cells]);
    location.hash = `#/sheets?sheet=${sheet}`;
    paste();
    expect(pasted).toEqual(formulas);
  }
});

test('marks numbers and texts with digits for other programs', () => {
  const hooks: ISheetClipboardHook[] = [];
  const clipboard = { addClipboardHook: (hook: ISheetClipboardHook) => hooks.push(hook) };
  const cells: ICellData[] = [{ v: 12_500 }, { v: '₩12,500', t: CellValueType.NUMBER }, { v: '00123' }, { v: 'Oak' }];
  const sheet = { getCell: (row: number) => cells[row] };
  const injector = new Injector([
    [ISheetClipboardService, { useValue: clipboard as never }],
    [IUniverInstanceService, { useValue: { getUnit: () => ({ getSheetBySheetId: () => sheet }) } as never }],
  ]);
  keepCopiedTexts(injector);
  hooks[0]?.onBeforeCopy?.('workbook', 'sheet', {} as never, 'copy' as never);
  const styles = cells.map((_cell, row) => hooks[0]?.onCopyCellStyle?.(row, 0));
  expect(styles).toEqual([{ align: 'right' }, { align: 'right' }, { style: "mso-number-format:'\\@'" }, null]);
  // Without any content, the editor would copy the text of a formula whose result looks empty.
  cells.push({ f: '=IF(A1="","open","")', v: '' });
  const contents = cells.map((_cell, row) => hooks[0]?.onCopyCellContent?.(row, 0));
  expect(contents).toEqual(['', '', '', '', '<!---->']);
});
