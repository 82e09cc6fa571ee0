import { SetDefinedNameCommand, SetWorksheetNameCommand } from '@univerjs/preset-sheets-core';
import { ICommandService } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { storeFilledFormulas } from './filledFormulas.ts';
import { formulaParts, keepFormulasWhole } from './formulaParts.ts';
import { keepSortedReferences } from './sortedReferences.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

/** Each formula is in row 2 and begins to read another row or name after the edits. */
test.each([
  [`=SUMIF(B:B, "*" & B2 & "*", C:C)`, `=SUMIF(B:B, "*" & B5 & "*", C:C)`],
  [`=IF(B2>1.10," ""B2"" ",.5) & '두 탭'!A1`, `=IF(B5>1.10," ""B2"" ",.5) & '세 "탭"'!A2`],
  [`=SUM({"a","b}";1,2},B2)*10%`, `=SUM({"a","b}";1,2},B5)*10%`],
  [`=IF(B2="Rate ", Rate *rate,XRate)`, `=IF(B5="Rate ", Tax *Tax,XRate)`],
  [`=SUM(B2:INDEX(B:B,3), 2:2, $B$2)`, `=SUM(B5:INDEX(B:B,3), 5:5, $B$3)`],
])('%s stays whole when it is edited', async (formula, edited) => {
  let commands: ICommandService | undefined;
  const workbook = openEditedWorkbook({ 표: [['a'], ['b', 2, formula]], '두 탭': [['a']] }, (injector) => {
    commands = injector.get(ICommandService);
    keepFormulasWhole(injector);
    storeFilledFormulas(injector);
    keepSortedReferences(injector);
  });
  const rate = { unitId: 'w', id: 'rate', formulaOrRefString: '=표!$B$1', localSheetId: 'AllDefaultWorkbook' };
  commands?.syncExecuteCommand(SetDefinedNameCommand.id, { ...rate, name: 'Rate' });
  await workbook.insertRow(0);
  await workbook.fillDown(2, 2, 3);
  await workbook.reorder(workbook.cell(3, 0, 4, 2), { 3: 4, 4: 3 });
  commands?.syncExecuteCommand(SetWorksheetNameCommand.id, { unitId: 'w', subUnitId: '두 탭', name: '세 "탭"' });
  commands?.syncExecuteCommand(SetDefinedNameCommand.id, { ...rate, name: 'Tax' });
  expect(workbook.formula(4, 2)).toBe(edited);
  workbook.close();
});

test.each([
  'IF(A1="a',
  'SUM((A1,',
  '{"a',
  `'두 탭`,
  'A1+#REF!+#DIV/0!',
  '"a"""&"',
  'B2*1.10+',
  '[Book.xlsx]Sheet1!A1:',
])('keeps every letter of %s, which the user is still typing', (formula) => {
  const parts = formulaParts(formula);
  expect(parts.map((part) => (typeof part === 'string' ? part : part.token)).join('')).toBe(formula);
  for (const part of parts)
    if (typeof part !== 'string') expect(formula.slice(part.startIndex, part.endIndex + 1)).toBe(part.token);
});
