import {
  ConditionalFormattingRuleModel,
  SetConditionalRuleMutation,
} from '@univerjs/preset-sheets-conditional-formatting';
import { MoveRangeCommand, SetWorksheetNameCommand } from '@univerjs/preset-sheets-core';
import { UndoCommand } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { keepTabsInRules } from './tabsInRules.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const cell = (row: number, column: number) => ({ startRow: row, endRow: row, startColumn: column, endColumn: column });

test.each([
  [
    'a tab that is renamed',
    SetWorksheetNameCommand.id,
    { subUnitId: 'Rates', name: 'Unit prices' },
    "=$A2>'Unit prices'!$B$3+$C$1+'Unit prices'!B3",
  ],
  [
    'a fixed cell that is cut and pasted into a third tab',
    MoveRangeCommand.id,
    { fromSubUnitId: 'Rates', toSubUnitId: 'Notes', fromRange: cell(2, 1), toRange: cell(4, 3) },
    '=$A2>Notes!$D$5+$C$1+Rates!B3',
  ],
  [
    'a fixed cell of its own tab that is cut and pasted into another one',
    MoveRangeCommand.id,
    { fromSubUnitId: 'Kitchen', toSubUnitId: 'Notes', fromRange: cell(0, 2), toRange: cell(0, 0) },
    '=$A2>Rates!$B$3+Notes!$A$1+Rates!B3',
  ],
])('lets conditional colors still read %s', async (_name, command, params, expected) => {
  const { injector, commands, close } = openTestWorkbook({ Kitchen: {}, Rates: {}, Notes: {} });
  injector.add([ConditionalFormattingRuleModel]);
  commands.registerCommand(SetConditionalRuleMutation);
  const model = injector.get(ConditionalFormattingRuleModel);
  const rule = (value: string) => ({ type: 'highlightCell', subType: 'formula', value, style: {} }) as never;
  const ranges = [{ startRow: 1, endRow: 4, startColumn: 0, endColumn: 0 }];
  const formula = '=$A2>Rates!$B$3+$C$1+Rates!B3';
  model.addRule('w', 'Kitchen', { cfId: 'a', ranges, stopIfTrue: false, rule: rule(formula) });
  keepTabsInRules(injector);
  await commands.executeCommand(command, params);
  expect(model.getRule('w', 'Kitchen', 'a')?.rule).toMatchObject({ value: expected });
  commands.syncExecuteCommand(UndoCommand.id);
  expect(model.getRule('w', 'Kitchen', 'a')?.rule).toMatchObject({ value: formula });
  close();
});
