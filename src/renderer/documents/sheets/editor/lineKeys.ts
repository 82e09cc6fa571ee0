/**
 * Selects the rows of the selected cells with Shift+Space, and their columns with Ctrl+Space. The editor itself would replace
 * the text of the cell with a space.
 */
import {
  IShortcutService,
  KeyCode,
  MetaKeys,
  SetSelectionsOperation,
  SheetsSelectionsService,
  whenSheetEditorFocused,
} from '@univerjs/preset-sheets-core';
import {
  CommandType,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  RANGE_TYPE,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

const SELECT_LINES = 'sheets.command.select-lines';

export function addLineKeys(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  const shortcuts = injector.get(IShortcutService);
  commands.registerCommand({
    id: SELECT_LINES,
    type: CommandType.COMMAND,
    handler(_accessor, params) {
      const { rangeType } = params as { rangeType: RANGE_TYPE };
      const sheet = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();
      const selected = selections.getCurrentLastSelection();
      if (!sheet || !selected) return false;
      const whole =
        rangeType === RANGE_TYPE.ROW
          ? { startColumn: 0, endColumn: sheet.getColumnCount() - 1 }
          : { startRow: 0, endRow: sheet.getRowCount() - 1 };
      return commands.syncExecuteCommand(SetSelectionsOperation.id, {
        unitId: sheet.getUnitId(),
        subUnitId: sheet.getSheetId(),
        selections: [{ ...selected, range: { ...selected.range, ...whole, rangeType } }],
      });
    },
  });
  for (const [key, rangeType] of [
    [MetaKeys.SHIFT, RANGE_TYPE.ROW],
    [MetaKeys.CTRL_COMMAND, RANGE_TYPE.COLUMN],
  ] as const)
    shortcuts.registerShortcut({
      id: SELECT_LINES,
      binding: KeyCode.SPACE | key,
      preconditions: whenSheetEditorFocused,
      staticParameters: { rangeType },
    });
}
