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
  const isCalculated = (text: string, column: number, item: EstimateItem) => {
    const won = readWon(text, units[column]);
    return (
      (won !== null && Number(won) === estimateLineAmount(item)) ||
      (!roles.includes('p') && won === item.p) ||
      (!roles.includes('q') && readQuantityAndUnit(text, '')?.q === item.q)
    );
  };
  return lines.flatMap((line, row) => {
    const item = items[row];
    if (!item) return [];
    const texts = line.filter(
      (text, column) => roles[column] === 'none' && isNumber(text, column) && !isCalculated(text, column, item),
    );
    return texts.length > 0 ? `${item.d} ${texts.join(' ')}`.trim() : [];
  });
}
