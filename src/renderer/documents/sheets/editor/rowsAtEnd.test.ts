import {
  getPrimaryForRange,
  JumpOver,
  MoveSelectionEnterAndTabCommand,
  SetSelectionsOperation,
  SetWorksheetRowCountMutation,
} from '@univerjs/preset-sheets-core';
import { CommandType, Direction } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { addRowsAtEnd } from './rowsAtEnd.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['from the last item', 8, { direction: Direction.DOWN }, true, 109],
  ['from an item above', 7, { direction: Direction.DOWN }, true, 9],
  ['to the right', 8, { direction: Direction.RIGHT }, true, 9],
  ['to the last item', 8, { direction: Direction.DOWN, jumpOver: JumpOver.moveGap }, true, 9],
  ['in a read-only sheet', 8, { direction: Direction.DOWN }, false, 9],
])('adds rows below a full sheet when the user moves %s', (_case, row, move, isEditable, expected) => {
  const { workbook, injector, commands, close } = openTestWorkbook({ s: { cellData: { 8: { 0: { v: 'Oak' } } } } });
  // The command needs the screen of the editor.
  const { id } = MoveSelectionEnterAndTabCommand;
  commands.registerCommand({ id, type: CommandType.COMMAND, handler: () => true });
  addRowsAtEnd(injector, () => isEditable);
  const range = { startRow: row, endRow: row, startColumn: 0, endColumn: 0 };
  const selections = [{ range, primary: getPrimaryForRange(range, workbook.getActiveSheet()), style: null }];
  commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId: 'w', subUnitId: 's', selections });
  const edits: string[] = [];
  commands.onCommandExecuted((command, options) => {
    if (!options?.onlyLocal) edits.push(command.id);
  });
  commands.syncExecuteCommand(id, move);
  expect(workbook.getActiveSheet().getRowCount()).toBe(expected);
  expect(edits).not.toContain(SetWorksheetRowCountMutation.id);
  close();
});
