/** Compares the sum of pasted items with the totals and the remarks about VAT in the copied text. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { canBeDiscount, isGrandTotal, isTaxName } from './rowNames.ts';
import { type EstimateCells, type Lines, numberIn } from './tableCells.ts';
import { VAT, WITH_VAT } from './unnamedSums.ts';

export interface VatInPrices {
  /** The copied totals, a remark such as "Prices include VAT", or remarks on single items. */
  reason: 'totals' | 'remark' | 'items';
  /** The items with a remark of their own. Otherwise, all prices include VAT. */
  items: readonly EstimateItem[];
}

export interface PricedLine {
  item: EstimateItem;
  /** The copied cells. */
  line: readonly string[];
}

/** Totals are often rounded down to 10,000 won, and large ones to 100,000 won. */
const ROUNDED_WON = 10_000;
const ROUNDED_PART = 0.005;
/** In small estimates, a rounded total without VAT must not look like one with VAT. */
const ROUNDED_PART_MAX = 0.03;

/** For example "VAT포함", "부가세 10% 포함" and "Prices include VAT", but not "부가세 미포함" or "VAT not included". */
const INCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)\s*(?:\(?10\s*%\)?\s*)?[가는은이를을도]?\s*(?:모두\s*|전부\s*)?포함(?!\s*(?:안|되지|하지|x|아님|별도))|(?<!not\s|n['’]t\s)\b(?:incl(?:\.|usive|uding|udes?|uded)?(?:\s+of)?|with)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)(?:\s+(?:is|are))?\s*(?:10\s*%\s*)?incl/i;
/** For example "VAT 별도", "부가세 미포함", "excl. VAT" and "VAT not included". */
const EXCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)[^\n\d,.]{0,4}(?:10\s*%\)?\s*)?[^\n\d,.]{0,4}(?:별도|미포함|불포함|제외|포함\s*(?:안|되지|하지|x|아님))|\b(?:excl\w*\.?(?:\s+of)?|without|before|plus|not\s+incl\w*)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)\s+(?:(?:is|are)\s+)?(?:not\s+incl|excl|extra)/i;
const NUMBER_IN_TEXT = /(\d[\d,]*(?:\.\d+)?)\s*(만)?/g;

/** Returns whether the copied total is the rounded sum, for example 8,989,000 for 8,989,200. */
export function isRoundedSum(total: number, sum: number): boolean {
  const [, zeros = ''] = /(0*)$/.exec(String(total)) ?? [];
  const size = Math.abs(sum);
  const most = Math.min(Math.max(ROUNDED_WON, size * ROUNDED_PART), size * ROUNDED_PART_MAX);
  // The amounts of single items can also be rounded.
  return Math.abs(total - sum) <= Math.min(most, 10 ** Math.max(2, zeros.length) - 1);
}

/**
 * Returns null if the estimate has the same total as the copied table, with or without VAT. `rows` have their copied amount
 * after the number of `fields`.
 */
export function findDifferentTotal(
  amounts: readonly (number | null)[],
  rows: readonly EstimateCells[],
  fields: number,
  correctTotals: ReadonlySet<number>,
) {
  const sum = amounts.reduce<number>((before, amount) => before + (amount ?? 0), 0);
  // Below the totals of sections, there can be other costs without a total.
  const lastTotal = rows.findLastIndex((cells) => isGrandTotal(cells[0]));
  const isSection = ([name]: EstimateCells, index: number) => name === rows[lastTotal]?.[0] && correctTotals.has(index);
  if (amounts.slice(lastTotal + 1).some(Boolean) && rows.filter(isSection).length > 1) return null;
  const totals = rows.flatMap(
    (cells) => (isGrandTotal(cells[0]) && Number(cleanEstimatePriceText(cells[fields]))) || [],
  );
  const isSum = (total: number) => [1, WITH_VAT].some((factor) => Math.abs(sum * factor - total) <= rows.length);
  // Below the total, there can be a lower price to pay. Several sections can have totals of their own.
  const lastCorrect = totals.findLastIndex(isSum);
  const reduced = totals.slice(lastCorrect + 1).findLast((total) => total < sum && total > sum / 2);
  if (lastCorrect >= 0) return reduced ? { sum, total: reduced } : null;
  const sumsOfTotals = [totals, [...new Set(totals)]].map((each) => each.reduce((before, next) => before + next, 0));
  const total = Math.max(0, ...totals);
  return total && !sumsOfTotals.some(isSum) ? { sum, total } : null;
}

/** Returns the item that must be subtracted to get the copied total. Its name must be that of a discount, too. */
export function findDiscountInTotal(
  possible: readonly EstimateItem[],
  { sum, total }: { sum: number; total: number },
): EstimateItem | undefined {
  return possible.find((item) => {
    const reduced = sum - 2 * (estimateLineAmount(item) ?? 0);
    return canBeDiscount(item.d) && [1, WITH_VAT].some((factor) => Math.abs(reduced * factor - total) <= 1);
  });
}

/**
 * Returns null if the copied prices are without VAT. The copied totals decide, because a remark such as "VAT included" can
 * belong to any of them. `others` are the copied lines that are not items, such as the header, totals and notes.
 */
export function findVatInPrices(priced: readonly PricedLine[], others: Lines, sum: number): VatInPrices | null {
  const lines = others.map((line) => ({ line, text: line.join('\n'), numbers: line.flatMap(numbersInText) }));
  const hasNumber = (found: typeof lines, amount: number) =>
    found.some(({ numbers }) => numbers.some((number) => isRoundedSum(number, amount)));
  const taxes = lines.filter(({ line }) => line.some(isTaxName));
  if (sum <= 0 || hasNumber(taxes, sum * VAT) || hasNumber(lines, sum * WITH_VAT)) return null;
  // The tax in a price with VAT is 1/11 of it.
  if (hasNumber(taxes, sum / 11)) return { reason: 'totals', items: [] };
  const isExcluded = lines.some(({ text }) => EXCLUDED_VAT.test(text));
  const included = lines.filter(({ text }) => INCLUDED_VAT.test(text) && !EXCLUDED_VAT.test(text));
  if (hasNumber(included, sum)) return { reason: isExcluded ? 'remark' : 'totals', items: [] };
  const isAboutPrices = ({ line }: (typeof lines)[number]) =>
    line.some((cell, column) => INCLUDED_VAT.test(cell) && !hasPriceWithout(priced, column));
  if (!isExcluded && included.some(isAboutPrices)) return { reason: 'remark', items: [] };
  const own = priced.filter(({ line }) => INCLUDED_VAT.test(line.join('\n')) && !EXCLUDED_VAT.test(line.join('\n')));
  return own.length > 0 ? { reason: 'items', items: own.map(({ item }) => item) } : null;
}

/** Also reads the numbers in sentences such as "총 8,989,000원 (부가세 포함)". */
function numbersInText(text: string): number[] {
  return [...text.matchAll(NUMBER_IN_TEXT)].map(
    ([, digits = '', unit]) => Number(digits.replaceAll(',', '')) * (unit ? 10_000 : 1),
  );
}

/** Behind the price or amount, there can be a column with the same one including VAT, which is not pasted. */
function hasPriceWithout(priced: readonly PricedLine[], column: number): boolean {
  return priced.some(({ line }) => {
    const price = numberIn(line[column]);
    return price && line.some((cell) => Math.abs((numberIn(cell) ?? 0) * WITH_VAT - price) <= 1);
  });
}
