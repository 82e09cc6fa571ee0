/** Tells lump sums and totals apart in copied tables. Both often have an amount without a unit price. */
import { ESTIMATE_ITEM_FIELDS, type EstimateItem } from '../../../../../shared/pages/pageEstimateContract.ts';
import { canBeTotal, type EstimateCells, isClearTotal, isPayment, isPlainNumber } from './estimateColumns.ts';
import type { EstimateItemField } from './estimateFields.ts';
import { FIELD_FORMATS } from './fieldText.ts';
import { findSums, OVERHEAD, TAX, VAT, WITH_VAT } from './unnamedSums.ts';

type Amounts = readonly (number | null)[];

interface Guess {
  /** Whether a name such as "Waste disposal fee" can be the title of a section. */
  hasOverheadSections?: boolean;
  /** Whether the sums of sections include such lump sums. */
  hasLumpSumsInSections?: boolean;
  /** Whether no title has an amount. A lump sum can be as large as the next item by chance. */
  hasPlainTitles?: boolean;
}

const GUESSES: readonly Guess[] = [
  { hasOverheadSections: true },
  { hasLumpSumsInSections: true },
  { hasPlainTitles: true },
];

/** Totals are often rounded. */
const ROUNDING = 0.01;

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
  // Amounts such as "$1,200" and "€80,50" are not in won.
  const amountOf = (line: EstimateCells) => {
    const text = line[fields.length] ?? '';
    return isPlainNumber(text) ? Number(FIELD_FORMATS.price.read(text)) || 0 : 0;
  };
  const quantities = copied.map((line) => (line[quantityPlace]?.trim() ? quantityOf(line) : null));
  const copiedValues = copied.map((line) => amountOf(line) || priceOf(line) * quantityOf(line));
  const sums = findSums(
    copied.map((line, row) => {
      // Some totals also have the sum of the quantities.
      const isTotal = priceOf(line) === 0 && isSumAbove(quantities, row) && isSumAbove(copiedValues, row);
      return {
        text: line[textPlace] ?? '',
        amount: copiedValues[row] ?? 0,
        hasQuantity: quantities[row] !== null && !isTotal,
      };
    }),
  );
  const rows = copied.map((line, row) => {
    const kind = sums.get(row);
    if (!kind || textPlace < 0) return line;
    const amount = line[fields.length]?.trim() || line[pricePlace];
    // `isMarkedSum` recognizes these names.
    const name = kind === 'section' ? line[textPlace] : `${line[textPlace] ?? ''} (${kind})`.trim();
    return [name, '', '', '', amount];
  });
  const itemNames = namesOfItems(
    rows.map((line) => ({ text: line[textPlace] ?? '', amount: amountOf(line) || priceOf(line) * quantityOf(line) })),
  );
  // Without other items, payments such as a deposit are the items.
  const hasItems = copied.some((line, row) => copiedValues[row] && !canBeTotal(line[textPlace] ?? ''));
  const isTotalName = (text: string) => canBeTotal(text) && (hasItems || !isPayment(text)) && !itemNames.has(text);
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
      // The amount would be multiplied by the quantity that is already in the estimate.
      if (quantityPlace < 0) return line;
      // The user has pasted names into the column with the prices, so the next column isn't the amount.
      if (pricePlace === 0 && /\p{L}/u.test(line[pricePlace] ?? '')) return line;
      if (sums.get(row) === 'section' && !guess.hasPlainTitles) return line;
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
        const lumpSum = { d: `${text} ${quantity}${unit}`.trim(), q: '', u: '', p: String(amount) };
        return [...fields.map((field) => lumpSum[field]), String(amount)];
      }
      return line.with(pricePlace, line[fields.length]);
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
  let priced = withPrices(rows.map(itemAmount), {});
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

function isSumAbove(numbers: Amounts, row: number): boolean {
  const above = numbers.slice(0, row).filter((number) => number !== null);
  return above.some((_, start) => {
    const added = above.slice(start);
    return added.length > 1 && Math.abs(added.reduce((sum, number) => sum + number, 0) - (numbers[row] ?? 0)) < 0.001;
  });
}

/** The end of a name of a total or tax that was only recognized by its amount. */
const SUM_MARK = / ?\((?:Total|VAT)\)$/;

export function isMarkedSum(text: string): boolean {
  return SUM_MARK.test(text);
}

/**
 * Returns the item that a row without a price would be if its amount were not the sum or the tax of other rows. Returns null
 * for names such as "Total" and for rows without an amount in won. `cells` are those of all fields, and the amount.
 */
export function itemTakenForSum([text = '', , , price, amount = '']: EstimateCells): EstimateItem | null {
  const d = text.replace(SUM_MARK, '');
  const p = FIELD_FORMATS.price.read(amount) ?? '';
  return d && !price?.trim() && Number(p) && !canBeTotal(d) ? { d, q: '', u: '', p } : null;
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
    if (!amount || !canBeTotal(text) || isClearTotal(text)) continue;
    const amounts = rows.map((other) =>
      canBeTotal(other.text) && !names.has(other.text) ? null : other.amount || null,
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
  const isTotal = canBeTotal(text);
  const factors = isTotal ? [1, WITH_VAT, ...(TAX.test(text) ? [VAT] : [])] : [1];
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
