/**
 * Gives a copied estimate formulas, like those of the template for estimates. Otherwise, its amounts and totals would stay the
 * same if somebody changes a quantity in the sheet. The copy only says which cells are calculated, so that other programs show
 * the amounts, and no formula comes from the clipboard.
 */
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import { estimateAmountFormula } from '../../../../shared/pages/estimateAmounts.ts';

/** The column of the amounts in the formulas of the template. */
const AMOUNTS = 4;

/** Returns the calculated cells with a code for `estimateFormula`. */
export function findEstimateAmounts(page: ParentNode): [cell: HTMLTableCellElement, code: string][] {
  return [...page.querySelectorAll('.page-estimate table')].flatMap((table) => {
    const amountsIn = (part: string) => [
      ...table.querySelectorAll<HTMLTableCellElement>(`${part} td[data-column="a"]`),
    ];
    const items = amountsIn('tbody');
    const sums = [`sum${items.length}`, 'vat', 'total'];
    return [
      ...items.map((cell): [HTMLTableCellElement, string] => [cell, 'item']),
      ...amountsIn('tfoot').map((cell, index): [HTMLTableCellElement, string] => [cell, sums[index] ?? '']),
    ];
  });
}

/** Returns the formula for the cell where the amount is pasted, or null if the code is unknown. */
export function estimateFormula(code: string, cell: { row: number; column: number }): string | null {
  // Rows of a spreadsheet are numbered from 1.
  const row = cell.row + 1;
  const [, part, items] = /^([a-z]+)(\d*)$/.exec(code) ?? [];
  const formulas = new Map([
    ['item', estimateAmountFormula(row)],
    // Unlike the sum of an Excel file, it doesn't need the column titles, so it stays right if they are deleted or not copied.
    // `growingTotals.ts` adds new items to it.
    ['sum', `=SUM(E${row - Number(items)}:E${row - 1})`],
    ['vat', `=ROUND(E${row - 1}/10,0)`],
    ['total', `=E${row - 2}+E${row - 1}`],
  ]);
  const formula = formulas.get(part ?? '');
  return formula ? movedFormula(formula, 0, cell.column - AMOUNTS) : null;
}
