import {
  getPrimaryForRange,
  JumpOver,
  MoveSelectionEnterAndTabCommand,
  SetSelectionsOperation,
} from '@univerjs/preset-sheets-core';
import { CommandType, Direction } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { addCellsAtEnd } from './cellsAtEnd.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['down from the last item', [8, 0], { direction: Direction.DOWN }, true, [109, 9]],
  ['down from an item above', [7, 0], { direction: Direction.DOWN }, true, [9, 9]],
  ['right from the last month', [0, 8], { direction: Direction.RIGHT }, true, [9, 19]],
  ['right from a month before', [0, 7], { direction: Direction.RIGHT }, true, [9, 9]],
  ['to the last item', [8, 0], { direction: Direction.DOWN, jumpOver: JumpOver.moveGap }, true, [9, 9]],
  ['down in a read-only sheet', [8, 0], { direction: Direction.DOWN }, false, [9, 9]],
])('adds cells at the end of a full sheet when the user moves %s', (_case, place, move, isEditable, expected) => {
  const cellData = { 0: { 8: { v: 'December' } }, 8: { 0: { v: 'Oak' } } };
  const { workbook, injector, commands, close } = openTestWorkbook({ s: { cellData } });
  // The command needs the screen of the editor.
  const { id } = MoveSelectionEnterAndTabCommand;
  commands.registerCommand({ id, type: CommandType.COMMAND, handler: () => true });
  addCellsAtEnd(injector, () => isEditable);
  const [row = 0, column = 0] = place;
  const range = { startRow: row, endRow: row, startColumn: column, endColumn: column };
  const selections = [{ range, primary: getPrimaryForRange(range, workbook.getActiveSheet()), style: null }];
  commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId: 'w', subUnitId: 's', selections });
  const edits: string[] = [];
  commands.onCommandExecuted((command, options) => {
    if (!options?.onlyLocal) edits.push(command.id);
  });
  commands.syncExecuteCommand(id, move);
  const sheet = workbook.getActiveSheet();
  expect([sheet.getRowCount(), sheet.getColumnCount()]).toEqual(expected);
  expect(edits, 'nothing is saved').toEqual([id]);
  close();
});
