/**
 * Selects a cell in every tab that is shown. The editor selects none in a tab that the user first opens to choose a cell
 * for a formula. It would then refuse the rest of the formula, because it looks there whether the user may type.
 */
import {
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector } from '@univerjs/presets';

export function selectCellInShownTabs(injector: Injector): void {
  const service = injector.get(SheetsSelectionsService);
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetSelectionsOperation.id) return;
    const { unitId, subUnitId, selections } = params as ISetSelectionsOperationParams;
    const workbook = service.getWorkbookSelections(unitId);
    if (workbook.getSelectionsOfWorksheet(subUnitId).length > 0) return;
    workbook.setSelectionsOfWorksheet(subUnitId, structuredClone(selections) as ISelectionWithStyle[]);
  });
}
