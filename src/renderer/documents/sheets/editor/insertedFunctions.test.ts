import {
  IEditorBridgeService,
  IEditorService,
  IMenuManagerService,
  InsertFunctionCommand,
  InsertFunctionOperation,
  IShortcutService,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type IRange } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { whenCalculated } from './calculation.ts';
import { leaveOutHeadings } from './insertedFunctions.ts';
import { openEditedWorkbook, type Value } from './testWorkbook.ts';

const below: [number, number] = [4, 1];

test.each<[string, Value[][], [row: number, column: number], string]>([
  [
    'a year above',
    [
      ['Cost', 2023],
      ['Oak', 100],
      ['Lamp', 110],
      ['Work', 120],
    ],
    below,
    'B2:B4',
  ],
  [
    'a month above',
    [
      ['Cost', 1, 2],
      ['Oak', 100, 5],
      ['Lamp', 110, 5],
      ['Work', 120, 5],
    ],
    below,
    'B2:B4',
  ],
  ['another table above', [['Oak', 7, 7, 7], [], ['Name', 'May', 'June'], ['Kim', 3, 5]], [3, 3], 'B4:C4'],
  ['the total of another column', [['Oak', 7, 9], ['Lamp', 7, 9], [], ['Sum', '=SUM(B1:B2)']], [3, 2], 'C1:C3'],
  ['years below another table', [['Rate', 0.2], [], ['Cost', 2023, 2024], ['Oak', 100, 5]], below, 'B4'],
  [
    'an item whose numbers count up like months',
    [
      ['Days', 'Paint', 'Tiles', 'Lamps'],
      ['Hall', 2, 2, 1],
      ['Bath', 1, 2, 3],
      ['Attic', 4, 1, 1],
    ],
    below,
    'B2:B4',
  ],
  [
    'months below their year',
    [
      ['Plan', 2026, 2026, 2026],
      ['Cost', 1, 2, 3],
      ['Oak', 100, 5, 5],
      ['Lamp', 110, 5, 5],
    ],
    below,
    'B3:B4',
  ],
  [
    'days below their weekdays',
    [
      ['Hours', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri'],
      ['2026', 4, 5, 6, 7, 8],
      ['Kim', 8, 8, 8, 8, 8],
      ['Lee', 8, 8, 8, 8, 8],
    ],
    below,
    'B3:B4',
  ],
  [
    'hours that count up like days',
    [
      ['Hours', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri'],
      ['Kim', 8, 8, 8, 8, 8],
      ['Lee', 1, 2, 3, 4, 5],
      ['Park', 8, 8, 8, 8, 8],
    ],
    below,
    'B2:B4',
  ],
  [
    'no heading, but the price 2000 above',
    [
      ['Oak', 2000],
      ['Lamp', 110],
      ['Work', 120],
      ['Bin', 5],
    ],
    below,
    'B1:B4',
  ],
  [
    'a text above',
    [
      ['Cost', 'Price'],
      ['Oak', 2000],
      ['Lamp', 110],
      ['Work', 120],
    ],
    below,
    'B2:B4',
  ],
  [
    'a year on the left',
    [
      ['Year', 'Oak', 'Lamp'],
      [2023, 100, 200],
      [2024, 110, 210],
    ],
    [1, 3],
    'B2:C2',
  ],
  [
    'a text on the left',
    [
      ['Cost', 'May', 'June'],
      ['Oak', 2000, 2001],
    ],
    [1, 3],
    'B2:C2',
  ],
])('finds the amounts of a new total with %s', async (_name, rows, [row, column], range) => {
  const workbook = openEditedWorkbook({ Costs: rows }, (injector) => {
    injector.add([IEditorService, { useValue: {} as never }]);
    injector.add([IEditorBridgeService, { useValue: {} as never }]);
    injector.add([IShortcutService, { useValue: { registerShortcut: () => {} } as never }]);
    injector.add([IMenuManagerService, { useValue: { mergeMenu: () => {} } as never }]);
    leaveOutHeadings(injector);
  });
  const commands = workbook.injector.get(ICommandService);
  await whenCalculated(workbook.injector);
  for (const command of [InsertFunctionCommand, InsertFunctionOperation])
    if (!commands.hasCommand(command.id)) commands.registerCommand(command);
  // Two empty cells get their formulas at once. For one, the editor would open the cell.
  const selected = [workbook.cell(row, column, row, column), workbook.cell(row, column, row, column)] as IRange[];
  workbook.injector
    .get(SheetsSelectionsService)
    .setSelections(selected.map((range) => ({ range, primary: null, style: null })));
  await commands.executeCommand(InsertFunctionOperation.id, { value: 'AVERAGE' });
  expect(workbook.formula(row, column)).toBe(`=AVERAGE(${range})`);
  workbook.close();
});
