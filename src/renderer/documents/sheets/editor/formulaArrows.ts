/**
 * Lets arrow keys choose cells for a formula as in other spreadsheets. After an operator, they start at the cell with the
 * formula, and that cell stays selected. The editor itself continues from the last chosen cell and selects it, so the
 * formula could use a wrong column, and Enter would lead to a cell below the chosen one.
 */
import {
  IEditorService,
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  MoveSelectionCommand,
  SetCellEditVisibleOperation,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector } from '@univerjs/presets';

/** Marks the commands of keys that are pressed in a formula. */
const EXTRA = 'formula-editor';
const ENDS_WITH_OPERATOR = /[=+\-*/^&<>(,]\s*$/;

export function startArrowsAtFormula(injector: Injector): void {
  const editors = injector.get(IEditorService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  let formula = '';
  let formulaCell: readonly ISelectionWithStyle[] = [];
  /** The last chosen cell of the open formula, and the formula before that. */
  let chosen: (ISetSelectionsOperationParams & { formula: string }) | null = null;

  commands.beforeCommandExecuted(({ id, params }) => {
    const move = params as Partial<ISetSelectionsOperationParams> | undefined;
    if (id !== MoveSelectionCommand.id || move?.extra !== EXTRA) return;
    formula = editors.getFocusEditor()?.getDocumentData().body?.dataStream ?? '';
    formulaCell = structuredClone(selections.getCurrentSelections()) as ISelectionWithStyle[];
    if (!ENDS_WITH_OPERATOR.test(formula)) return;
    move.fromCurrentSelection = true;
    // The editor doesn't write the same cell twice in a row, so the next key has to continue from there.
    if (chosen?.formula === formula) selections.setSelections(chosen.unitId, chosen.subUnitId, chosen.selections);
  });
  commands.onCommandExecuted(({ id, params }) => {
    if (id === SetCellEditVisibleOperation.id && !(params as { visible: boolean }).visible) chosen = null;
    const { extra, ...place } = (params ?? {}) as ISetSelectionsOperationParams;
    if (extra !== EXTRA) return;
    if (id === SetSelectionsOperation.id) chosen = { ...structuredClone(place), formula };
    const { unitId, sheetId } = selections.currentSelectionParam ?? {};
    if (id === MoveSelectionCommand.id && unitId && sheetId)
      selections.setSelections(unitId, sheetId, [...formulaCell]);
  });
}
