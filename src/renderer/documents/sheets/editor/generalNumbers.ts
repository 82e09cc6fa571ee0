/**
 * Shows numbers without a format of their own with as many decimals as fit into the cell, like other spreadsheets. The
 * editor itself would show 1,136,363.64 as "1.14E+06" in a column of normal width. Numbers with a format and amounts of
 * a billion won can't be shortened, so `onHiddenNumber` tells how wide their column must be.
 */
import { FontCache, SpreadsheetSkeleton } from '@univerjs/preset-sheets-core';
import { isDefaultFormat } from '@univerjs/presets';

const MOST_DECIMALS = 9;
/** Calculations with decimals can differ from 0 by this much, for example 1.1 * 3 - 3.3. */
const ROUNDING_ERROR = 1e-9;
/** In pixels, on both sides of the cell. */
const PADDING = 4;

/** The part of the renderer that shortens numbers. It is not public. */
interface NumberRenderer {
  worksheet: SpreadsheetSkeleton['worksheet'];
  _applyNumberDisplay?: (
    row: number,
    column: number,
    text: { displayText?: string; fontString: string; cellData?: { v?: unknown } },
    style: { n?: { pattern: string } | null },
  ) => void;
}

export interface HiddenNumber {
  worksheet: SpreadsheetSkeleton['worksheet'];
  column: number;
  /** The width that the column needs to show the number. */
  width: number;
}

const listeners = new Set<(number: HiddenNumber) => void>();

/** Calls the listener for each number that is drawn as "####" or "1.4E+09". Returns a function that removes the listener. */
export function onHiddenNumber(listener: (number: HiddenNumber) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * Changes the renderer, so call it only once. The editor's own functions for changing cells can't be used: they also
 * affect the text that the user edits, which would then be stored without its decimals.
 */
export function showGeneralNumbers(): void {
  const renderer = SpreadsheetSkeleton.prototype as unknown as NumberRenderer;
  const shorten = renderer._applyNumberDisplay;
  // If an update of the editor removes the function, numbers are only shown as before.
  if (!shorten) return;
  renderer._applyNumberDisplay = function (row, column, text, style) {
    const whole = text.displayText;
    shorten.call(this, row, column, text, style);
    const reportHidden = (number: string) => {
      if (this.worksheet.getMergedCell(row, column)) return;
      // The editor also needs the space of one more digit.
      const width = Math.ceil(FontCache.getMeasureText(`${number}0`, text.fontString).width) + 2 * PADDING;
      for (const listener of listeners) listener({ worksheet: this.worksheet, column, width });
    };
    if (whole && whole !== text.displayText && /^#+$/.test(text.displayText ?? '')) reportHidden(whole);
    const value = text.cellData?.v;
    // Texts such as "Room 2E-4" only look like shortened numbers.
    if (typeof value !== 'number' || !isDefaultFormat(style.n?.pattern)) return;
    if (!/[\d.]E[+-]/.test(text.displayText ?? '')) return;
    const { startColumn, endColumn } = this.worksheet.getMergedCell(row, column) ?? {
      startColumn: column,
      endColumn: column,
    };
    let room = -PADDING;
    for (let next = startColumn; next <= endColumn; next += 1) room += this.worksheet.getColumnWidth(next);
    const fits = (shown: string) => FontCache.getMeasureText(shown, text.fontString).width <= room;
    const rounded = String(roundToFit(value, fits));
    if (fits(rounded)) text.displayText = rounded;
    else if (Math.abs(value) >= 1) reportHidden(String(Math.round(value)));
  };
}

export function roundToFit(value: number, fits: (text: string) => boolean): number {
  const size = Math.abs(value);
  if (size < ROUNDING_ERROR) return 0;
  if (size < 0.0001 || fits(String(value))) return value;
  for (let decimals = MOST_DECIMALS; decimals >= 0; decimals -= 1) {
    const rounded = Number(value.toFixed(decimals));
    if (fits(String(rounded))) return rounded;
  }
  return value;
}
