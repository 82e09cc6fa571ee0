/** Tells lump sums and totals apart in copied tables. Both often have an amount without a unit price. */
import { cleanEstimatePriceText } from '../../../../../shared/pages/estimateFields.ts';
import { ESTIMATE_ITEM_FIELDS } from '../../../../../shared/pages/pageEstimateContract.ts';
import {
  type EstimateCells,
  isClearTotal,
  isDiscountName,
  isPlainNumber,
  TOTAL,
  withoutLetterGaps,
} from './estimateColumns.ts';
import type { EstimateItemField } from './estimateFields.ts';
import { FIELD_FORMATS } from './fieldText.ts';

type Amounts = readonly (number | null)[];

const OVERHEAD =
  /이윤|관리비|잡비|처리비|운반비|청소비|설계비|감리비|보험료|수수료|overhead|profit|contingency|insurance|\bfee\b/i;

interface Guess {
  /** Whether a name such as "Waste disposal fee" can be the title of a section. */
  hasOverheadSections?: boolean;
  /** Whether rows such as "Installation" are lump sums, although they only have an amount. */
  hasOtherLumpSums?: boolean;
  /** Whether the sums of sections include such lump sums. */
  hasLumpSumsInSections?: boolean;
  /** Whether no title has an amount. A lump sum can be as large as the next item by chance. */
  hasPlainTitles?: boolean;
}

const GUESSES: readonly Guess[] = [
  { hasOtherLumpSums: true },
  { hasOverheadSections: true },
  { hasOtherLumpSums: true, hasOverheadSections: true },
  { hasOtherLumpSums: true, hasLumpSumsInSections: true },
  { hasOtherLumpSums: true, hasPlainTitles: true },
];

const TOTAL_NAME = 'Total';
/** Totals are often rounded. */
const ROUNDING = 0.01;
const WITH_VAT = 1.1;
const VAT = 0.1;

/**
 * Uses the amount of discounts, overheads and other lump sums as their price. Without it, they would be missing in the total
 * of the estimate. Removes the price of copied totals, which would be added to the items. `fields` are the fields of the
 * first columns, and the amount follows them. Returns null for the rows of a summary.
 */
