import {
  getPrimaryForRange,
  SheetCopyDownCommand,
  SheetCopyRightCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { type IRange, RedoCommand, UndoCommand } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { keepSelectionAfterCopyKeys } from './copyKeys.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const range = (startRow: number, startColumn: number, endRow = startRow, endColumn = startColumn): IRange => ({
  startRow,
  startColumn,
  endRow,
  endColumn,
});

/** Cells A1 and C1 have a text, and C1:D1 and C2:D2 are merged. */
test.each<[string, string, IRange, copied: [row: number, column: number]]>([
  ['the cell above', SheetCopyDownCommand.id, range(1, 0), [1, 0]],
  ['the cell to the left', SheetCopyRightCommand.id, range(0, 1), [0, 1]],
  ['a merged cell above', SheetCopyDownCommand.id, range(1, 2, 1, 3), [1, 2]],
  ['the row above', SheetCopyDownCommand.id, range(1, 0, 1, 1), [1, 0]],
])('copies %s and keeps the selection', async (_name, command, selected, copied) => {
  const { workbook, injector, commands, close } = openTestWorkbook({
    s: {
      mergeData: [range(0, 2, 0, 3), range(1, 2, 1, 3)],
      cellData: { 0: { 0: { v: 'Sofa' }, 2: { v: 'Sofa' } } },
    },
  });
  keepSelectionAfterCopyKeys(injector);
  const sheet = workbook.getActiveSheet();
  const selections = injector.get(SheetsSelectionsService);
  selections.setSelections('w', 's', [{ range: selected, primary: getPrimaryForRange(selected, sheet), style: null }]);
  const before = structuredClone(selections.getCurrentSelections());
  await commands.executeCommand(command);
  expect(sheet.getCellRaw(...copied)?.v).toBe('Sofa');
  expect(selections.getCurrentSelections()).toEqual(before);
  await commands.executeCommand(UndoCommand.id);
  await commands.executeCommand(RedoCommand.id);
  expect(selections.getCurrentSelections()).toEqual(before);
  close();
});
