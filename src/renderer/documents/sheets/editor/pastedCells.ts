import {
  ISheetClipboardService,
  type ISheetDiscreteRangeLocation,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import { type ICellData, type Injector, ObjectMatrix } from '@univerjs/presets';

/** The editor's own conversion has 0, and pasted cells are converted in ascending order. */
const AFTER_EDITOR = 1_000;

/** Replaces cells from other programs that the editor misreads. `convert` returns null for all others. */
export function convertPastedCells(injector: Injector, id: string, convert: (text: unknown) => ICellData | null): void {
  injector.get(ISheetClipboardService).addClipboardHook({
    id,
    priority: AFTER_EDITOR,
    onPasteCells(from, target, cells) {
      const converted = new ObjectMatrix<ICellData>();
      // Cells that were copied in the editor have their types already.
      if (!from)
        cells.forValue((row, column, { v }) => {
          const cell = convert(v);
          if (cell) converted.setValue(row, column, cell);
        });
      return setCells(target, converted);
    },
    onPastePlainText(target, text) {
      const converted = new ObjectMatrix<ICellData>();
      const cell = convert(text);
      if (cell) converted.setValue(0, 0, cell);
      return setCells(target, converted);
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
