import {
  INTERCEPTOR_POINT,
  InsertColBeforeCommand,
  InsertRangeMoveDownCommand,
  InsertRowAfterCommand,
  SheetInterceptorService,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { InterceptorEffectEnum } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { keepHighlightsOutOfInsertedCells } from './insertedCells.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['a row', InsertRowAfterCommand, [2, 1]],
  ['a column', InsertColBeforeCommand, [1, 1]],
  ['a cell', InsertRangeMoveDownCommand, [1, 1]],
] as const)(
  'gives %s the stored format of its neighbors, without a highlight',
  async (_name, command, [row, column]) => {
    const price = { v: 5, s: { bl: 1, n: { pattern: '#,##0' } } };
    const cellData = { 1: { 0: price, 1: price }, 2: { 0: price, 1: price } };
    const { workbook, injector, commands, close } = openTestWorkbook({ Estimate: { cellData } });
    keepHighlightsOutOfInsertedCells(injector);
    // Conditional formats are added to the displayed cells.
    const sheet = workbook.getActiveSheet();
    injector.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
      priority: 10,
      effect: InterceptorEffectEnum.Style,
      handler: (cell, _location, next) => next(cell && { ...cell, s: { ...price.s, bg: { rgb: '#ff0000' } } }),
    });
    const range = { startRow: 1, endRow: 1, startColumn: 1, endColumn: 1 };
    injector.get(SheetsSelectionsService).setSelections([{ range, primary: null, style: null }]);
    await commands.executeCommand(command.id, { value: 1, range });
    const inserted = sheet.getCellRaw(row, column);
    expect(inserted?.v).toBeUndefined();
    expect(workbook.getStyles().getStyleByCell(inserted)).toEqual(price.s);
    close();
  },
);

test.each<[string, (number | string)[], pattern: string | undefined]>([
  ['a discount below the quantities', [3, 5, '%'], undefined],
  ['a discount above a quantity', ['Quantity', '%', 3], undefined],
  ['shares', ['%', '%'], '0%'],
  ['the first share', ['Share', '%'], '0%'],
])('gives a row below %s the number format of the items', async (_name, values, pattern) => {
  const percentage = { v: 0.1, s: { bl: 1, n: { pattern: '0%' } } };
  const cellData = Object.fromEntries(values.map((v, row) => [row, { 0: v === '%' ? percentage : { v } }]));
  const { workbook, injector, commands, close } = openTestWorkbook({ Estimate: { cellData } });
  keepHighlightsOutOfInsertedCells(injector);
  const row = values.lastIndexOf('%');
  const range = { startRow: row, endRow: row, startColumn: 0, endColumn: 0 };
  injector.get(SheetsSelectionsService).setSelections([{ range, primary: null, style: null }]);
  await commands.executeCommand(InsertRowAfterCommand.id, { value: 1, range });
  const style = workbook.getStyles().getStyleByCell(workbook.getActiveSheet().getCellRaw(row + 1, 0));
  expect([style?.bl, style?.n?.pattern]).toEqual([1, pattern]);
  close();
});
