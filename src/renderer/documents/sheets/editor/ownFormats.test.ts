import { BEFORE_CELL_EDIT, INTERCEPTOR_POINT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { InterceptorEffectEnum } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { editInOwnFormat } from './ownFormats.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test('opens cells without the color of a conditional format', () => {
  const bold = { bl: 1 };
  const { workbook, injector, close } = openTestWorkbook({ Costs: { cellData: { 0: { 0: { v: 'Tile', s: bold } } } } });
  editInOwnFormat(injector);
  const interceptors = injector.get(SheetInterceptorService);
  // Conditional formats are added to the displayed cells.
  interceptors.intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    priority: 10,
    effect: InterceptorEffectEnum.Style,
    handler: (cell, _location, next) => next({ ...cell, s: { ...bold, cl: { rgb: '#2f56ef' } } }),
  });
  const worksheet = workbook.getActiveSheet();
  const formats = [0, 1].map((col) => {
    const context = { workbook, worksheet, unitId: 'w', subUnitId: 'Costs', row: 0, col, origin: null };
    const open = interceptors.writeCellInterceptor.fetchThroughInterceptors(BEFORE_CELL_EDIT);
    return workbook.getStyles().getStyleByCell(open(worksheet.getCell(0, col), context));
  });
  // The second cell is empty.
  expect(formats).toEqual([bold, undefined]);
  close();
});
