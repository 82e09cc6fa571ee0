/**
 * Empties the cells that are covered by pasted merged cells. Otherwise, totals would still include their old numbers, although
 * nobody can see them.
 */
import { ISheetClipboardService, PREDEFINED_HOOK_NAME, SetRangeValuesMutation } from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  type Injector,
  IUniverInstanceService,
  ObjectMatrix,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

const EMPTY: ICellData = { v: null, t: null, f: null, si: null, p: null };

export function emptyCoveredCells(injector: Injector): void {
  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'empty-covered-cells',
    onPasteCells(_from, { unitId, subUnitId, range }, cells, { pasteType }) {
      const workbook = injector.get(IUniverInstanceService).getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET);
      const sheet = workbook?.getSheetBySheetId(subUnitId);
      const [emptied, previous] = [new ObjectMatrix<ICellData>(), new ObjectMatrix<ICellData>()];
      const empty = (row = -1, column = -1) => {
        const old = sheet?.getCellRaw(row, column);
        if (!old) return;
        emptied.setValue(row, column, EMPTY);
        previous.setValue(row, column, { ...EMPTY, ...structuredClone(old) });
      };
      // Other ways to paste, such as values only, don't merge cells.
      if (pasteType === PREDEFINED_HOOK_NAME.DEFAULT_PASTE)
        cells.forValue((row, column, { rowSpan = 1, colSpan = 1 }) => {
          for (let down = 0; down < rowSpan; down += 1)
            for (let across = 0; across < colSpan; across += 1)
              if (down + across > 0) empty(range.rows[row + down], range.cols[column + across]);
        });
      const mutationsFor = (values: ObjectMatrix<ICellData>) => {
        const params = { unitId, subUnitId, cellValue: values.getMatrix() };
        return values.getSizeOf() > 0 ? [{ id: SetRangeValuesMutation.id, params }] : [];
      };
      return { redos: mutationsFor(emptied), undos: mutationsFor(previous) };
    },
  });
}