export function withLumpSumsAsPrices(
  copied: readonly EstimateCells[],
  fields: readonly EstimateItemField[],
): (EstimateCells | null)[] {
  const [textPlace = -1, quantityPlace = -1, unitPlace = -1, pricePlace = -1] = ESTIMATE_ITEM_FIELDS.map((field) =>
    fields.indexOf(field),
  );
  const priceOf = (line: EstimateCells) => Number(FIELD_FORMATS.price.read(line[pricePlace] ?? '')) || 0;
  const quantityOf = (line: EstimateCells) => {
    const text = line[quantityPlace]?.trim() ?? '';
    const quantity = Number(text.replace(',', '') || 1);
    // Quantities such as "1식" contain their unit.
    return Number.isNaN(quantity) ? Number(FIELD_FORMATS.quantity.read(text)) : quantity;
  };
  const amountOf = (line: EstimateCells) =>
    isPlainNumber(line[fields.length]) ? Number(cleanEstimatePriceText(line[fields.length])) : 0;
  const sums = findSums(
    copied.map((line) => ({
      text: line[textPlace] ?? '',
      amount: amountOf(line) || priceOf(line) * quantityOf(line),
      hasQuantity: Boolean(line[quantityPlace]?.trim()),
    })),
  );
  const rows = copied.map((line, row) => {
    const name = sums.get(row);
    return name && textPlace >= 0 ? line.with(textPlace, `${line[textPlace]} (${name})`.trim()) : line;
  });
  const itemNames = namesOfItems(
    rows.map((line) => ({ text: line[textPlace] ?? '', amount: amountOf(line) || priceOf(line) * quantityOf(line) })),
  );
  const isTotalName = (text: string) => TOTAL.test(text) && !itemNames.has(text);
  const itemAmount = (line: EstimateCells) => {
    const isItem = priceOf(line) !== 0 && !isTotalName(line[textPlace] ?? '');
    return isItem ? amountOf(line) || priceOf(line) * quantityOf(line) : null;
  };
  const withPrices = (amounts: Amounts, guess: Guess) =>
    rows.map((line, row) => {
      const [text = '', quantity = '', unit = ''] = [
        line[textPlace],
        line[quantityPlace]?.trim(),
        line[unitPlace]?.trim(),
      ];
      const amount = amountOf(line);
      if (!amount || priceOf(line) || isTotalName(text)) return line;
      const isOverhead = OVERHEAD.test(text);
      const canBeTitle = Boolean(text) && !guess.hasPlainTitles && (!isOverhead || guess.hasOverheadSections);
      const isExact = isOverhead || guess.hasLumpSumsInSections;
      if (canBeTitle && isSumOfRows(amounts, row, text, amount, isExact)) return [text, '', '', '', String(amount)];
      // Overheads often have their percentage in place of a quantity.
      if (text && (unit === '%' || quantity.endsWith('%'))) {
        const percentage = quantity && !text.includes('%') ? ` ${quantity.replace('%', '')}%` : '';
        return [text + percentage, '', '', String(amount), String(amount)];
      }
      if (quantityOf(line) !== 1) {
        const price = amount / quantityOf(line);
        if (Number.isInteger(price)) return line.with(pricePlace, String(price));
        // Prices have no decimals, so a rounded one would change the amount.
        return [`${text} ${quantity}${unit}`.trim(), '', '', String(amount), String(amount)];
      }
      const isLumpSum = amount < 0 || Boolean(quantity || unit) || isOverhead || guess.hasOtherLumpSums;
      return isLumpSum ? line.with(pricePlace, line[fields.length]) : line;
    });
  const rateTotals = (lines: readonly EstimateCells[]) => {
    const amounts = lines.map(itemAmount);
    const sum = amounts.reduce<number>((before, amount) => before + (amount ?? 0), 0);
    const correct = lines.flatMap((line, row) => {
      const [text = '', total] = [line[textPlace], amountOf(line) || priceOf(line)];
      return isTotalName(text) && total && isSumOfRows(amounts, row, text, total, true) ? total : [];
    });
    // A total can also be the sum of the last rows by chance, so one that includes everything counts twice.
    const isComplete = correct.some((total) => Math.abs(total - sum) <= lines.length);
    return correct.length + Number(isComplete);
  };
  // Without quantities and prices, the table only consists of lump sums.
  const isPriceList = !rows.some((line) => priceOf(line) || line[quantityPlace]?.trim());
  let priced = withPrices(rows.map(itemAmount), { hasOtherLumpSums: isPriceList });
  const amounts = priced.map(itemAmount);
  const copiedAmounts = rows.map((line) =>
    isTotalName(line[textPlace] ?? '') ? null : amountOf(line) || priceOf(line) * quantityOf(line) || null,
  );
  // Rows with only a name and an amount can be lump sums or titles. The copied totals tell which.
  for (const guess of GUESSES) {
    const guessed = withPrices(guess.hasLumpSumsInSections ? copiedAmounts : amounts, guess);
    if (rateTotals(guessed) > rateTotals(priced)) priced = guessed;
  }
  const allAmounts = priced.map(itemAmount);
  const firstTotal = rows.findIndex((line) => isTotalName(line[textPlace] ?? '') && (amountOf(line) || priceOf(line)));
  // Two rooms can have the same total by chance, but only a summary has no quantities.
  const canBeSummary = priced.slice(0, Math.max(0, firstTotal)).every((line) => quantityOf(line) === 1);
  const summary = canBeSummary ? summaryRows(allAmounts, firstTotal) : new Set<number>();
  for (const row of summary) allAmounts[row] = null;
  return priced.map((line, row) => {
    if (summary.has(row)) return null;
    const [text = '', total] = [line[textPlace], amountOf(line) || priceOf(line)];
    const isTotal = isTotalName(text) && quantityOf(line) === 1 && total && isSumOfRows(allAmounts, row, text, total);
    return isTotal ? [text, '', '', '', String(total)] : line;
  });
}

/**
 * Finds totals and taxes with unknown names: they have no quantity, and their amount is the sum of the rows above, or 10% of
 * it. Returns what to add to their names.
 */
function findSums(rows: readonly ValuedRow[]): ReadonlyMap<number, string> {
  const found = new Map<number, string>();
  const isPriceList = !rows.some(({ hasQuantity }) => hasQuantity);
  let items: number[] = [];
  let section: number[] = [];
  for (const [row, { text, amount, hasQuantity }] of rows.entries()) {
    if (!amount) continue;
    if (TOTAL.test(text)) {
      section = [];
      continue;
    }
    const isNamed = OVERHEAD.test(text) || isDiscountName(text);
    const kind = hasQuantity || isNamed ? null : kindOfSum(amount, items, section, isPriceList ? 3 : 1);
    const all = sumOf(items) + amount;
    const later = rows.slice(row + 1);
    // Another total can include this row, and taxes are not taxed.
    const isItem = later.some((other) =>
      kind === 'VAT'
        ? !other.hasQuantity && isClose(other.amount, all * VAT, items.length)
        : TOTAL.test(other.text) && isClose(other.amount, all, items.length),
    );
    if (kind && !isItem) {
      found.set(row, kind);
      section = [];
    } else if (!isTitleOfRows(rows, row)) {
      items = [...items, amount];
      section = [...section, amount];
    }
  }
  return found;
}

interface ValuedRow {
  text: string;
  amount: number;
  hasQuantity: boolean;
}

