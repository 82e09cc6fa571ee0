/** Lets formulas find names and tabs that were created or renamed after the formula was typed. */
import {
  AstTreeBuilder,
  IActiveDirtyManagerService,
  type ISetDefinedNameMutationParam,
  type ISetWorksheetNameMutationParams,
  RemoveDefinedNameMutation,
  SetDefinedNameMutation,
  SetWorksheetNameMutation,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector, IUniverInstanceService, type Workbook } from '@univerjs/presets';
import { formulasIn } from './workbookFormulas.ts';

/** The calculation keeps parsed formulas. The new name would be unknown in them until the sheet is opened again. */
export function findNewNames(injector: Injector): void {
  const { cacheService } = injector.get(AstTreeBuilder);
  injector.get(ICommandService).onCommandExecuted(({ id, params }) => {
    if (id === SetDefinedNameMutation.id) cacheService.clearUnit((params as ISetDefinedNameMutationParam).unitId);
  });
}

/**
 * The editor doesn't calculate formulas again if a tab gets the name that they look for. If a name is removed by undo, it misses
 * the formulas that write it with other capital letters.
 */
export function calculateAgainAfterRenaming(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const changes = injector.get(IActiveDirtyManagerService);

  function formulasWith(text: string, unitId: string) {
    const workbook = units.getUnit<Workbook>(unitId);
    const isMeant = (formula: string) => formula.toLowerCase().includes(text.toLowerCase());
    return (workbook ? formulasIn(injector, workbook, isMeant) : []).map(({ sheet, row, column }) => ({
      unitId,
      sheetId: sheet.getSheetId(),
      range: { startRow: row, endRow: row, startColumn: column, endColumn: column },
    }));
  }

  changes.register(SetWorksheetNameMutation.id, {
    commandId: SetWorksheetNameMutation.id,
    getDirtyData({ params }) {
      const { unitId, subUnitId, name } = params as ISetWorksheetNameMutationParams;
      return { dirtyRanges: formulasWith('!', unitId), dirtyNameMap: { [unitId]: { [subUnitId]: name } } };
    },
  });
  changes.register(RemoveDefinedNameMutation.id, {
    commandId: RemoveDefinedNameMutation.id,
    getDirtyData({ params }) {
      const { unitId, name, formulaOrRefString } = params as ISetDefinedNameMutationParam;
      return {
        dirtyRanges: formulasWith(name, unitId),
        dirtyDefinedNameMap: { [unitId]: { [name]: formulaOrRefString } },
      };
    },
  });
}
