/**
 * Finds copied amounts that aren't the product of their quantity and unit price, for example because somebody has only changed the
 * quantity. The estimate takes over the amount as a lump sum, so the user has to check it.
 */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { isDiscountName } from '../itemNames.ts';
import { type ColumnRole, type CopiedRow, type Lines, readRows, roleOfHeading, unitsOfColumns } from './tableItems.ts';

type Row = Pick<CopiedRow, 'item'> & { isTicked: boolean };

/** Returns the names of the ticked rows with such an amount, unless VAT, a unit, rounding or another column explains it. */
export function findChangedAmounts(
  lines: Lines,
  roles: readonly ColumnRole[],
  rows: readonly Row[],
  unit: number,
): string[] {
  // Material and labor are added, but only one of them has a unit price.
  if (roles.filter((role) => role === 'a').length !== 1) return [];
  const products = readRows(
    lines,
    roles.map((role) => (role === 'a' ? 'none' : role)),
    unit,
  );
  // A column such as "Days", "Discount" or "List price" can be part of the calculation, but not "No." and "Remarks".
  const others = roles.flatMap((role, column) =>
    role === 'none' && !lines.some((line) => roleOfHeading(line[column]) === 'none') ? [column] : [],
  );
  // Many suppliers leave out amounts below 1,000 won.
  const rounded = Math.max(1000, unit, ...unitsOfColumns(lines).map((own) => own ?? 1));
  const compared = rows.flatMap(({ item, isTicked }, row) => {
    const line = lines[row] ?? [];
    const product = products[row]?.item;
    const [amount, expected] = [estimateLineAmount(item), estimateLineAmount(product)];
    if (!isTicked || !product?.q || !amount || !expected) return [];
    if (others.some((column) => /\d/.test(line[column] ?? '')) || line.some(isDiscountName)) return [];
    const price = Math.abs(Number(product.p));
    // Spreadsheets can show 33.06 as "33.1", but calculate with all decimals.
    const [, decimals = ''] = product.q.split('.');
    const hidden = decimals ? price / 2 / 10 ** decimals.length : 0;
    return { name: item.d, amount, expected, rounding: Math.max(hidden, Math.min(rounded, price)) };
  });
  const changed = FACTORS.map((factor) =>
    compared.filter(({ amount, expected, rounding }) => Math.abs(amount - expected * factor) >= rounding),
  );
  // VAT and units are the same in all rows. Otherwise, 11 pieces with the amount of 10 would look like prices without VAT.
  const fewest = Math.min(...changed.map(({ length }) => length));
  return changed.find(({ length }) => length === fewest)?.map(({ name }) => name) ?? [];
}

/** VAT, and amounts in other units than the prices. */
const FACTORS = [1, 1.1, 1 / 1.1, 1000, 1 / 1000, 10_000, 1 / 10_000];