function kindOfSum(amount: number, items: readonly number[], section: readonly number[], least: number) {
  const isSum = (numbers: readonly number[], factor = 1) =>
    numbers.length >= least && isClose(amount, sumOf(numbers) * factor, numbers.length);
  if (isSum(items) || isSum(section) || isSum(items, WITH_VAT)) return TOTAL_NAME;
  return isSum(items, VAT) ? 'VAT' : null;
}

/** Section titles can have the sum of the rows below them. */
function isTitleOfRows(rows: readonly ValuedRow[], row: number): boolean {
  const { amount = 0, hasQuantity = false } = rows[row] ?? {};
  const end = rows.findIndex((other, index) => index > row && !other.hasQuantity);
  const below = rows.slice(row + 1, end < 0 ? undefined : end).map((other) => other.amount);
  return !hasQuantity && below.length > 0 && isClose(amount, sumOf(below), below.length);
}

function sumOf(amounts: readonly number[]): number {
  return amounts.reduce((sum, amount) => sum + amount, 0);
}

/** Each of the added amounts can be rounded. */
function isClose(amount: number, sum: number, count: number): boolean {
  return Math.abs(amount - sum) <= Math.max(1, count / 2);
}

/**
 * Names the totals that have no name, because many tables end with a bare sum below their amounts. Otherwise, it would be
 * added to the estimate as another item.
 */
export function withNamedTotals(copied: readonly (readonly string[])[]): readonly (readonly string[])[] {
  const lines = copied.map((line) => line.map(withoutLetterGaps));
  const bareColumns = lines.map((line) => {
    const filled = line.flatMap((text, column) => (text.trim() ? column : []));
    const [column = 0] = filled;
    return filled.length === 1 && column > 0 && isPlainNumber(line[column]) ? column : null;
  });
  return lines.map((line, row) => {
    const column = bareColumns[row];
    if (!column) return line;
    const amounts = lines.map((other, place) => {
      const isItem =
        bareColumns[place] === null && isPlainNumber(other[column]) && !other.some((text) => TOTAL.test(text));
      const amount = isItem ? Number(cleanEstimatePriceText(other[column])) : null;
      return amount && other.some(isDiscountName) ? -Math.abs(amount) : amount;
    });
    const total = Number(cleanEstimatePriceText(line[column]));
    return isSumOfRows(amounts, row, TOTAL_NAME, total, true) ? line.with(0, TOTAL_NAME) : line;
  });
}

/**
 * Estimates can begin with a summary of their sections, which would be counted twice. Returns its rows up to the
 * first total: in their order, they are the sums of the rows below it.
 */
function summaryRows(amounts: Amounts, firstTotal: number): ReadonlySet<number> {
  const details = amounts.slice(firstTotal + 1).filter((amount) => amount !== null);
  // Overheads can follow the first total.
  for (const start of details.keys()) {
    const found = new Set<number>();
    let next = start;
    for (const [row, amount] of amounts.slice(0, Math.max(0, firstTotal)).entries()) {
      let sum = 0;
      const last = details.findIndex((detail, index) => {
        if (index >= next) sum += detail;
        return index >= next && Math.abs(sum - (amount ?? 0)) <= 1;
      });
      if (!amount || last < 0) continue;
      found.add(row);
      next = last + 1;
    }
    if (found.size > 1 && next === details.length && next - start > found.size) return found.add(firstTotal);
  }
  return new Set();
}

/** Returns names such as "Total painting" if their amount is not the sum of other rows. */
function namesOfItems(rows: readonly { text: string; amount: number }[]): ReadonlySet<string> {
  const names = new Set<string>();
  for (const [row, { text, amount }] of rows.entries()) {
    if (!amount || !TOTAL.test(text) || isClearTotal(text)) continue;
    const amounts = rows.map((other) =>
      TOTAL.test(other.text) && !names.has(other.text) ? null : other.amount || null,
    );
    if (!isSumOfRows(amounts, row, text, amount)) names.add(text);
  }
  return names;
}

/**
 * Returns whether the number is the sum of rows beside it. Section titles have the sum of the rows below them, and totals
 * usually that of the rows above.
 */
export function isSumOfRows(amounts: Amounts, row: number, text: string, total: number, isExact = false): boolean {
  // Every amount in an exact sum can be rounded differently.
  const tolerance = isExact ? amounts.length : Math.abs(total) * ROUNDING;
  const isTotal = TOTAL.test(text);
  const factors = isTotal ? [1, WITH_VAT, ...(/세|vat|tax|gst/i.test(text) ? [VAT] : [])] : [1];
  const ofTotals = isTotal ? [amounts.slice(0, row).toReversed(), amounts] : [];
  return [amounts.slice(row + 1), ...ofTotals].some((neighbors) => {
    let sum = 0;
    return neighbors.some((amount, index) => {
      sum += amount ?? 0;
      // In the middle of a section, a sum can be similar by chance.
      const isPossible = isExact || (neighbors[index + 1] ?? null) === null;
      return isPossible && sum !== 0 && factors.some((factor) => Math.abs(sum * factor - total) <= tolerance);
    });
  });
}
