/**
 * Keeps the zeros of article and telephone numbers such as "00123", whether they are typed or pasted. The editor itself
 * would store them as the number 123.
 */
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Injector } from '@univerjs/presets';
import { convertPastedCells } from './pastedCells.ts';

/** Runs before the editor converts the text, which has priority 0. */
const BEFORE_EDITOR = 1;

export const hasLeadingZeros = (text: unknown): text is string =>
  typeof text === 'string' && /^0\d+$/.test(text.trim());

export const asText = (text: string): ICellData => ({ v: text.trim(), t: CellValueType.FORCE_STRING });

export function keepLeadingZeros(injector: Injector): void {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_EDITOR,
    handler(cell, { worksheet, row, col }, next) {
      if (hasLeadingZeros(cell?.v)) return next({ ...cell, ...asText(cell.v) });
      // An edited cell keeps its type. A sum would leave out the price that replaces an article number.
      const wasKept = hasLeadingZeros(worksheet.getCellRaw(row, col)?.v);
      return next(cell && wasKept ? { ...cell, t: undefined } : cell);
    },
  });

  convertPastedCells(injector, 'keep-leading-zeros', (text) => (hasLeadingZeros(text) ? asText(text) : null));
}
