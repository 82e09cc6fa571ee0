/** Reads "10" as 10% in cells with a percent format, as Excel does. In empty cells, the editor would store 1000%. */
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

/** Runs before the editor converts the text, which has priority 0. */
const BEFORE_EDITOR = 1;

export function readPercentInput(injector: Injector): void {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_EDITOR,
    handler(cell, { worksheet, row, col }, next) {
      const isPercent = worksheet.getComposedCellStyle(row, col).n?.pattern.includes('%');
      const isText = cell?.t !== undefined;
      return next(isPercent && !isText && isPercentage(cell?.v) ? { ...cell, v: `${cell?.v}%` } : cell);
    },
  });
}

/** Excel reads both 10 and 0.1 as 10%. */
function isPercentage(text: unknown): boolean {
  return typeof text === 'string' && /^\s*[-+]?\d+(?:\.\d*)?$/.test(text) && Math.abs(Number(text)) >= 1;
}
