/**
 * Lets arrow keys choose cells for a formula as in other spreadsheets. After an operator, they start at the cell with the
 * formula, and that cell stays selected. The editor itself continues from the last chosen cell and selects it, so the
 * formula could use a wrong column, and Enter would lead to a cell below the chosen one. Inside the formula, the keys move
 * the cursor. On its way through =IF(A2="","",B2), the editor would insert cells.
 */
import {
  ExpandSelectionCommand,
  IEditorService,
  IRefSelectionsService,
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  MoveCursorOperation,
  MoveSelectionCommand,
  MoveSelectionOperation,
  SetCellEditVisibleOperation,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  CanceledError,
  type Direction,
  ICommandService,
  type Injector,
  type ISelectionCell,
  Rectangle,
} from '@univerjs/presets';

/** Marks the commands of keys that are pressed in a formula. */
const EXTRA = 'formula-editor';
const ENDS_WITH_OPERATOR = /[=+\-*/^&<>(,]\s*$/;

export function startArrowsAtFormula(injector: Injector): void {
  const editors = injector.get(IEditorService);
  const selections = injector.get(SheetsSelectionsService);
  const references = injector.get(IRefSelectionsService);
  const commands = injector.get(ICommandService);
  let formula = '';
  let formulaCell: readonly ISelectionWithStyle[] = [];
  /** The last chosen cell of the open formula, and the formula before that. */
  let chosen: (ISetSelectionsOperationParams & { formula: string }) | null = null;
  /** The cell at which the chosen range began. */
  let firstCell: ISelectionCell | null = null;

  commands.beforeCommandExecuted(({ id, params }) => {
    const isMove = id === MoveSelectionCommand.id;
    const move = params as (Partial<ISetSelectionsOperationParams> & { direction: Direction }) | undefined;
    if (!(isMove || id === ExpandSelectionCommand.id) || move?.extra !== EXTRA) return;
    const editor = editors.getFocusEditor();
    const text = editor?.getDocumentData().body?.dataStream ?? '';
    const cursor = editor?.getSelectionRanges()[0]?.endOffset ?? text.length;
    if (cursor < text.replace(/\r\n$/, '').length) {
      const { direction } = move;
      commands.syncExecuteCommand(isMove ? MoveCursorOperation.id : MoveSelectionOperation.id, { direction });
      throw new CanceledError();
    }
    if (!isMove) {
      // Otherwise, the second press of Shift and an arrow key would make the range smaller again.
      const selection = references.getCurrentLastSelection() as ISelectionWithStyle | undefined;
      if (selection && !selection.primary && firstCell && Rectangle.contains(selection.range, firstCell))
        selection.primary = firstCell;
      return;
    }
    formula = text;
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
    if (id === SetSelectionsOperation.id) {
      chosen = { ...structuredClone(place), formula };
      firstCell = place.selections.at(-1)?.primary ?? firstCell;
    }
    const { unitId, sheetId } = selections.currentSelectionParam ?? {};
    if (id === MoveSelectionCommand.id && unitId && sheetId)
      selections.setSelections(unitId, sheetId, [...formulaCell]);
  });
}
