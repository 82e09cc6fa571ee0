/** Tells lump sums and totals apart in copied tables. Both often have an amount without a unit price. */
import { cleanEstimatePriceText } from '../../../../../shared/pages/estimateFields.ts';
import { ESTIMATE_ITEM_FIELDS } from '../../../../../shared/pages/pageEstimateContract.ts';
import { type EstimateCells, isPlainNumber, TOTAL } from './estimateColumns.ts';
import type { EstimateItemField } from './estimateFields.ts';
import { FIELD_FORMATS } from './fieldText.ts';

type Amounts = readonly (number | null)[];

const OVERHEAD =
  /이윤|관리비|잡비|처리비|운반비|청소비|설계비|감리비|보험료|수수료|overhead|profit|contingency|insurance|\bfee\b/i;
/** Totals are often rounded. */
const ROUNDING = 0.01;
const WITH_VAT = 1.1;
const VAT = 0.1;

/**
 * Uses the amount of discounts, overheads and other lump sums as their price. Without it, they would be missing in the total
 * of the estimate. Removes the price of copied totals, which would be added to the items. `fields` are the fields of the
 * first columns, and the amount follows them.
 */
export function withLumpSumsAsPrices(
  rows: readonly EstimateCells[],
  fields: readonly EstimateItemField[],
): EstimateCells[] {
  const [textPlace = -1, quantityPlace = -1, unitPlace = -1, pricePlace = -1] = ESTIMATE_ITEM_FIELDS.map((field) =>
    fields.indexOf(field),
  );
  const priceOf = (line: EstimateCells) => Number(FIELD_FORMATS.price.read(line[pricePlace] ?? '')) || 0;
  const quantityOf = (line: EstimateCells) => Number(line[quantityPlace]?.trim().replace(',', '') || 1);
  const amountOf = (line: EstimateCells) =>
    isPlainNumber(line[fields.length]) ? Number(cleanEstimatePriceText(line[fields.length])) : 0;
  const amounts = rows.map((line) => (priceOf(line) ? amountOf(line) || priceOf(line) * quantityOf(line) : null));
  return rows.map((line, row) => {
    const [text = '', quantity, unit] = [line[textPlace], line[quantityPlace]?.trim(), line[unitPlace]?.trim()];
    const amount = amountOf(line) || priceOf(line);
    if (!amount || quantityOf(line) !== 1) return line;
    const isSum = isSumOfRows(amounts, row, text, amount, Math.abs(amount) * ROUNDING);
    const isTitle = Boolean(text) && !priceOf(line) && !OVERHEAD.test(text);
    if (isSum && (isTitle || TOTAL.test(text))) {
      amounts[row] = null; // The next total doesn't include this one.
      return [text, '', '', '', String(amount)];
    }
    if (priceOf(line)) return line;
    const isItem = Boolean(quantity || unit) || OVERHEAD.test(text);
    const isLumpSum = amount < 0 || (isItem && !TOTAL.test(text));
    return isLumpSum ? line.with(pricePlace, line[fields.length]) : line;
  });
}

/**
 * Returns whether the number is the sum of rows beside it. Section titles have the sum of the rows below them, and totals
 * usually that of the rows above.
 */
export function isSumOfRows(amounts: Amounts, row: number, text: string, total: number, tolerance: number): boolean {
  const isTotal = TOTAL.test(text);
  const factors = isTotal ? [1, WITH_VAT, VAT] : [1];
  return [amounts.slice(row + 1), isTotal ? amounts.slice(0, row).toReversed() : []].some((neighbors) => {
    let sum = 0;
    return neighbors.some((amount) => {
      sum += amount ?? 0;
      return sum !== 0 && factors.some((factor) => Math.abs(sum * factor - total) <= tolerance);
    });
  });
}
