/**
 * Keeps the zeros of article and telephone numbers such as "00123", whether they are typed or pasted. The editor itself
 * would store them as the number 123.
 */
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Injector } from '@univerjs/presets';
import { convertPastedCells } from './pastedCells.ts';

/** Runs before the editor converts the text, which has priority 0. */
const BEFORE_EDITOR = 1;

const hasLeadingZeros = (text: unknown): text is string => typeof text === 'string' && /^0\d+$/.test(text.trim());

const asText = (text: string): ICellData => ({ v: text.trim(), t: CellValueType.FORCE_STRING });

export function keepLeadingZeros(injector: Injector): void {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_EDITOR,
    handler: (cell, _context, next) => next(hasLeadingZeros(cell?.v) ? { ...cell, ...asText(cell.v) } : cell),
  });

  convertPastedCells(injector, 'keep-leading-zeros', (text) => (hasLeadingZeros(text) ? asText(text) : null));
}
