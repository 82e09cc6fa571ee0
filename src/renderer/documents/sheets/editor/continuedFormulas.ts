/**
 * Continues the formulas of a list when the user types a quantity or a price into an inserted row. Otherwise, the new item would
 * have no amount, and the total would miss it without any warning.
 */
import { type Injector, isNullCell } from '@univerjs/presets';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import { type Amounts, spansOf } from './addedAmounts.ts';
import { contains, readsOtherRows, referencesIn } from './formulaReferences.ts';
import { formulaReader } from './namesInFormulas.ts';
import type { CellFormula } from './workbookFormulas.ts';

/** Returns formulas like those of the item above, or below the heading, like those of the first item. Filled cells are kept. */
export function continuedFormulas(injector: Injector, { sheet, column: typed, rows }: Amounts): CellFormula[] {
  const formulaIn = formulaReader(injector, sheet);
  const isEmpty = (row: number, column: number) => isNullCell(sheet.getCellRaw(row, column));
  const end = sheet.getLastRowWithContent();
  return spansOf(rows, () => true).flatMap(([first, last]) => {
    const above = first - 1;
    const columns = Object.keys(sheet.getCellMatrix().getRow(above) ?? {}).map(Number);
    return columns.flatMap((column) => {
      const item = formulaIn(above, column) || isEmpty(above, column) ? above : last + 1;
      const formula = formulaIn(item, column);
      const isOfItem =
        referencesIn(formula).some(({ tab, columns }) => tab === null && contains(columns, [typed, typed])) &&
        !readsOtherRows(formula, { row: item, column });
      if (!isOfItem) return [];
      let below = last + 1;
      while (below <= end && isEmpty(below, column)) below += 1;
      const next = formulaIn(below, column);
      // Below the list, the user may write something else.
      const isInList = next === movedFormula(formula, below - item, 0) || readsOtherRows(next, { row: below, column });
      if (!isInList) return [];
      return Array.from({ length: last - above }, (_, index) => first + index)
        .filter((row) => isEmpty(row, column))
        .map((row) => ({ sheet, row, column, formula: movedFormula(formula, row - item, 0) }));
    });
  });
}
