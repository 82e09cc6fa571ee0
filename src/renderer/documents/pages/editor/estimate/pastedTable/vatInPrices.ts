/** Finds out whether copied prices include VAT. Those of an estimate don't: it adds the VAT itself. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { exactNumber, isRounded } from './copiedNumbers.ts';
import type { CopiedRow } from './copiedRows.ts';
import { isTaxName } from './sumNames.ts';

export interface VatInPrices {
  /** The copied totals, the heading of the prices, another remark, or remarks on single items. */
  reason: 'totals' | 'heading' | 'remark' | 'items';
  /** The items with a remark of their own. Otherwise, all prices include VAT. */
  items: readonly EstimateItem[];
}
/** For example "VAT포함", "부가세 10% 포함" and "Prices include VAT", but not "부가세 미포함" or "VAT not included". */
const INCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)\s*(?:\(?10\s*%\)?\s*)?[가는은이를을도]?\s*(?:모두\s*|전부\s*)?포함(?!\s*(?:안|되지|하지|x|아님|별도))|(?<!not\s|n['’]t\s)\b(?:incl(?:\.|usive|uding|udes?|uded)?(?:\s+of)?|with)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)(?:\s+(?:is|are))?\s*(?:10\s*%\s*)?incl/i;
/** For example "VAT 별도", "부가세 미포함", "excl. VAT" and "VAT not included". */
const EXCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)[^\n\d,.]{0,4}(?:10\s*%\)?\s*)?[^\n\d,.]{0,4}(?:별도|미포함|불포함|제외|포함\s*(?:안|되지|하지|x|아님))|\b(?:excl\w*\.?(?:\s+of)?|without|before|plus|not\s+incl\w*)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)\s+(?:(?:is|are)\s+)?(?:not\s+incl|excl|extra)/i;

const isIncluded = (text: string) => INCLUDED_VAT.test(text) && !EXCLUDED_VAT.test(text);

/** Returns whether a copied total says that it includes VAT, or the VAT or total above it proves that. */
export function isTotalWithVat(rows: readonly CopiedRow[], total: CopiedRow): boolean {
  const remark = total.cells.join('\n');
  const expected = rows.flatMap(({ kind, item }) => {
    const amount = kind === 'sum' ? (estimateLineAmount(item) ?? 0) : 0;
    return amount > 0 ? amount * (isTaxName(item.d) ? 11 : 1.1) : [];
  });
  const isProved = isRounded(estimateLineAmount(total.item) ?? 0, expected);
  return !EXCLUDED_VAT.test(remark) && (isIncluded(remark) || isProved);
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
  const included = others.filter(({ cells }) => isIncluded(cells.join('\n')));
  if (hasNumber(taxes, sum / 11) || hasNumber(included, sum)) return { reason: 'totals', items: [] };
  // Behind the amount, there can be another one that includes VAT.
  const isHeading = ({ kind, cells }: CopiedRow) => {
    const column = kind === 'heading' ? cells.findIndex(isIncluded) : -1;
    return items.some(({ cells: line, item }) => {
      const number = exactNumber(line[column] ?? '');
      return number !== null && [Number(item.p), estimateLineAmount(item)].includes(number);
    });
  };
  if (others.some(isHeading)) return { reason: 'heading', items: [] };
  const isExcluded = others.some(({ cells }) => EXCLUDED_VAT.test(cells.join('\n')));
  if (!isExcluded && included.some(({ kind }) => kind !== 'heading')) return { reason: 'remark', items: [] };
  const own = items.filter(({ cells }) => isIncluded(cells.join('\n')));
  return own.length > 0 ? { reason: 'items', items: own.map(({ item }) => item) } : null;
}
