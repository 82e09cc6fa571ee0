/**
 * Opens cells in their own format. Otherwise, the editor would store the color of a conditional format with the typed text,
 * and it would stay when the values change.
 */
import { BEFORE_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

export function editInOwnFormat(injector: Injector): void {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(BEFORE_CELL_EDIT, {
    // Some of the editor's own changes skip those that follow.
    priority: 1,
    handler: (cell, { worksheet, row, col }, next) => next(cell && { ...cell, s: worksheet.getCellRaw(row, col)?.s }),
  });
}
