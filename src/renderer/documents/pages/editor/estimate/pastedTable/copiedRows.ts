/** Guesses what the lines of a copied table are: headings, items, or sums of other lines. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { cleanOneLine } from '../../../../../../shared/pages/estimateFields.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_UNIT_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { FIELD_FORMATS, readPrice } from '../fieldText.ts';
import { type Columns, headingOf, isHeadingLine } from './copiedColumns.ts';
import {
  exactNumber,
  isNumber,
  isProduct,
  isRounded,
  isSumOfNext,
  type Lines,
  numberWithUnit,
} from './copiedNumbers.ts';
import {
  canBeDiscountName,
  canBeSectionSumName,
  canBeTotalName,
  isDiscountName,
  isPaymentName,
  isSubtotalName,
  isSumName,
  isTaxName,
} from './sumNames.ts';

export interface CopiedRow {
  /** The copied line. */
  cells: readonly string[];
  /** Only items are pasted, unless the user selects another row. */
  kind: 'heading' | 'item' | 'sum';
  item: EstimateItem;
  /** Whether the row has an amount only. Those with a quantity or unit price are never the title of a section. */
  isLumpSum: boolean;
  /** Whether the row has a price, but its amount is empty, for example that of an option. */
  hasEmptyAmount?: boolean;
  /** The copied amount of the title of a section, which isn't pasted. */
  titleSum?: number;
  /** Whether this is a discount that was copied without a minus sign. */
  isSignAdded?: boolean;
}

/** What only a copied total can prove. */
export interface Reading {
  /** Which lump sums are the titles of sections with the sum of the next items. */
  titles: 'clear' | 'none' | 'all';
  /** Whether amounts such as "Coupon" are subtracted, although they have no minus sign. */
  hasPlainDiscounts: boolean;
  /** Whether prices with an empty amount are part of the total. */
  hasOptions: boolean;
}

/** For example "(단위: 천원)" or "금액(만원)". */
const WON_UNIT = /(?:\(|단위\s*:)\s*(?:단위\s*:?)?\s*(천|만|백만)\s*원\s*(?:[,)]|$)/m;
const WON_FACTORS: Readonly<Record<string, number>> = { 천: 1_000, 만: 10_000, 백만: 1_000_000 };

/** Returns 1,000 or 10,000 if the prices are in such units, and otherwise 1. */
export function priceUnitOf(lines: Lines): number {
  return WON_FACTORS[WON_UNIT.exec(lines.slice(0, 10).flat().join('\n'))?.[1] ?? ''] ?? 1;
}

