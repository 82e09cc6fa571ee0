import { FormulaRefRangeService } from '@univerjs/preset-sheets-core';
import { type Injector, type IRange, RANGE_TYPE } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { moveFixedReferencesOfRules } from './ruleReferences.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

moveFixedReferencesOfRules();

type Workbook = ReturnType<typeof openEditedWorkbook>;

/** Returns the rules, and the cells that they apply to, after a rule of `tab` has been changed by an edit in the tab "Kitchen". */
async function rulesAfter(
  edit: (workbook: Workbook) => Promise<boolean>,
  range: IRange,
  formulas: string[],
  tab = 'Kitchen',
) {
  let service: FormulaRefRangeService | undefined;
  const workbook = openEditedWorkbook({ Kitchen: [['Price']], Summary: [] }, (injector: Injector) => {
    service = injector.get(FormulaRefRangeService);
  });
  const rules: string[] = [];
  service?.registerRangeFormula('w', tab, [range], formulas, (changed) => {
    for (const { ranges, formulas } of changed) {
      const names = ranges.map(
        (r) => `${'ABCDEFG'[r.startColumn]}${r.startRow + 1}:${'ABCDEFG'[r.endColumn]}${r.endRow + 1}`,
      );
      rules.push(`${names} ${formulas.join(' ')}`);
    }
    return { redos: [], undos: [] };
  });
  await edit(workbook);
  workbook.close();
  return rules;
}

test.each<[string, (workbook: Workbook) => Promise<boolean>, string]>([
  ['a row is inserted above', ({ insertRow }) => insertRow(0), 'D3:D6 =$D3>$D$8 =COUNTIF($D$3:$D$6,$D3)'],
  ['a row is inserted in the table', ({ insertRow }) => insertRow(3), 'D2:D6 =$D2>$D$8 =COUNTIF($D$2:$D$6,$D2)'],
  ['a row is inserted below the table', ({ insertRow }) => insertRow(5), 'D2:D5 =$D2>$D$8 =COUNTIF($D$2:$D$5,$D2)'],
  ['a row is removed', ({ removeRow }) => removeRow(1), 'D2:D4 =$D2>$D$6 =COUNTIF($D$2:$D$4,$D2)'],
  ['a column is inserted', ({ insertColumn }) => insertColumn(1), 'E2:E5 =$E2>$E$7 =COUNTIF($E$2:$E$5,$E2)'],
  ['a row of the table is dragged', ({ dragRows }) => dragRows(2, 5), 'D2:D5 =$D2>$D$7 =COUNTIF($D$2:$D$5,$D2)'],
  ['the fixed row is dragged', ({ dragRows }) => dragRows(6, 9), 'D2:D5 =$D2>$D$9 =COUNTIF($D$2:$D$5,$D2)'],
  ['the fixed cell is cut', ({ cut, cell }) => cut(cell(6, 3), cell(8, 5)), 'D2:D5 =$D2>$F$9 =COUNTIF($D$2:$D$5,$D2)'],
  [
    'the whole table is cut',
    ({ cut, cell }) => cut(cell(1, 3, 4), cell(2, 5, 5)),
    'F3:F6 =$F3>$D$7 =COUNTIF($F$3:$F$6,$F3)',
  ],
  [
    'cells are inserted above the fixed one',
    ({ insertCells, cell }) => insertCells(cell(5, 3)),
    'D2:D5 =$D2>$D$8 =COUNTIF($D$2:$D$5,$D2)',
  ],
])('the fixed cells of a rule follow when %s', async (_name, edit, expected) => {
  const range = { startRow: 1, endRow: 4, startColumn: 3, endColumn: 3 };
  expect(await rulesAfter(edit, range, ['=$D2>$D$7', '=COUNTIF($D$2:$D$5,$D2)'])).toEqual([expected]);
});

test.each<[string, (workbook: Workbook) => Promise<boolean>, string]>([
  ['the first row is removed', ({ removeRow }) => removeRow(0), 'D1:D199 =$D1>$D$6 5'],
  ['a row is inserted above all others', ({ insertRow }) => insertRow(0), 'D1:D201 =$D1>$D$8 5'],
  ['the first rows are dragged', ({ dragRows }) => dragRows(0, 9, 1), 'D1:D200 =$D1>$D$5 5'],
  ['a column is inserted', ({ insertColumn }) => insertColumn(1), 'E1:E200 =$E1>$E$7 5'],
  ['the column is cut', ({ cut, cell }) => cut(cell(0, 3, 199), cell(0, 5, 199, 5)), 'F1:F200 =$F1>$F$7 5'],
])('a rule for a whole column still reads the row of each cell when %s', async (_name, edit, expected) => {
  const range = { startRow: 0, endRow: 199, startColumn: 3, endColumn: 3, rangeType: RANGE_TYPE.COLUMN };
  expect(await rulesAfter(edit, range, ['=$D1>$D$7', 5 as never])).toEqual([expected]);
});

test.each<[string, (workbook: Workbook) => Promise<boolean>, string]>([
  ['a row is inserted above', ({ insertRow }) => insertRow(0), '=$D2>Kitchen!$B$4 =D2<>Kitchen!D3'],
  ['a row is inserted between', ({ insertRow }) => insertRow(2), '=$D2>Kitchen!$B$4 =D2<>Kitchen!D2'],
  ['the first row is removed', ({ removeRow }) => removeRow(1), '=$D2>Kitchen!$B$2 =D2<>Kitchen!D2'],
  ['the fixed cell is cut', ({ cut, cell }) => cut(cell(2, 1), cell(6, 0)), '=$D2>Kitchen!$A$7 =D2<>Kitchen!D2'],
])('a rule that reads another tab keeps its colors in place when %s there', async (_name, edit, expected) => {
  const range = { startRow: 1, endRow: 4, startColumn: 3, endColumn: 3 };
  const formulas = ['=$D2>Kitchen!$B$3', '=D2<>Kitchen!D2'];
  expect(await rulesAfter(edit, range, formulas, 'Summary')).toEqual([`D2:D5 ${expected}`]);
});

test('rows can be inserted although a rule reads a tab that was removed', async () => {
  const range = { startRow: 1, endRow: 4, startColumn: 3, endColumn: 3 };
  expect(await rulesAfter(({ insertRow }) => insertRow(2), range, ['=$D2>Gone!$D$7'])).toEqual([
    'D2:D6 =$D2>Gone!$D$7',
  ]);
});
