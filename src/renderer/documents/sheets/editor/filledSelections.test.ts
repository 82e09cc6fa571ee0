import {
  IEditorBridgeService,
  KeyCode,
  MetaKeys,
  SetCellEditVisibleOperation,
  SetRangeValuesCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { CommandType, type ICellData, ICommandService, type IRange, UndoCommand } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { fillSelectionsWithKey } from './filledSelections.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const range = (startRow: number, startColumn: number, endRow: number, endColumn: number): IRange => ({
  startRow,
  startColumn,
  endRow,
  endColumn,
});
const date = { v: 46_028, t: 2, s: { n: { pattern: 'yyyy-mm-dd' } } };

/** Cells C1:D2 are merged. Row 3 has a price in won, and row 4 a rate. */
test.each<[string, ICellData, open: [number, number], selected: IRange[], filled: Record<string, unknown>]>([
  ['a formula', { f: '=A2*$B$1' }, [1, 4], [range(0, 4, 2, 4)], { E1: '=A1*$B$1', E2: '=A2*$B$1', E3: '=A3*$B$1' }],
  ['several areas', { v: 7 }, [5, 0], [range(0, 0, 1, 0), range(5, 0, 5, 1)], { A1: 7, A2: 7, A6: 7, B6: 7 }],
  ['merged cells', { v: 7 }, [0, 2], [range(0, 2, 2, 3)], { C1: 7, C3: 7, D3: 7 }],
  [
    'a date',
    date,
    [0, 0],
    [range(0, 0, 3, 0)],
    { A1: '46028 yyyy-mm-dd', A2: '46028 yyyy-mm-dd', A3: '46028 yyyy-mm-dd', A4: '46028 yyyy-mm-dd' },
  ],
  [
    'an amount among other formats',
    { v: 5, t: 2, s: { n: { pattern: '#,##0' } } },
    [1, 0],
    [range(1, 0, 3, 0)],
    { A2: '5 #,##0', A3: '5 ₩#,##0', A4: '5 #,##0' },
  ],
])('fills the selection with %s', async (_name, typed, [row, column], selected, filled) => {
  const { workbook, injector, commands, close } = openTestWorkbook({
    s: {
      mergeData: [range(0, 2, 1, 3)],
      cellData: { 2: { 0: { s: { n: { pattern: '₩#,##0' } } } }, 3: { 0: { s: { n: { pattern: '0%' } } } } },
    },
  });
  injector.add([IEditorBridgeService, { useValue: { getEditLocation: () => open } as never }]);
  const open = { unitId: 'w', sheetId: 's', row, column };
  // The editor writes the open cell while it closes it.
  commands.registerCommand({
    id: SetCellEditVisibleOperation.id,
    type: CommandType.OPERATION,
    handler: (accessor) =>
      accessor.get(ICommandService).syncExecuteCommand(SetRangeValuesCommand.id, {
        unitId: 'w',
        subUnitId: 's',
        range: range(row, column, row, column),
        value: typed,
      }),
  });
  fillSelectionsWithKey(injector);
  const selections = selected.map((area) => ({ range: area, primary: null, style: null }));
  injector.get(SheetsSelectionsService).setSelections('w', 's', selections);
  const sheet = workbook.getActiveSheet();
  const shown = () => {
    const cells: Record<string, unknown> = {};
    sheet.getCellMatrix().forValue((atRow, atColumn, cell) => {
      const pattern = sheet.getComposedCellStyle(atRow, atColumn).n?.pattern;
      const content = cell?.f ?? (pattern ? `${cell?.v} ${pattern}` : cell?.v);
      if (cell?.f || cell?.v) cells['ABCDE'[atColumn] + String(atRow + 1)] = content;
    });
    return cells;
  };

  const key = { visible: false, keycode: MetaKeys.CTRL_COMMAND | KeyCode.ENTER };
  await commands.executeCommand(SetCellEditVisibleOperation.id, key);
  expect(shown()).toEqual(filled);
  await commands.executeCommand(UndoCommand.id);
  expect(shown()).toEqual({});
  close();
});