/** Doesn't know yet which rows are sums, see `createSumMarker`. */
export function readRows(lines: Lines, columns: Columns): CopiedRow[] {
  const factor = priceUnitOf(lines);
  const hasLossRate = lines.some((line) => line.some((text) => /^(?:할증|로스)[율률]?(?:\s*\(|$)/.test(text.trim())));
  const start = lines.findIndex((line) => isHeadingLine(line) || line.some(isNumber));
  // Headings in another language are texts above the numbers. Others can contain digits, for example "Offer 2".
  const isUnknownHeading = (line: readonly string[], index: number) =>
    index < start &&
    [columns.quantity, columns.price, columns.amount].some((column) => line[column]?.trim()) &&
    (headingOf(line.find((text) => text.trim())) === 'name' || !line.some((text) => /\d/.test(text)));
  return lines.map((cells, index) => {
    if (isHeadingLine(cells) || isUnknownHeading(cells, index))
      return { cells, kind: 'heading', item: { d: readName(cells, columns), q: '', u: '', p: '' }, isLumpSum: false };
    const item = readItem(cells, { columns, factor, hasLossRate });
    const hasUnitPrice = isNumber(cells[columns.price]) && (item.q !== '' || isNumber(cells[columns.amount]));
    const hasEmptyAmount = item.p !== '' && cells[columns.amount]?.trim() === '';
    return { cells, kind: 'item', item, isLumpSum: ['', '1'].includes(item.q) && !hasUnitPrice, hasEmptyAmount };
  });
}

interface TableFormat {
  columns: Columns;
  /** For prices in units of 1,000 or 10,000 won. */
  factor: number;
  /** Whether more material is bought than the copied quantity. */
  hasLossRate: boolean;
}

function readItem(cells: readonly string[], { columns, factor, hasLossRate }: TableFormat): EstimateItem {
  const textOf = (column: number) => cells[column]?.trim() ?? '';
  const priceIn = (text: string) => {
    const number = factor > 1 ? exactNumber(text) : null;
    return number === null ? (readPrice(text) ?? '') : String(Math.round(number * factor));
  };
  const name = readName(cells, columns);
  // Totals can be right beside their name, where the items have their quantity.
  if (isSumName(name) || isTaxName(name)) {
    // Behind the amount, there can be the sum of its taxes.
    const sum = isNumber(cells[columns.amount]) ? textOf(columns.amount) : cells.findLast(isNumber);
    return { d: name, q: '', u: '', p: priceIn(sum ?? '') };
  }
  const [countText, unit, price, amount] = [columns.quantity, columns.unit, columns.price, columns.amount].map(textOf);
  // Overheads and payments can have their percentage in the place of the quantity.
  const isPercentage = /[%％]$/.test(`${countText}${unit}`);
  const count = isPercentage ? null : numberWithUnit(countText);
  const quantity = count ? (FIELD_FORMATS.quantity.read(countText ?? '') ?? String(count.number)) : '';
  const isFree = /\p{L}/u.test(amount ?? '') && !isNumber(amount);
  const numbers = chargedNumbers(quantity, isFree ? '' : priceIn(price ?? ''), priceIn(amount ?? ''), hasLossRate);
  // With a quantity that can't be read, the price would be a lump sum.
  const isUnclear = /\p{L}/u.test(countText ?? '') && !count && !numberWithUnit(amount);
  return {
    d: name,
    q: isUnclear ? '0' : numbers.q,
    u: isPercentage ? '' : cleanOneLine(unit || count?.unit, ESTIMATE_UNIT_MAX),
    p: numbers.p,
  };
}

function readName(cells: readonly string[], { names }: Columns): string {
  // Options are marked with "O" and "X", or with a checkbox of a spreadsheet.
  const isName = (text: string) => (text.length > 1 || /^[가-힣]$/.test(text)) && !/^(?:true|false)$/i.test(text);
  const texts = names.map((column) => cells[column]?.trim() ?? '').filter(isName);
  // Beside the name of a total, there can be other sums, such as the weeks of all items.
  if (texts[0] && (isSumName(texts[0]) || isTaxName(texts[0]))) return texts[0];
  // The names of sections and totals are often in another column.
  const other = () => cells.find((text) => /\p{L}{2}/u.test(text) && !numberWithUnit(text)) ?? '';
  return cleanOneLine((texts.join(' ') || other()).replace(/\s+/g, ' ').trim(), ESTIMATE_DESCRIPTION_MAX);
}

/** The amount is what the client pays, so the quantity and the price must lead to it. */
function chargedNumbers(q: string, p: string, amount: string, hasLossRate: boolean): Pick<EstimateItem, 'q' | 'p'> {
  if (!amount) return { q, p };
  const [quantity, price, sum] = [Number(q || 1), Number(p), Number(amount)];
  const isWithVat = !hasLossRate && isProduct(quantity, price * 1.1, sum);
  if (p && (isProduct(quantity, price, sum) || isWithVat)) return { q, p };
  const count = sum / price;
  // Labor is often people × days × price, and material is area × loss × price.
  const isMultiple = Number.isInteger(count) && count % quantity === 0;
  const charged = Number(count.toFixed(3));
  const isWithLoss = hasLossRate && charged > quantity && Math.round(charged * price) === sum;
  if (p && count > 0 && (isMultiple || isWithLoss)) return { q: String(charged), p };
  const reduced = sum / quantity;
  return Number.isInteger(reduced) ? { q, p: String(reduced) } : { q: '', p: amount };
}

/**
 * Returns a function that finds the sums for each reading. A row is an item unless its name and the other amounts show that it
 * is something else.
 */
export function createSumMarker(rows: readonly CopiedRow[]): (reading: Reading) => CopiedRow[] {
  const amounts = rows.map(({ kind, item }) => (kind === 'item' && estimateLineAmount(item)) || 0);
  const named = rows.map(({ item: { d } }) => isSumName(d) || isTaxName(d));
  const noItems = rows.map(({ item: { d } }, index) => named[index] || isPaymentName(d));
  const hasQuantities = rows.some(({ item }) => !['', '1'].includes(item.q));
  /** The amounts between each row and the next sum. */
  const amountsBelow = rows.map((_, index) => {
    const nextSum = named.indexOf(true, index + 1);
    return amounts.slice(index + 1, nextSum < 0 ? undefined : nextSum).filter(Boolean);
  });
  return (reading) => {
    const above: number[] = [];
    let sectionStart = 0;
    // The items of a section can't be titles, although some are the sum of the next ones by chance.
    let restOfSection = 0;
    let hasTotal = false;
    return rows.map((row, index) => {
      const { item, isLumpSum } = row;
      const amount = amounts[index] ?? 0;
      const isNoItem = noItems[index];
      if (!amount) return row.kind === 'item' && isNoItem ? { ...row, kind: 'sum' } : row;
      if (row.hasEmptyAmount && !reading.hasOptions && !named[index]) return { ...row, kind: 'sum' };
      const sum = above.reduce((before, other) => before + other, 0);
      const isDiscount = reading.hasPlainDiscounts
        ? ['', '1'].includes(item.q) && canBeDiscountName(item.d)
        : isLumpSum && isDiscountName(item.d);
      if (isDiscount && !isNoItem && amount > 0 && amount < sum * 0.8) {
        above.push(-amount);
        return { ...row, item: { ...item, p: `-${item.p}` }, isSignAdded: true };
      }
      const canBeTitle = reading.titles === 'all' || (reading.titles === 'clear' && hasQuantities);
      // Two lump sums can be equal by chance.
      const least = reading.titles === 'all' || rows[index + 1]?.item.q ? 1 : 2;
      const isTitle = canBeTitle && isLumpSum && isSumOfNext(amount, amountsBelow[index] ?? [], least);
      if (isTitle && restOfSection <= 1 && !isNoItem) {
        restOfSection = amount;
        return { ...row, item: { ...item, q: '', u: '', p: '' }, titleSum: amount };
      }
      const isLast = !amounts.some((other, place) => place > index && other && !noItems[place]);
      const isPossibleTotal =
        canBeTotalName(item.d) && isLast && above.length > 1 && isRounded(amount, [sum, sum * 1.1]);
      const section = above.slice(sectionStart).reduce((before, other) => before + other, 0);
      // In a list of such sums without their items, two can be equal by chance.
      const isInList = canBeSectionSumName(rows[index - 1]?.item.d ?? '');
      const isSectionSum =
        isLumpSum && canBeSectionSumName(item.d) && !isInList && isRounded(amount, [section, section * 1.1]);
      const isBelowTotal = hasTotal && amount > 0 && !named.includes(true, index);
      if (isNoItem || isPossibleTotal || isSectionSum || isBelowTotal) {
        if (isSumName(item.d)) hasTotal = !isSubtotalName(item.d) && isRounded(amount, [sum, sum * 1.1]);
        restOfSection = 0;
        sectionStart = above.length;
        return { ...row, kind: 'sum' };
      }
      above.push(amount);
      restOfSection -= amount;
      return row;
    });
  };
}
