/** Tells lump sums and totals apart in copied tables. Both often have an amount without a unit price. */
import { cleanOneLine } from '../../../../../../shared/pages/estimateFields.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_FIELDS,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { FIELD_FORMATS } from '../fieldText.ts';
import { findFirstPayment } from './paymentRows.ts';
import { canBeTotal, isClearTotal, isPaymentName, isSectionTotal, OVERHEAD, TAX } from './rowNames.ts';
import { type EstimateCells, isPlainNumber } from './tableCells.ts';
import { findSums, type SumKind, VAT, WITH_VAT } from './unnamedSums.ts';

type Amounts = readonly (number | null)[];
type IsName = (text: string) => boolean;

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
  const reader = createCellReader(fields);
  const { nameOf, quantityOf, totalOf, lineAmountOf } = reader;
  const copiedRows = readRows(copied, reader);
  // Payments can have their percentage in place of a quantity.
  const isPercentage = (row: number) => reader.quantityText(copied[row] ?? []).endsWith('%');
  const firstPayment = findFirstPayment(
    copiedRows.map((row, index) => (isPercentage(index) ? { ...row, hasQuantity: false } : row)),
  );
  const read = copiedRows.map((row, index) => (index < firstPayment ? row : { ...row, amount: 0 }));
  const firstCost = costNamedLikeTotal(read);
  const sums = findSums(read.map((row) => (row === firstCost ? { ...row, text: '' } : row)));
  const isPayment = (row: number) => row >= firstPayment && !canBeTotal(copiedRows[row]?.text);
  const kindOf = (row: number) => (isPayment(row) && copiedRows[row]?.amount ? 'payment row' : sums.get(row));
  const rows = copied.map((line, row) => markSum(line, kindOf(row), reader));
  const itemNames = namesOfItems(
    rows.slice(0, firstPayment).map((line) => ({ text: nameOf(line), amount: lineAmountOf(line) })),
    firstCost?.text,
  );
  // Without other items, payments such as a deposit are the items.
  const hasItems = copied.some((line) => lineAmountOf(line) && !canBeTotal(nameOf(line)));
  const sections = hasItems ? new Set() : namesOfSections(read);
  const isTotalName = (text: string) =>
    isMarkedSum(text) ||
    (canBeTotal(text) && (hasItems || !isPaymentName(text)) && !itemNames.has(text) && !sections.has(text));
  const isTotal = (line: EstimateCells) => isTotalName(nameOf(line)) && totalOf(line) !== 0;
  const priced = withBestPrices(rows, sums, reader, isTotalName);
  const amounts = priced.map((line) => itemAmount(line, reader, isTotalName));
  const firstTotal = rows.findIndex(isTotal);
  // Two rooms can have the same total by chance, but only a summary has no quantities.
  const canBeSummary = priced.slice(0, Math.max(0, firstTotal)).every((line) => quantityOf(line) === 1);
  const summary = canBeSummary ? summaryRows(amounts, firstTotal) : new Set<number>();
  for (const row of summary) amounts[row] = null;
  return priced.map((line, row) => {
    if (summary.has(row)) return null;
    const [text, total] = [nameOf(line), totalOf(line)];
    const isCorrect = isTotal(line) && quantityOf(line) === 1 && isSumOfRows(amounts, row, text, total);
    return isCorrect ? [text, '', '', '', String(total)] : line;
  });
}

type CellReader = ReturnType<typeof createCellReader>;

