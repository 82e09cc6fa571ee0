import { isTaxName } from '../../../../../../shared/office/itemNames.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { readQuantityAndUnit } from '../fieldText.ts';
import { BEGINS_WITH_NUMBER } from './pastedFields.ts';
import { pricesInText } from './pricesInText.ts';
import { type ColumnRole, type Lines, readWon, roleOfHeading, unitsOfColumns } from './tableItems.ts';

/**
 * Returns the numbers in columns that aren't pasted, with the names of their items. They can be the new prices beside pasted quantities.
 * Numbers that the estimate calculates itself are no loss. `items` are the rows after pasting, or null if the user knows that the row is
 * left out.
 */
export function listUnusedNumbers(
  lines: Lines,
  roles: readonly ColumnRole[],
  items: readonly (EstimateItem | null | undefined)[],
  unit: number,
): string[] {
  const units = unitsOfColumns(lines).map((own) => own ?? unit);
  const titles = roles.map((_, column) =>
    lines.flatMap((line) => (roleOfHeading(line[column]) === 'none' ? (line[column] ?? '') : [])),
  );
  const isNumber = (text: string, column: number) => {
    const [title] = titles[column] ?? [];
    if (title === undefined) return BEGINS_WITH_NUMBER.test(text) && /[1-9]/.test(text);
    // Remarks can be prices, but not the number of the row. The estimate calculates the VAT.
    return !isTaxName(title) && pricesInText(text).some(({ name }) => !name);
  };
  /** Whether the amounts are copied ones. Then, only further amounts would be a loss. */
  const isComplete = roles.includes('a') || (roles.includes('q') && roles.includes('p'));
  // Many tables have the same amounts with and without VAT.
  const rates = isComplete ? [1, 1.1, 1 / 1.1] : [1];
  const isKnown = (text: string, column: number, item: EstimateItem) => {
    const [{ price } = { price: '' }] = pricesInText(text);
    const won = Number(readWon(text, units[column]) ?? readWon(price, units[column]) ?? Number.NaN);
    const amount = estimateLineAmount(item) ?? 0;
    const known = isComplete || !roles.includes('p') ? [amount, Number(item.p)] : [amount];
    return (
      known.some((other) => rates.some((rate) => Math.abs(won - other * rate) < 1)) ||
      (!roles.includes('q') && readQuantityAndUnit(text, '')?.q === item.q) ||
      // Sizes, delivery times and the numbers of the rows are no amounts, or much smaller ones.
      (isComplete && !(Math.abs(won) > Math.abs(amount) / 1000))
    );
  };
  return lines.flatMap((line, row) => {
    const item = items[row];
    if (!item) return [];
    const texts = line.filter(
      (text, column) => roles[column] === 'none' && isNumber(text, column) && !isKnown(text, column, item),
    );
    return texts.length > 0 ? `${item.d} ${texts.join(' ')}`.trim() : [];
  });
}
