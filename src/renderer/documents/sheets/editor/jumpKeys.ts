/** Adds the keys that lead to distant cells in other spreadsheets. The editor itself ignores them. */
import {
  getPrimaryForRange,
  IShortcutService,
  KeyCode,
  MetaKeys,
  SetSelectionsOperation,
  whenSheetEditorFocused,
} from '@univerjs/preset-sheets-core';
import { CommandType, type FUniver, ICommandService, type Injector } from '@univerjs/presets';

const JUMP = 'sheets.command.jump';
/** The editor has no names for these keys. */
const PAGE_UP = 33;
const PAGE_DOWN = 34;

interface Cell {
  row: number;
  column: number;
}

interface Jump {
  /** The number of rows in the window, and the last cell with content. */
  to: (from: Cell, sheet: { page: number; last: Cell }) => Cell;
}

const KEYS: [number, Jump['to']][] = [
  [KeyCode.HOME, ({ row }) => ({ row, column: 0 })],
  [KeyCode.HOME | MetaKeys.CTRL_COMMAND, () => ({ row: 0, column: 0 })],
  [KeyCode.END | MetaKeys.CTRL_COMMAND, (_from, { last }) => last],
  [PAGE_UP, ({ row, column }, { page }) => ({ row: row - page, column })],
  [PAGE_DOWN, ({ row, column }, { page }) => ({ row: row + page, column })],
];

export function addJumpKeys(api: FUniver, injector: Injector): void {
  injector.get(ICommandService).registerCommand({
    id: JUMP,
    type: CommandType.COMMAND,
    handler(_accessor, params) {
      const workbook = api.getActiveWorkbook();
      const sheet = workbook?.getActiveSheet();
      const selected = sheet?.getActiveRange();
      const shown = sheet?.getVisibleRange();
      if (!workbook || !sheet || !selected || !shown) return false;
      const target = (params as Jump).to(
        { row: selected.getRow(), column: selected.getColumn() },
        {
          page: Math.max(1, shown.endRow - shown.startRow - 1),
          last: { row: Math.max(0, sheet.getLastRow()), column: Math.max(0, sheet.getLastColumn()) },
        },
      );
      const row = Math.min(Math.max(0, target.row), sheet.getMaxRows() - 1);
      const { column } = target;
      const range = { startRow: row, endRow: row, startColumn: column, endColumn: column };
      // The command that selects a range never scrolls to it.
      return api.syncExecuteCommand(SetSelectionsOperation.id, {
        unitId: workbook.getId(),
        subUnitId: sheet.getSheetId(),
        selections: [{ range, primary: getPrimaryForRange(range, sheet.getSheet()), style: null }],
        reveal: true,
      });
    },
  });
  for (const [binding, to] of KEYS)
    injector.get(IShortcutService).registerShortcut({
      id: JUMP,
      binding,
      preconditions: whenSheetEditorFocused,
      staticParameters: { to },
    });
}
