import {
  getPrimaryForRange,
  MoveSelectionEnterAndTabCommand,
  SetSelectionsOperation,
} from '@univerjs/preset-sheets-core';
import { CommandType, Direction } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { addRowsAtEnd } from './rowsAtEnd.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['from the last item', 8, Direction.DOWN, true, 109],
  ['from an item above', 7, Direction.DOWN, true, 9],
  ['to the right', 8, Direction.RIGHT, true, 9],
  ['in a read-only sheet', 8, Direction.DOWN, false, 9],
])('adds rows below a full sheet when the user moves %s', (_case, row, direction, isEditable, expected) => {
  const { workbook, injector, commands, close } = openTestWorkbook({ s: { cellData: { 8: { 0: { v: 'Oak' } } } } });
  // The command needs the screen of the editor.
  const { id } = MoveSelectionEnterAndTabCommand;
  commands.registerCommand({ id, type: CommandType.COMMAND, handler: () => true });
  addRowsAtEnd(injector, () => isEditable);
  const range = { startRow: row, endRow: row, startColumn: 0, endColumn: 0 };
  const selections = [{ range, primary: getPrimaryForRange(range, workbook.getActiveSheet()), style: null }];
  commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId: 'w', subUnitId: 's', selections });
  commands.syncExecuteCommand(id, { direction });
  expect(workbook.getActiveSheet().getRowCount()).toBe(expected);
  close();
});
