import {
  getPrimaryForRange,
  SelectionMoveType,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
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

test('continues below the first of the merged cells after a click, but below the same column after a key', () => {
  const merged = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 3 };
  const { workbook, injector, commands, close } = openTestWorkbook({ s: { mergeData: [merged] } });
  selectMergedCells(injector);
  const primary = { ...getPrimaryForRange(merged, workbook.getActiveSheet()), actualColumn: 2 };
  const columnAfter = (...types: SelectionMoveType[]) => {
    for (const type of types) {
      const selections = [{ range: merged, primary, style: null }];
      commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId: 'w', subUnitId: 's', selections, type });
    }
    return injector.get(SheetsSelectionsService).getCurrentLastSelection()?.primary?.actualColumn;
  };
  expect(columnAfter(SelectionMoveType.MOVE_START, SelectionMoveType.MOVE_END)).toBe(0);
  expect(columnAfter(SelectionMoveType.MOVE_END)).toBe(2);
  close();
});
