/**
 * Continues the formulas of a list when the user types a number into the next row, like other spreadsheets. Otherwise, the new
 * item would have no amount, and the total would miss it without any warning.
 */
import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import { type Injector, isNullCell } from '@univerjs/presets';
import { isSumName } from '../../../../shared/office/itemNames.ts';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import type { Amounts } from './addedAmounts.ts';
import { patternAt } from './formulaFormats.ts';
import { columnsBasedOn, readsOtherRows } from './formulaReferences.ts';
import { formulaReader } from './namesInFormulas.ts';
import { type Changes, changeFormats, changeFormulas } from './workbookFormulas.ts';

/** Fewer equal formulas in the rows above may be single calculations. */
const MIN_ITEMS = 3;

/** `typed` is the column with the new number. The new cells also get the number format of the cells above. */
export function continueFormulas(injector: Injector, { sheet, column: typed, rows }: Amounts): Changes {
  const model = injector.get(FormulaDataModel);
  const formulaWithoutNames = formulaReader(injector, sheet);
  const columnsIn = (row: number) => Object.keys(sheet.getCellMatrix().getRow(row) ?? {}).map(Number);
  const isTotal = (row: number) =>
    columnsIn(row).some(
      (column) =>
        isSumName(String(sheet.getCellRaw(row, column)?.v ?? '')) ||
        readsOtherRows(formulaWithoutNames(row, column), { row, column }),
    );
  /** Returns the formula that the last items above this cell share, as it would be in this row. */
  const sharedFormula = (existing: number, row: number, column: number) => {
    const [formula = '', ...others] = Array.from({ length: MIN_ITEMS }, (_, index) => {
      const above = existing - index;
      const text = model.getFormulaStringByCell(above, column, sheet.getSheetId(), sheet.getUnitId()) ?? '';
      return movedFormula(text, row - above, 0);
    });
    return others.every((other) => other === formula) ? formula : '';
  };
  // The number of all items can be typed beside their total.
  const items = rows.filter((row) => !isTotal(row));
  let existing = -1;
  const formulas = items.flatMap((row, index) => {
    // Ctrl+Enter writes a number into several rows. The last row with existing formulas is above the first of them.
    if (items[index - 1] !== row - 1) existing = row - 1;
    const missing = columnsIn(existing).flatMap((column) => {
      const isOfItem = !readsOtherRows(formulaWithoutNames(existing, column), { row: existing, column });
      const formula = isOfItem && isNullCell(sheet.getCellRaw(row, column)) && sharedFormula(existing, row, column);
      return formula ? { sheet, row, column, formula, existing } : [];
    });
    // The VAT is calculated with the amount, and the amount with the typed quantity.
    const based = columnsBasedOn(
      [typed],
      missing.map(({ column }) => ({ column, formula: formulaWithoutNames(existing, column) })),
    );
    return missing.filter(({ column }) => based.has(column));
  });
  const formats = formulas.flatMap(({ row, column, existing }) => {
    const pattern = patternAt(sheet, existing, column);
    return pattern && !patternAt(sheet, row, column) ? { row, column, pattern } : [];
  });
  const changes = [changeFormulas(formulas), changeFormats(injector, sheet, formats)];
  return { redos: changes.flatMap(({ redos }) => redos), undos: changes.flatMap(({ undos }) => undos) };
}
