/**
 * Deletes all selected rows, columns or cells. If the user has selected several separate ones with Ctrl, the editor would
 * delete only the last one, and the others would still count in the total.
 */
import {
  DeleteRangeMoveLeftCommand,
  DeleteRangeMoveUpCommand,
  type IRemoveRowByRangeCommandParams,
  RemoveColByRangeCommand,
  RemoveColCommand,
  RemoveColConfirmCommand,
  RemoveRowByRangeCommand,
  RemoveRowCommand,
  RemoveRowConfirmCommand,
  SheetInterceptorService,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  type Injector,
  type IRange,
  IUniverInstanceService,
  Rectangle,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { inOneUndoStep } from './oneUndoStep.ts';

export function removeAllSelected(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);

  injector.get(SheetInterceptorService).interceptBeforeCommand({
    async performCheck({ id, params }) {
      const areRows = id === RemoveRowCommand.id;
      if (!areRows && id !== RemoveColCommand.id) return true;
      const { unitId, subUnitId, range } = params as IRemoveRowByRangeCommandParams;
      const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(subUnitId);
      const toWhole = ({ startRow, endRow, startColumn, endColumn }: IRange): IRange =>
        areRows ? { ...range, startRow, endRow } : { ...range, startColumn, endColumn };
      const selected = selections.getCurrentSelections().map((selection) => toWhole(selection.range));
      const last = selected.at(-1);
      // Other callers delete a certain range, independent of the selection.
      if (!sheet || !last || selected.length < 2 || !Rectangle.equals(last, range)) return true;

      const visible = (areRows ? sheet.getVisibleRows() : sheet.getVisibleCols()).map(toWhole);
      if (Rectangle.subtractMulti(visible, selected).length === 0) {
        // Shows that a sheet can't lose all of its rows or columns.
        const all = { startRow: 0, endRow: sheet.getRowCount(), startColumn: 0, endColumn: sheet.getColumnCount() };
        const { id: confirm } = areRows ? RemoveRowConfirmCommand : RemoveColConfirmCommand;
        void commands.executeCommand(confirm, { range: all });
        return false;
      }
      const remove = areRows ? RemoveRowByRangeCommand.id : RemoveColByRangeCommand.id;
      inOneUndoStep(injector, unitId, () => {
        for (const part of partsFromEnd(selected, areRows ? 'startRow' : 'startColumn'))
          commands.syncExecuteCommand(remove, { unitId, subUnitId, range: { ...range, ...part } });
      });
      return false;
    },
  });
  // "Delete" in the menu of cells moves the cells below or to the right into their place.
  for (const { id, type, handler } of [DeleteRangeMoveUpCommand, DeleteRangeMoveLeftCommand]) {
    commands.unregisterCommand(id);
    commands.registerCommand({
      id,
      type,
      async handler(accessor, params?: { range?: IRange }) {
        const unitId = units.getCurrentUnitOfType(UniverInstanceType.UNIVER_SHEET)?.getUnitId();
        const selected = selections.getCurrentSelections().map(({ range }) => range);
        if (params?.range || !unitId || selected.length < 2) return handler(accessor, params);
        const start = id === DeleteRangeMoveUpCommand.id ? 'startRow' : 'startColumn';
        await inOneUndoStep(injector, unitId, async () => {
          for (const range of partsFromEnd(selected, start)) await commands.executeCommand(id, { range });
        });
        return true;
      },
    });
  }
}

/** Returns ranges that don't overlap. If they are deleted in this order, the positions of the next ones don't change. */
function partsFromEnd(ranges: IRange[], start: 'startRow' | 'startColumn'): IRange[] {
  return Rectangle.mergeRanges(ranges).sort((a, b) => b[start] - a[start]);
}
