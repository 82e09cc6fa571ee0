/**
 * Keeps the text of merged cells if the user deletes only their first row or column. The editor stores the text in the first
 * cell, so a section of an estimate would lose its name together with its first item.
 */
import {
  FormulaDataModel,
  type IRemoveRowByRangeCommandParams,
  RemoveColByRangeCommand,
  RemoveColCommand,
  RemoveRowByRangeCommand,
  RemoveRowCommand,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  ICommandService,
  type IMutationInfo,
  type Injector,
  IUniverInstanceService,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

const EMPTY: ICellData = { v: null, t: null, f: null, si: null, p: null, s: null };

export function keepMergedTexts(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const formulas = injector.get(FormulaDataModel);
  const commands = injector.get(ICommandService);
  let copies: IMutationInfo[] = [];
  let undos: IMutationInfo[] = [];

  // Copy the text before the deletion, so that the editor also adjusts the references of a formula.
  commands.beforeCommandExecuted(({ id, params }) => {
    const areRows = id === RemoveRowByRangeCommand.id;
    if (!areRows && id !== RemoveColByRangeCommand.id) return;
    [copies, undos] = [[], []];
    const { unitId, subUnitId, range } = params as IRemoveRowByRangeCommandParams;
    const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(subUnitId);
    for (const { startRow, endRow, startColumn, endColumn } of sheet?.getMergeData() ?? []) {
      const [row, column] = areRows ? [range.endRow + 1, startColumn] : [startRow, range.endColumn + 1];
      const isCut = areRows
        ? startRow >= range.startRow && startRow < row && row <= endRow
        : startColumn >= range.startColumn && startColumn < column && column <= endColumn;
      const first = isCut && sheet?.getCellRaw(startRow, startColumn);
      if (!first) continue;
      const f = formulas.getFormulaStringByCell(startRow, startColumn, subUnitId, unitId) || null;
      const setCell = (cell: ICellData): IMutationInfo => ({
        id: SetRangeValuesMutation.id,
        params: { unitId, subUnitId, cellValue: { [row]: { [column]: structuredClone(cell) } } },
      });
      copies.push(setCell({ ...EMPTY, ...first, f, si: null }));
      undos.push(setCell({ ...EMPTY, ...sheet?.getCellRaw(row, column) }));
    }
    for (const copy of copies) commands.syncExecuteCommand(copy.id, copy.params);
  });

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations: ({ id }) =>
      id === RemoveRowCommand.id || id === RemoveColCommand.id
        ? { preRedos: copies, redos: [], undos }
        : { redos: [], undos: [] },
  });
}
