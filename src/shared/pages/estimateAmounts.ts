/** Calculates the amounts of an estimate in whole won. Invalid lines have no amount. */
import { cleanEstimatePriceText, cleanEstimateQuantityText } from './estimateFields.ts';
import type { EstimateItem } from './pageEstimateContract.ts';

export interface EstimateTotals {
  /** The amounts of all items, in their order. */
  lines: (number | null)[];
  subtotal: number | null;
  /** Null if an amount can't be calculated or the estimate has no VAT. */
  vat: number | null;
  total: number | null;
}

export const ESTIMATE_KRW_MAX = 999_999_999_999;

const MILLI = 1000n;

export function computeEstimateTotals(items: readonly EstimateItem[], { vat = true } = {}): EstimateTotals {
  const lines = items.map(estimateLineAmount);
  const subtotal = subtotalOf(lines.filter((amount) => amount !== null));
  const tax = vat && subtotal !== null ? Math.floor((subtotal + 5) / 10) : null;
  const total = subtotal === null ? null : subtotal + (tax ?? 0);
  if (total === null || total > ESTIMATE_KRW_MAX) return { lines, subtotal: null, vat: null, total: null };
  return { lines, subtotal, vat: tax, total };
}

/** Returns the amount of a line, or null. Discounts are rounded like prices: half a won is rounded away from zero. */
export function estimateLineAmount(item: EstimateItem | null | undefined): number | null {
  if (!item || isEstimateEmptyRow(item) || isEstimateTitleRow(item)) return null;
  const price = parseEstimatePrice(item.p);
  // A line without a quantity is a lump sum.
  const quantity = isBlank(item.q) ? Number(MILLI) : parseEstimateQuantityMilli(item.q);
  if (price === null || quantity === null) return null;
  // The product can have 22 digits, so it needs a BigInt.
  const product = BigInt(quantity) * BigInt(Math.abs(price));
  const amount = Number((product + MILLI / 2n) / MILLI);
  if (amount > ESTIMATE_KRW_MAX) return null;
  return price < 0 && amount > 0 ? -amount : amount;
}

/**
 * Returns the formula for a row of a spreadsheet that gives the same amount as `estimateLineAmount`, with the quantity in
 * column B and the unit price in column D. The amount is empty if one of them is a text such as "TBD".
 */
export function estimateAmountFormula(row: number): string {
  // Quantities have three decimals. Without the first rounding, 34.474 * 1250 is slightly below 43092.5.
  return `=IFERROR(ROUND(ROUND(IF(B${row}="",1,B${row})*D${row},3),0),"")`;
}

/**
 * Returns the formula for the sum of the amounts in column E, from the row of the column titles to the row above the sum.
 * SUM(E7:E21) would miss an item that somebody inserts right above the sum or right below the titles.
 */
export function estimateSumFormula(header: number, sum: number): string {
  return `=SUM(${itemCells('E', header, sum)})`;
}

/**
 * Returns the formula that shows `note` if an item has a price, but no amount. An inserted row has no formula for its
 * amount, so users could overlook that the total lacks the item.
 */
export function estimateOmissionFormula(header: number, sum: number, note: string): string {
  const [prices, amounts] = [itemCells('D', header, sum), itemCells('E', header, sum)];
  return `=IF(SUMPRODUCT((${prices}<>"")*(${amounts}=""))=0,"","${note}")`;
}

function itemCells(column: string, header: number, sum: number): string {
  // ROW() can return an array, which OFFSET() doesn't accept in all versions of Excel. MAX() returns a number.
  return `OFFSET(${column}${header},0,0,MAX(ROW(D${sum})-ROW(E${header})))`;
}

/** Titles and empty rows have no number. */
export function numberEstimateRows(items: readonly EstimateItem[]): (number | null)[] {
  let last = 0;
  return items.map((item) => {
    if (isEstimateEmptyRow(item) || isEstimateTitleRow(item)) return null;
    last += 1;
    return last;
  });
}

export function isEstimateEmptyRow(item: EstimateItem | null | undefined): boolean {
  return !item || (isBlank(item.d) && hasNoNumbers(item));
}

/**
 * Leaves out the empty rows, which Enter adds while the user types, and which keep copied names and prices beside each other. At least
 * one row remains.
 */
export function withoutEmptyRows(items: readonly EstimateItem[]): EstimateItem[] {
  const filled = items.filter((item) => !isEstimateEmptyRow(item));
  return filled.length > 0 ? filled : items.slice(0, 1);
}

/** Returns whether the row is a heading in the list of items. */
export function isEstimateTitleRow(item: EstimateItem | null | undefined): boolean {
  return Boolean(item) && !isBlank(item?.d) && hasNoNumbers(item);
}

/** Returns the quantity in thousandths, or null if it is missing or 0. */
export function parseEstimateQuantityMilli(value: unknown): number | null {
  const [whole = '', decimals = ''] = cleanEstimateQuantityText(value).split('.');
  return Number(whole + decimals.padEnd(3, '0')) || null;
}

export function parseEstimatePrice(value: unknown): number | null {
  const text = cleanEstimatePriceText(value);
  return /\d/.test(text) ? Number(text) + 0 : null;
}

/** Returns null if the sum is negative or exceeds the limit at any point, even if later discounts reduce it. */
function subtotalOf(amounts: readonly number[]): number | null {
  let sum = 0;
  let isTooLarge = false;
  for (const amount of amounts) {
    sum += amount;
    isTooLarge ||= Math.abs(sum) > ESTIMATE_KRW_MAX;
  }
  return amounts.length === 0 || isTooLarge || sum < 0 ? null : sum;
}

function hasNoNumbers(item: EstimateItem | null | undefined): boolean {
  return isBlank(item?.q) && isBlank(item?.u) && isBlank(item?.p);
}

function isBlank(text: string | undefined): boolean {
  return !text?.trim();
}
