/** Finds out whether copied prices include VAT. Those of an estimate don't: it adds the VAT itself. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { exactNumber, isRounded } from './copiedNumbers.ts';
import type { CopiedRow } from './copiedRows.ts';
import { isTaxName } from './sumNames.ts';
import { excludesVat, includesVat } from './vatRemarks.ts';

export interface VatInPrices {
  /** The copied totals, the heading of the prices, another remark, or remarks on single items. */
  reason: 'totals' | 'heading' | 'remark' | 'items';
  /** The items with a remark of their own. Otherwise, all prices include VAT. */
  items: readonly EstimateItem[];
}

/** Returns whether a copied total says that it includes VAT, or the VAT or total above it proves that. */
export function isTotalWithVat(rows: readonly CopiedRow[], total: CopiedRow): boolean {
  const remark = total.cells.join('\n');
  const expected = rows.flatMap(({ kind, item }) => {
    const amount = kind === 'sum' ? (estimateLineAmount(item) ?? 0) : 0;
    return amount > 0 ? amount * (isTaxName(item.d) ? 11 : 1.1) : [];
  });
  const isProved = isRounded(estimateLineAmount(total.item) ?? 0, expected);
  return !excludesVat(remark) && (includesVat(remark) || isProved);
}

/** Returns null if the copied prices are without VAT. The copied totals decide, because a remark can be about one of them. */
export function findVatInPrices(rows: readonly CopiedRow[]): VatInPrices | null {
  const items = rows.filter(({ kind, item }) => kind === 'item' && estimateLineAmount(item) !== null);
  const others = rows.filter((row) => !items.includes(row));
  const sum = items.reduce((before, { item }) => before + (estimateLineAmount(item) ?? 0), 0);
  const hasNumber = (found: readonly CopiedRow[], amount: number) =>
    found.some(({ cells, item }) =>
      [...cells.map(exactNumber), estimateLineAmount(item)].some((number) => isRounded(number ?? 0, [amount])),
    );
  const taxes = others.filter(({ cells }) => cells.some(isTaxName));
  if (sum <= 0 || hasNumber(taxes, sum / 10) || hasNumber(others, sum * 1.1)) return null;
  const included = others.filter(({ cells }) => includesVat(cells.join('\n')));
  if (hasNumber(taxes, sum / 11) || hasNumber(included, sum)) return { reason: 'totals', items: [] };
  // Behind the amount, there can be another one that includes VAT.
  const isHeading = ({ kind, cells }: CopiedRow) => {
    const column = kind === 'heading' ? cells.findIndex(includesVat) : -1;
    return items.some(({ cells: line, item }) => {
      const number = exactNumber(line[column] ?? '');
      return number !== null && [Number(item.p), estimateLineAmount(item)].includes(number);
    });
  };
  if (others.some(isHeading)) return { reason: 'heading', items: [] };
  const isExcluded = others.some(({ cells }) => excludesVat(cells.join('\n')));
  if (!isExcluded && included.some(({ kind }) => kind !== 'heading')) return { reason: 'remark', items: [] };
  const own = items.filter(({ cells }) => includesVat(cells.join('\n')));
  return own.length > 0 ? { reason: 'items', items: own.map(({ item }) => item) } : null;
}
