import {
  InsertSheetCommand,
  RemoveSheetCommand,
  SetDefinedNameCommand,
  SetWorksheetNameCommand,
} from '@univerjs/preset-sheets-core';
import { ICommandService, RedoCommand, UndoCommand } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { whenCalculated } from './calculation.ts';
import { correctFormulas } from './correctFormulas.ts';
import { calculateAgainAfterRenaming } from './newNames.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

const MARGIN = { unitId: 'w', id: 'm', name: 'Margin', formulaOrRefString: 'Costs!$A$1' };
const BATH = { id: 'b', name: 'Sheet2', rowCount: 9, columnCount: 9, cellData: { 0: { 0: { v: 7 } } } };

test.each([
  {
    missing: 'name',
    formulas: ['=100*(1+Margin)', '=B2*2', '=100*margin'],
    error: '#NAME?',
    results: [150, 300, 50],
    prepare: [],
    steps: [
      [SetDefinedNameCommand.id, MARGIN, true],
      [UndoCommand.id, undefined, false],
      [RedoCommand.id, undefined, true],
    ],
  },
  {
    missing: 'tab',
    formulas: ['=SUM(Bath!A1:A9)+1', '=B2*2'],
    error: '#REF!',
    results: [8, 16],
    prepare: [InsertSheetCommand.id, { unitId: 'w', sheet: BATH }],
    steps: [
      [SetWorksheetNameCommand.id, { unitId: 'w', subUnitId: 'b', name: 'Bath' }, true],
      [UndoCommand.id, undefined, false],
      [RedoCommand.id, undefined, true],
      [RemoveSheetCommand.id, { unitId: 'w', subUnitId: 'b' }, false],
      [UndoCommand.id, undefined, true],
    ],
  },
] as const)('calculates formulas as soon as their $missing exists', async (example) => {
  const { formulas, error, results, steps } = example;
  const workbook = openEditedWorkbook({ Costs: [[0.5], ...formulas.map((formula) => [null, formula])] }, (injector) => {
    correctFormulas(injector);
    calculateAgainAfterRenaming(injector);
  });
  const commands = workbook.injector.get(ICommandService);
  const [prepare, params] = example.prepare;
  if (prepare) await commands.executeCommand(prepare, params);
  const shown = async () => {
    await whenCalculated(workbook.injector);
    return formulas.map((_, index) => workbook.value(index + 1, 1));
  };
  const errors = formulas.map(() => error);
  const seen = [await shown()];
  for (const [command, params] of steps) {
    await commands.executeCommand(command, params);
    seen.push(await shown());
  }
  expect(seen).toEqual([errors, ...steps.map(([, , exists]) => (exists ? results : errors))]);
  workbook.close();
});
