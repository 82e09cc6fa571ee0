import { RemoveRowCommand } from '@univerjs/preset-sheets-core';
import { UndoCommand } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { keepMergedTexts } from './mergedTexts.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test('keeps the text and formula of merged cells when their first row is deleted', async () => {
  const merged = (column: number) => ({ startRow: 0, endRow: 2, startColumn: column, endColumn: column });
  const cellData = {
    0: { 0: { v: 'Kitchen', s: { bl: 1 } }, 1: { v: 5 }, 2: { f: '=SUM(B1:B3)' } },
    1: { 1: { v: 6 } },
    2: { 1: { v: 7 } },
  };
  const { workbook, injector, commands, close } = openTestWorkbook({
    s: { cellData, mergeData: [merged(0), merged(2)] },
  });
  keepMergedTexts(injector);
  const cellAt = (row: number, column: number) => workbook.getSheetBySheetId('s')?.getCellRaw(row, column);
  const texts = () => [cellAt(0, 0)?.v, cellAt(0, 2)?.f];

  const range = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 8 };
  await commands.executeCommand(RemoveRowCommand.id, { unitId: 'w', subUnitId: 's', range });
  expect(texts()).toEqual(['Kitchen', '=SUM(B1:B2)']);
  commands.syncExecuteCommand(UndoCommand.id);
  expect(texts()).toEqual(['Kitchen', '=SUM(B1:B3)']);
  expect([cellAt(1, 0)?.v, cellAt(1, 0)?.s, cellAt(1, 2)?.f]).toEqual([undefined, undefined, undefined]);
  close();
});
