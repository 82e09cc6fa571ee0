import { BEFORE_CELL_EDIT, SetNumfmtCommand, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, numfmt } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { correctNumberFormats } from './numberFormats.ts';
import { openTestWorkbook } from './testWorkbook.ts';

function openFormattedWorkbook(cells: { v: string | number; f?: string; t?: CellValueType }[]) {
  const cellData = {
    0: Object.fromEntries(cells.map((cell, column) => [column, { t: CellValueType.STRING, ...cell }])),
  };
  const opened = openTestWorkbook({ Estimate: { cellData } });
  opened.commands.registerCommand(SetNumfmtCommand);
  correctNumberFormats(opened.injector, () => {});
  return {
    ...opened,
    format: (pattern?: string, type?: string) =>
      opened.commands.syncExecuteCommand(SetNumfmtCommand.id, {
        values: cells.map((_, col) => ({ row: 0, col, pattern, type })),
      }),
    cell: (column: number) => opened.workbook.getActiveSheet().getCellRaw(0, column),
  };
}

test('keeps texts whose digits would change as numbers when their format becomes "General"', () => {
  const texts = ['01012345678', '1.10', '1234567890123456', 'Door'];
  const workbook = openFormattedWorkbook([
    ...texts.map((v) => ({ v })),
    { v: '007', f: '=TEXT(7,"000")' },
    { v: '45000' },
  ]);
  workbook.format();
  const values = [0, 1, 2, 3, 4, 5].map((column) => workbook.cell(column)?.v);
  expect(values).toEqual([...texts, '007', 45_000]);
  workbook.close();
});

test.each([
  ['"₩"#,##0;[Red]"₩"#,##0', 'currency', '-₩5,000'],
  ['#,##0.00;[Red]#,##0.00', 'grouped', '-5,000.00'],
  ['"₩"#,##0.00_);"₩"#,##0.00', 'currency', '-₩5,000'],
  ['"₩"#,##0.00_);[Red]("₩"#,##0.00)', 'currency', '(₩5,000)'],
])('shows that amounts in the format %s are negative', (pattern, type, shown) => {
  const workbook = openFormattedWorkbook([{ v: -5_000 }]);
  workbook.format(pattern, type);
  const style = workbook.workbook.getStyles().getStyleByCell(workbook.cell(0));
  expect(numfmt.format(style?.n?.pattern ?? '', -5_000)).toBe(shown);
  workbook.close();
});

test('lets users edit the number of a cell without the unit that its format adds', () => {
  const { workbook, injector, close } = openFormattedWorkbook([{ v: 12, t: CellValueType.NUMBER }, { v: '3평' }]);
  const worksheet = workbook.getActiveSheet();
  const { writeCellInterceptor } = injector.get(SheetInterceptorService);
  const edited = ['12평', '3평'].map((v, col) => {
    const context = { workbook, worksheet, unitId: 'w', subUnitId: 'Estimate', row: 0, col, origin: null };
    return writeCellInterceptor.fetchThroughInterceptors(BEFORE_CELL_EDIT)({ v }, context)?.v;
  });
  expect(edited).toEqual([12, '3평']);
  close();
});
