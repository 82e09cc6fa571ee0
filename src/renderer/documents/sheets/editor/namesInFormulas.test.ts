import { CopySheetCommand, RemoveSheetCommand, SetDefinedNameCommand } from '@univerjs/preset-sheets-core';
import { ICommandService, IUniverInstanceService, RedoCommand, UndoCommand, type Workbook } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { whenCalculated } from './calculation.ts';
import { correctFormulas } from './correctFormulas.ts';
import { separateCopiedTabs } from './namesInFormulas.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

const NAMES = {
  Prices: "'Living room'!$B$1:$B$2",
  WithTax: "=SUM(prices)*(1+'Living room'!$A$1)",
  Discount: 'Rates!$A$1',
};

test('calculates a copied tab with its own cells, although its formulas contain names', async () => {
  const formulas = ['=SUM(PRICES)', '=WithTax*2', '=SUM(Prices)*Discount&"Prices"', '=Discount*2'];
  const rows = [[0.5, 10], [null, 20], ...formulas.map((formula) => [null, formula])];
  const { injector, formula, value, close } = openEditedWorkbook(
    { 'Living room': rows, Rates: [[0.5]] },
    (injector) => {
      correctFormulas(injector);
      separateCopiedTabs(injector);
    },
  );
  const commands = injector.get(ICommandService);
  for (const [name, formulaOrRefString] of Object.entries(NAMES))
    await commands.executeCommand(SetDefinedNameCommand.id, { unitId: 'w', id: name, name, formulaOrRefString });
  await commands.executeCommand(CopySheetCommand.id, { unitId: 'w', subUnitId: 'Living room' });
  const workbook = injector.get(IUniverInstanceService).getUnit<Workbook>('w');
  const copy = workbook?.getSheetOrders()[1] ?? '';
  await commands.executeCommand(UndoCommand.id);
  await commands.executeCommand(RedoCommand.id);
  await commands.executeCommand(RemoveSheetCommand.id, { unitId: 'w', subUnitId: 'Living room' });
  await whenCalculated(injector);
  const places = formulas.map((_, index) => [index + 2, 1, copy] as const);
  expect(places.map((place) => formula(...place))).toEqual([
    '=SUM($B$1:$B$2)',
    '=(SUM($B$1:$B$2)*(1+$A$1))*2',
    '=SUM($B$1:$B$2)*Discount&"Prices"',
    '=Discount*2',
  ]);
  expect(places.map((place) => value(...place))).toEqual([30, 90, '15Prices', 1]);
  close();
});
