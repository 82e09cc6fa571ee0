/**
 * Lets arrow keys choose cells for a formula as in other spreadsheets. After an operator, they start at the cell with the
 * formula, and that cell stays selected. The editor itself continues from the last chosen cell and selects it, so the
 * formula could use a wrong column, and Enter would lead to a cell below the chosen one. Elsewhere in
 * the formula, the keys do the same as in a text: they move the cursor, or leave a cell that was just typed. The editor would
 * insert cells on its way through =IF(A2="","",B2), and change B2.
 */
import {
  DeviceInputEventType,
  ExpandSelectionCommand,
  IEditorService,
  IRefSelectionsService,
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  KeyCode,
  MoveSelectionCommand,
  SetCellEditVisibleArrowOperation,
  SetCellEditVisibleOperation,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  CanceledError,
  Direction,
  ICommandService,
  type Injector,
  type ISelectionCell,
  Rectangle,
} from '@univerjs/presets';
import { isJustChosen } from './chosenCells.ts';

/** Marks the commands of keys that are pressed in a formula. */
const EXTRA = 'formula-editor';
const KEYS = {
  [Direction.UP]: KeyCode.ARROW_UP,
  [Direction.RIGHT]: KeyCode.ARROW_RIGHT,
  [Direction.DOWN]: KeyCode.ARROW_DOWN,
  [Direction.LEFT]: KeyCode.ARROW_LEFT,
};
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
    const text = editor?.getDocumentData().body?.dataStream.replace(/\r\n$/, '') ?? '';
    const cursor = editor?.getSelectionRanges()[0]?.endOffset ?? text.length;
    const isAfterOperator = cursor === text.length && ENDS_WITH_OPERATOR.test(text);
    if (!isAfterOperator && !isJustChosen({ text: text.slice(1), cursor: cursor - 1 })) {
      commands.syncExecuteCommand(SetCellEditVisibleArrowOperation.id, {
        keycode: KEYS[move.direction],
        isShift: !isMove,
        unitId: selections.currentSelectionParam?.unitId,
        visible: false,
        eventType: DeviceInputEventType.Keyboard,
      });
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
    if (!isAfterOperator) return;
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
