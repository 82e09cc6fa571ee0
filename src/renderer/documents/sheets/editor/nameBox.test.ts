import { ScrollToCellCommand, SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import { CommandType } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { selectAddress } from './nameBox.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test.each([
  ['C4', true, 'Kitchen', 3],
  ['C4:D9', true, 'Kitchen', 3],
  ["'unit prices'!$C$4", true, 'Unit prices', 3],
  ['Unknown!C4', false, 'Kitchen', 0],
  ['C4000', false, 'Kitchen', 0],
  ['Total', false, 'Kitchen', 0],
])('selects and shows the cell %s before the next letter is typed: %s', (address, isFound, tab, row) => {
  const { workbook, injector, commands, close } = openTestWorkbook({ Kitchen: {}, 'Unit prices': {} });
  const scroll = vi.fn((_accessor: unknown, _params?: object) => true);
  commands.registerCommand({ id: ScrollToCellCommand.id, type: CommandType.COMMAND, handler: scroll });
  const range = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 };
  const selections = injector.get(SheetsSelectionsService);
  selections.setSelections([{ range, primary: null, style: null }]);
  expect(selectAddress(commands, workbook, address)).toBe(isFound);
  expect(workbook.getActiveSheet().getName()).toBe(tab);
  expect(selections.getCurrentLastSelection()?.range.startRow).toBe(row);
  const shown = scroll.mock.lastCall?.[1];
  if (isFound) expect(shown).toMatchObject({ range: { startRow: row, endRow: row, startColumn: 2, endColumn: 2 } });
  close();
});
