import { getPrimaryForRange, SetSelectionsOperation, SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import { selectMergedCells } from './mergedSelections.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  [
    'the first of the merged cells',
    { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 },
    { endRow: 0, endColumn: 3 },
  ],
  ['another of them', { startRow: 0, endRow: 0, startColumn: 2, endColumn: 2 }, { startColumn: 0, endColumn: 3 }],
  ['a cell beside them', { startRow: 1, endRow: 1, startColumn: 0, endColumn: 0 }, { endRow: 1, endColumn: 0 }],
])('selects merged cells completely after a jump to %s', (_case, range, expected) => {
  const mergeData = [{ startRow: 0, endRow: 0, startColumn: 0, endColumn: 3 }];
  const { workbook, injector, commands, close } = openTestWorkbook({ s: { mergeData } });
  selectMergedCells(injector);
  const sheet = workbook.getActiveSheet();
  const selections = [{ range, primary: getPrimaryForRange(range, sheet), style: null }];
  commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId: 'w', subUnitId: 's', selections });
  expect(injector.get(SheetsSelectionsService).getCurrentLastSelection()?.range).toMatchObject(expected);
  close();
});
