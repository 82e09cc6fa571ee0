import {
  ConditionalFormattingRuleModel,
  SetConditionalRuleMutation,
} from '@univerjs/preset-sheets-conditional-formatting';
import { SetWorksheetNameCommand } from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import { renameTabsInRules } from './renamedTabs.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test('lets conditional colors still read a tab that is renamed', async () => {
  const { injector, commands, close } = openTestWorkbook({ Kitchen: {}, Rates: {} });
  injector.add([ConditionalFormattingRuleModel]);
  commands.registerCommand(SetConditionalRuleMutation);
  const model = injector.get(ConditionalFormattingRuleModel);
  const rule = (value: string) => ({ type: 'highlightCell', subType: 'formula', value, style: {} }) as never;
  const ranges = [{ startRow: 1, endRow: 4, startColumn: 0, endColumn: 0 }];
  model.addRule('w', 'Kitchen', { cfId: 'a', ranges, stopIfTrue: false, rule: rule('=$A2>Rates!$B$3+Kitchen!A1') });
  renameTabsInRules(injector);
  await commands.executeCommand(SetWorksheetNameCommand.id, { subUnitId: 'Rates', name: 'Unit prices' });
  expect(model.getRule('w', 'Kitchen', 'a')?.rule).toMatchObject({ value: "=$A2>'Unit prices'!$B$3+Kitchen!A1" });
  close();
});
