/** Compares the sum of pasted items with the totals and the remarks about VAT in the copied text. */
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import { isGrandTotal, isTaxName } from './rowNames.ts';
import { type EstimateCells, isPlainNumber, type Lines, numberIn } from './tableCells.ts';
import { VAT, WITH_VAT } from './unnamedSums.ts';

/** For example "VAT포함", "부가세 10% 포함" and "Prices include VAT", but not "부가세 미포함" or "VAT not included". */
const INCLUDED_VAT =
  /(?:부가\s*(?:가치)?세|세금|vat|tax)\s*(?:\(?10\s*%\)?\s*)?[가는은이를을도]?\s*(?:모두\s*|전부\s*)?포함(?!\s*(?:안|되지|하지|x|아님|별도))|(?<!not\s|n['’]t\s)\b(?:incl(?:\.|usive|uding|udes?|uded)?(?:\s+of)?|with)\s*(?:10\s*%\s*)?(?:vat|tax|gst)\b|\b(?:vat|tax(?:es)?|gst)(?:\s+(?:is|are))?\s*(?:10\s*%\s*)?incl/i;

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

/**
 * Returns whether the copied prices already include VAT. `leftOut` are the copied lines that are not in the sum, such as totals
 * and taxes.
 */
export function includesVat(copied: Lines, leftOut: Lines, sum: number): boolean {
  const hasAmount = (lines: Lines, amount: number) =>
    lines.flat().some((cell) => isPlainNumber(cell) && Math.abs((numberIn(cell) ?? 0) - amount) <= copied.length);
  const taxes = leftOut.filter((line) => line.some(isTaxName));
  if (sum <= 0 || hasAmount(taxes, sum * VAT) || hasAmount(leftOut, sum * WITH_VAT)) return false;
  // The tax in a price with VAT is 1/11 of it.
  if (hasAmount(taxes, sum / 11)) return true;
  return copied.some((line) =>
    line.some((cell, column) => INCLUDED_VAT.test(cell) && !hasPriceWithout(copied, line, column)),
  );
}

/** Behind the price or amount, there can be a column with the same one including VAT, which is not pasted. */
function hasPriceWithout(copied: Lines, header: readonly string[], column: number): boolean {
  if (header.some(isPlainNumber)) return false;
  return copied.some((line) => {
    const price = numberIn(line[column]);
    return price && line.some((cell) => Math.abs((numberIn(cell) ?? 0) * WITH_VAT - price) <= 1);
  });
}
