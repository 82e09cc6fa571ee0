/**
 * Keeps the zeros of article and telephone numbers such as "00123", whether they are typed or pasted. The editor itself
 * would store them as the number 123.
 */
import {
  AFTER_CELL_EDIT,
  ISheetClipboardService,
  type ISheetDiscreteRangeLocation,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Injector, ObjectMatrix } from '@univerjs/presets';

/** The editor's own conversions have 0. Edits are converted in descending order, pasted cells in ascending order. */
const BEFORE_EDITOR = 1;
const AFTER_EDITOR = 1_000;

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

  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'keep-leading-zeros',
    priority: AFTER_EDITOR,
    onPasteCells(from, target, cells) {
      const kept = new ObjectMatrix<ICellData>();
      // Cells that were copied in the editor have their types already.
      if (!from)
        cells.forValue((row, column, { v }) => {
          if (hasLeadingZeros(v)) kept.setValue(row, column, asText(v));
        });
      return setCells(target, kept);
    },
    onPastePlainText(target, text) {
      const kept = new ObjectMatrix<ICellData>();
      if (hasLeadingZeros(text)) kept.setValue(0, 0, asText(text));
      return setCells(target, kept);
    },
  });
}

/** No undo is needed, because that of the editor's own paste restores the same cells. */
function setCells({ unitId, subUnitId, range }: ISheetDiscreteRangeLocation, cells: ObjectMatrix<ICellData>) {
  const values = new ObjectMatrix<ICellData>();
  cells.forValue((row, column, cell) => {
    values.setValue(range.rows[row] ?? 0, range.cols[column] ?? 0, cell);
  });
  const params = { unitId, subUnitId, cellValue: values.getMatrix() };
  return { undos: [], redos: values.getLength() > 0 ? [{ id: SetRangeValuesMutation.id, params }] : [] };
}