/** Reads the cells of rows that begin with these fields. */
function createCellReader(fields: readonly EstimateItemField[]) {
  const [namePlace = -1, quantityPlace = -1, unitPlace = -1, pricePlace = -1] = ESTIMATE_ITEM_FIELDS.map((field) =>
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
  return {
    fields,
    nameOf: (line: EstimateCells) => line[namePlace] ?? '',
    quantityText: (line: EstimateCells) => line[quantityPlace]?.trim() ?? '',
    unitOf: (line: EstimateCells) => line[unitPlace]?.trim() ?? '',
    withPrice: (line: EstimateCells, price: string | undefined) => line.with(pricePlace, price),
    quantityOf,
    priceOf,
    amountOf,
    totalOf: (line: EstimateCells) => amountOf(line) || priceOf(line),
    lineAmountOf: (line: EstimateCells) => amountOf(line) || priceOf(line) * quantityOf(line),
  };
}

function readRows(
  copied: readonly EstimateCells[],
  { nameOf, quantityText, quantityOf, priceOf, lineAmountOf }: CellReader,
) {
  const quantities = copied.map((line) => (quantityText(line) ? quantityOf(line) : null));
  const values = copied.map(lineAmountOf);
  return copied.map((line, row) => {
    // Some totals also have the sum of the quantities.
    const isTotal = priceOf(line) === 0 && isSumAbove(quantities, row) && isSumAbove(values, row);
    return { text: nameOf(line), amount: values[row] ?? 0, hasQuantity: quantities[row] !== null && !isTotal };
  });
}

function markSum(line: EstimateCells, kind: SumKind | undefined, reader: CellReader): EstimateCells {
  if (!kind || !reader.fields.includes('d')) return line;
  const [name, , , price, amount] = line;
  // `isMarkedSum` recognizes these names.
  return [kind === 'section' ? name : `${name ?? ''} (${kind})`.trim(), '', '', '', amount?.trim() || price];
}

/** Returns null for totals, and for rows without a price. */
function itemAmount(
  line: EstimateCells,
  { nameOf, priceOf, lineAmountOf }: CellReader,
  isTotalName: IsName,
): number | null {
  return priceOf(line) !== 0 && !isTotalName(nameOf(line)) ? lineAmountOf(line) : null;
}

/** Rows with only a name and an amount can be lump sums or titles. The copied totals tell which. */
function withBestPrices(
  rows: readonly EstimateCells[],
  sums: ReadonlyMap<number, SumKind>,
  reader: CellReader,
  isTotalName: IsName,
): readonly EstimateCells[] {
  const { nameOf, priceOf, amountOf, totalOf, lineAmountOf } = reader;
  const amountsOf = (lines: readonly EstimateCells[]) => lines.map((line) => itemAmount(line, reader, isTotalName));
  const withPrices = (amounts: Amounts, guess: Guess) =>
    rows.map((line, row) => {
      const [text, amount] = [nameOf(line), amountOf(line)];
      if (!amount || priceOf(line) || isTotalName(text)) return line;
      if (sums.get(row) === 'section' && !guess.hasPlainTitles) return line;
      return isTitle(amounts, row, text, amount, guess)
        ? [text, '', '', '', String(amount)]
        : withAmountAsPrice(line, reader);
    });
  const countTotals = (lines: readonly EstimateCells[]) =>
    countCorrectTotals(
      amountsOf(lines),
      lines.map((line) => ({ text: nameOf(line), total: isTotalName(nameOf(line)) ? totalOf(line) : 0 })),
    );
  // The amount would be multiplied by the quantity that is already in the estimate.
  if (!reader.fields.includes('q')) return rows;
  let best = withPrices(amountsOf(rows), {});
  const amounts = amountsOf(best);
  const copiedAmounts = rows.map((line) => (isTotalName(nameOf(line)) ? null : lineAmountOf(line) || null));
  for (const guess of GUESSES) {
    const guessed = withPrices(guess.hasLumpSumsInSections ? copiedAmounts : amounts, guess);
    if (countTotals(guessed) > countTotals(best)) best = guessed;
  }
  return best;
}

function isTitle(amounts: Amounts, row: number, text: string, amount: number, guess: Guess): boolean {
  const isOverhead = OVERHEAD.test(text);
  if (!text || guess.hasPlainTitles || (isOverhead && !guess.hasOverheadSections)) return false;
  return isSumOfRows(amounts, row, text, amount, isOverhead || guess.hasLumpSumsInSections);
}

function withAmountAsPrice(line: EstimateCells, reader: CellReader): EstimateCells {
  const [text, quantity, unit] = [reader.nameOf(line), reader.quantityText(line), reader.unitOf(line)];
  const [amount, count] = [reader.amountOf(line), reader.quantityOf(line)];
  // Overheads often have their percentage in place of a quantity.
  if (text && (unit === '%' || quantity.endsWith('%'))) {
    const percentage = quantity && !text.includes('%') ? ` ${quantity.replace('%', '')}%` : '';
    return [text + percentage, '', '', String(amount), String(amount)];
  }
  if (count === 1) return reader.withPrice(line, line[reader.fields.length]);
  if (Number.isInteger(amount / count)) return reader.withPrice(line, String(amount / count));
  // Prices have no decimals, so a rounded one would change the amount.
  const lumpSum = { d: `${text} ${quantity}${unit}`.trim(), q: '', u: '', p: String(amount) };
  return [...reader.fields.map((field) => lumpSum[field]), String(amount)];
}

/** `rows` have the total 0 if they are items. */
function countCorrectTotals(amounts: Amounts, rows: readonly { text: string; total: number }[]): number {
  const sum = amounts.reduce<number>((before, amount) => before + (amount ?? 0), 0);
  const correct = rows.filter(({ text, total }, row) => total && isSumOfRows(amounts, row, text, total, true));
  // A total can also be the sum of the last rows by chance, so one that includes everything counts twice.
  const isComplete = correct.some(({ total }) => Math.abs(total - sum) <= rows.length);
  return correct.length + Number(isComplete);
}

function isSumAbove(numbers: Amounts, row: number): boolean {
  const above = numbers.slice(0, row).filter((number) => number !== null);
  return above.some((_, start) => {
    const added = above.slice(start);
    return added.length > 1 && Math.abs(added.reduce((sum, number) => sum + number, 0) - (numbers[row] ?? 0)) < 0.001;
  });
}

/** The end of a name of a total or tax that was only recognized by its amount. */
const SUM_MARK = / ?\((?:Total|VAT|payment row)\)$/;

export function isMarkedSum(text: string): boolean {
  return SUM_MARK.test(text);
}

/**
 * Returns the item that a row without a price would be if its amount were not the sum or the tax of other rows. Returns null
 * for names such as "Total" and for rows without an amount in won. `cells` are those of all fields, and the amount.
 */
export function itemTakenForSum([text = '', , , price, amount = '']: EstimateCells): EstimateItem | null {
  const d = cleanOneLine(text.replace(SUM_MARK, ''), ESTIMATE_DESCRIPTION_MAX);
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

interface NamedAmount {
  text: string;
  amount: number;
}

/**
 * Returns the first row if it is named like a total, but a later total includes it. Summaries begin with the direct cost
 * (직접공사비), followed by overheads.
 */
function costNamedLikeTotal<Row extends NamedAmount>(rows: readonly Row[]): Row | undefined {
  const [first, ...others] = rows.filter(({ amount }) => amount !== 0);
  if (!first || !isClearTotal(first.text)) return undefined;
  const end = others.findIndex(({ text }) => canBeTotal(text));
  const sum = others.slice(0, Math.max(0, end)).reduce((before, { amount }) => before + amount, first.amount);
  // Rows are told apart by their names, so the total would also become an item.
  if (others[end]?.text === first.text) return undefined;
  return end > 0 && Math.abs(sum - (others[end]?.amount ?? 0)) <= 1 ? first : undefined;
}

/** Returns the names in a summary that only has the totals of sections, and maybe a total of them. */
function namesOfSections(rows: readonly NamedAmount[]): ReadonlySet<string> {
  const sections = rows.filter(({ text, amount }) => amount && isSectionTotal(text));
  const names = new Set(sections.map(({ text }) => text));
  const last = sections.at(-1);
  const sum = sections.slice(0, -1).reduce((before, { amount }) => before + amount, 0);
  if (sections.length > 2 && last?.amount === sum) names.delete(last.text);
  return names.size > 1 && !rows.some(({ text }) => isPaymentName(text)) ? names : new Set();
}

/** Returns names such as "Total painting" if their amount is not the sum of other rows. `known` is always an item. */
function namesOfItems(rows: readonly NamedAmount[], known?: string): ReadonlySet<string> {
  const names = new Set(known === undefined ? [] : [known]);
  for (const [row, { text, amount }] of rows.entries()) {
    // Without rows above it, "Kitchen total" is not the sum of copied items.
    const isSection = isSectionTotal(text) && (row === 0 || canBeTotal(rows[row - 1]?.text));
    if (!amount || !canBeTotal(text) || (isClearTotal(text) && !isSection)) continue;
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
