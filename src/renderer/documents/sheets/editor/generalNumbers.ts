/**
 * Shows numbers without a format of their own with as many decimals as fit into the cell, like other spreadsheets. The
 * editor itself would show 1,136,363.64 as "1.14E+06" in a column of normal width. Stored values don't change.
 */
import {
  FontCache,
  getFontStyleString,
  INTERCEPTOR_POINT,
  InterceptCellContentPriority,
  type SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { CellValueType, InterceptorEffectEnum, isDefaultFormat } from '@univerjs/presets';

const MOST_DECIMALS = 9;
/** Calculations with decimals can differ from 0 by this much, for example 1.1 * 3 - 3.3. */
const ROUNDING_ERROR = 1e-9;
/** In pixels, on both sides of the cell. */
const PADDING = 4;

export function showGeneralNumbers(interceptors: SheetInterceptorService): void {
  interceptors.intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    displayOnly: true,
    effect: InterceptorEffectEnum.Value,
    // Before number formats are applied.
    priority: InterceptCellContentPriority.NUMFMT + 1,
    handler(cell, location, next) {
      const { worksheet, row, col } = location;
      if (!cell || cell.t !== CellValueType.NUMBER || Number.isInteger(Number(cell.v))) return next(cell);
      // `getComposedCellStyle` would read the cell through this function again.
      const style = worksheet.getComposedCellStyleByCellData(row, col, cell);
      if (!isDefaultFormat(style.n?.pattern)) return next(cell);
      const { startColumn, endColumn } = worksheet.getMergedCell(row, col) ?? { startColumn: col, endColumn: col };
      let room = -PADDING;
      for (let column = startColumn; column <= endColumn; column += 1) room += worksheet.getColumnWidth(column);
      const { fontCache: font } = getFontStyleString(style);
      // The editor keeps space for one more digit.
      const fits = (text: string) => FontCache.getMeasureText(`${text}0`, font).width <= room;
      return next({ ...cell, v: roundToFit(Number(cell.v), fits) });
    },
  });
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
