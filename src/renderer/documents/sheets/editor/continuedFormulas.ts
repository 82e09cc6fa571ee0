/**
 * Continues the formulas of a list when the user types a quantity or a price into an inserted row. Otherwise, the new item would
 * have no amount, and the total would miss it without any warning.
 */
import { type Injector, isNullCell } from '@univerjs/presets';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import { type Amounts, spansOf } from './addedAmounts.ts';
import { contains, mayHaveRange, readsOtherRows, referencesIn } from './formulaReferences.ts';
import { formulaReader } from './namesInFormulas.ts';
import type { CellFormula } from './workbookFormulas.ts';

/** Returns formulas like those of the item above, or below the heading, like those of the first item. Filled cells are kept. */
export function continuedFormulas(injector: Injector, { sheet, column: typed, rows }: Amounts): CellFormula[] {
  const formulaIn = formulaReader(injector, sheet);
  const isEmpty = (row: number, column: number) => isNullCell(sheet.getCellRaw(row, column));
  const end = sheet.getLastRowWithContent();
  return spansOf(rows, () => true).flatMap(([first, last]) => {
    const above = first - 1;
    const filled = Object.keys(sheet.getCellMatrix().getRow(above) ?? {}).map(Number);
    return filled.flatMap((column) => {
      const reads = (formula: string, other: number) =>
        referencesIn(formula).some(({ tab, columns }) => tab === null && contains(columns, [other, other]));
      const item = formulaIn(above, column) || isEmpty(above, column) ? above : last + 1;
      const formula = formulaIn(item, column);
      if (!reads(formula, typed) || readsOtherRows(formula, { row: item, column })) return [];
      // Only a similar formula or a total below shows that this is a list.
      let below = Math.max(item, last) + 1;
      while (below <= end && isEmpty(below, column)) below += 1;
      const next = formulaIn(below, column);
      const isTotal = mayHaveRange(next) && reads(next, column) && readsOtherRows(next, { row: below, column });
      if (!isTotal && next !== movedFormula(formula, below - item, 0)) return [];
      return Array.from({ length: last - above }, (_, index) => first + index)
        .filter((row) => isEmpty(row, column))
        .map((row) => ({ sheet, row, column, formula: movedFormula(formula, row - item, 0) }));
    });
  });
}
