/** Keeps the last zero of pasted item numbers and prices. Without a format, the item "1.10" would be shown as 1.1. */
import { CellValueType, type ICellData, type Injector } from '@univerjs/presets';
import { convertPastedCells } from './pastedCells.ts';

/** The editor keeps numbers with more than 15 digits as text. */
const ENDS_IN_ZERO = /^-?(?:0|[1-9]\d{0,9})\.(\d{0,4}0)$/;

export function keepDecimalZeros(injector: Injector): void {
  convertPastedCells(injector, 'keep-decimal-zeros', (text, keepsFormat) =>
    keepsFormat ? null : withDecimalZeros(text),
  );
}

export function withDecimalZeros(text: string): ICellData | null {
  const number = text.trim();
  const [, decimals] = ENDS_IN_ZERO.exec(number) ?? [];
  if (!decimals) return null;
  return { v: Number(number), t: CellValueType.NUMBER, s: { n: { pattern: `0.${'0'.repeat(decimals.length)}` } } };
}
