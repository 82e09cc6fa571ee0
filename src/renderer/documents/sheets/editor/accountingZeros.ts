/**
 * Reads the zeros of pasted accounting formats, which Excel shows as a dash between spaces. The editor would store the dash
 * as text, so formulas with an amount of zero would result in #VALUE!.
 */
import { CellValueType, type ICellData, type Injector } from '@univerjs/presets';
import { convertPastedCells } from './pastedCells.ts';

/** A dash without spaces is a text that somebody has typed. */
const ACCOUNTING_ZERO = /^\s+([₩\\￦$€£¥]?)\s*-\s+$/;

export function readAccountingZeros(injector: Injector): void {
  convertPastedCells(injector, 'accounting-zeros', (text, keepsFormat) => {
    const zero = accountingZero(text);
    return zero && keepsFormat ? { v: zero.v, t: zero.t } : zero;
  });
}

export function accountingZero(text: string): ICellData | null {
  const [match, currency] = ACCOUNTING_ZERO.exec(text) ?? [];
  if (!match) return null;
  // Korean computers often write the won sign as a backslash.
  const sign = currency?.replace(/[\\￦]/, '₩');
  const number = `${sign && `"${sign}"`}#,##0`;
  return { v: 0, t: CellValueType.NUMBER, s: { n: { pattern: `${number};-${number};"-"` } } };
}
