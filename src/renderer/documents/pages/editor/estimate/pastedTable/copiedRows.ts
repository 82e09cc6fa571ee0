/**
 * Finds out what the lines of a copied table are: headings, items, or sums of other lines. If the name and the amounts of a line
 * disagree about that, the user must answer it.
 */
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
  canBeSectionSumName,
  isDiscountName,
  isPaymentName,
  isPriceName,
  isSubtotalName,
  isSumName,
  isTaxName,
  withoutRemarks,
} from './sumNames.ts';
import { mentionsVat } from './vatRemarks.ts';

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
  /** The title with its amount, in case it is an item. */
  pricedTitle?: EstimateItem;
  /** Whether only the user knows if this is an item or a total, see `answerRow`. Until then, its amount is left out. */
  isUnclear?: boolean;
  /** Why the row is left out, if not because of its name. */
  reason?: 'sumOfAbove' | 'belowTotal' | null;
  /** Whether this is a discount that was copied without a minus sign. */
  isSignAdded?: boolean;
}

/** For example "(단위: 천원)" or "금액(만원)". */
const WON_UNIT = /(?:\(|단위\s*:)\s*(?:단위\s*:?)?\s*(천|만|백만)\s*원\s*(?:[,)]|$)/m;
const WON_FACTORS: Readonly<Record<string, number>> = { 천: 1_000, 만: 10_000, 백만: 1_000_000 };

/** Returns 1,000 or 10,000 if the prices are in such units, and otherwise 1. */
export function priceUnitOf(lines: Lines): number {
  return WON_FACTORS[WON_UNIT.exec(lines.slice(0, 10).flat().join('\n'))?.[1] ?? ''] ?? 1;
}

/** Doesn't know yet which rows are sums, see `markSums`. */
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
  // For example the offers A, B and C.
  const letter = () => names.map((column) => cells[column]?.trim() ?? '').find((text) => /^\p{L}$/u.test(text)) ?? '';
  return cleanOneLine((texts.join(' ') || other() || letter()).replace(/\s+/g, ' ').trim(), ESTIMATE_DESCRIPTION_MAX);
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
 * Finds the sums and discounts by their amounts and names. If these don't agree, the row is unclear. `hasTitles` means that the
 * titles of sections can have the sum of the items below them, even in a list without quantities. Only a copied total proves that.
 */
export function markSums(rows: readonly CopiedRow[], hasTitles: boolean): CopiedRow[] {
  const amounts = rows.map(({ kind, item }) => (kind === 'item' && estimateLineAmount(item)) || 0);
  const hasSumName = rows.map(({ item: { d } }) => isSumName(d));
  /** Whether the row is named like a total, a tax or a payment. */
  const hasNoItemName = rows.map(({ item: { d } }, index) => hasSumName[index] || isTaxName(d) || isPaymentName(d));
  const hasQuantities = rows.some(({ item }) => !['', '1'].includes(item.q));
  /** What each row adds to the next total. */
  const charged = rows.map(({ item, isLumpSum, hasEmptyAmount }, index) => {
    const amount = hasNoItemName[index] || hasEmptyAmount ? 0 : (amounts[index] ?? 0);
    return isLumpSum && isDiscountName(item.d) ? -Math.abs(amount) : amount;
  });
  /** The amounts of the items and discounts above the row. */
  const above: number[] = [];
  /** The place in `above` where the items below the last total begin. */
  let sectionStart = 0;
  // The items of a section can't be titles or sums, although some are the sum of others by chance.
  let restOfSection = 0;
  let hasTotal = false;

  return rows.map((row, index) => {
    const { item, isLumpSum } = row;
    const amount = amounts[index] ?? 0;
    if (!amount) return row.kind === 'item' && hasNoItemName[index] ? { ...row, kind: 'sum' } : row;
    const end = hasSumName.findIndex((isSum, place) => isSum && place > index && amounts[place]);
    const nextTotal = amounts[end] ?? 0;
    const next = charged.slice(index + 1, end < 0 ? undefined : end).filter(Boolean);
    const section = above.slice(sectionStart);
    const [sum, sectionSum] = [addUp(above), addUp(section)];
    const isInTotal = (signed: number) => isTotalOf(nextTotal, [sum, sectionSum], signed, next);
    if (row.hasEmptyAmount && isInTotal(0)) return { ...row, kind: 'sum' };

    const hasDiscountName = isDiscountName(item.d);
    /** For example "Kitchen total", also if there is only one item above it. */
    const hasSectionName = canBeSectionSumName(item.d);
    // The first item of a section can be as large as everything above it.
    const isTotalComplete = section.length > 0 && isInTotal(0);
    const isAdded = (restOfSection > 1 && !hasDiscountName) || (!isTotalComplete && isInTotal(amount));
    const canBeSum = isLumpSum && !isAdded && !hasNoItemName[index] && !hasDiscountName;
    const isSumOf = (items: readonly number[], itemSum: number) =>
      items.length >= (hasSectionName ? 1 : 2) && isRounded(amount, withAndWithoutVat(itemSum));
    const isSumOfAbove = (hasNoItemName[index] || canBeSum) && (isSumOf(above, sum) || isSumOf(section, sectionSum));

    // Is it the title of a section, with the sum of the items below it? Two lump sums can be equal by chance.
    const following = rows[index + 1];
    const least = hasTitles || following?.isLumpSum === false || isIndented(following, row) ? 1 : 2;
    if (canBeSum && (hasTitles || hasQuantities || !isSumOfAbove) && isSumOfNext(amount, next, least)) {
      restOfSection = amount;
      const title = { ...item, q: '', u: '', p: '' };
      return { ...row, item: title, titleSum: amount, pricedTitle: item, isUnclear: true };
    }

    // Is it a discount without a minus sign? "네고 후" and "할인 적용가" are the price after the discount.
    const isTax = isLumpSum && mentionsVat(withoutRemarks(item.d)) && isRounded(amount, [sum / 10, sum / 11]);
    const isSum = hasNoItemName[index] || isSumOfAbove || isTax;
    const isSubtracted = !isTotalComplete && isInTotal(-amount);
    const canBeDiscount = hasDiscountName && amount <= sum / 2;
    const isDiscount = isLumpSum ? canBeDiscount || isSubtracted : hasDiscountName && isSubtracted;
    if (isDiscount && !isAdded && !isSum && amount > 0 && amount < sum) {
      above.push(-amount);
      if (restOfSection > 0) restOfSection += amount;
      return { ...row, item: { ...item, p: `-${item.p}` }, isSignAdded: true };
    }

    // Is it an agreed price? Below several items, it can have any name. The next total can repeat it, with or without VAT.
    const isLast = next.length === 0 && (end < 0 || isRounded(nextTotal, withAndWithoutVat(amount)));
    const isLikeTotal = isLumpSum && isLast && isAbout(amount, sum) && (above.length > 1 || isPriceName(item.d));
    const canBeTotal =
      ['', '1'].includes(item.q) && ((hasDiscountName && amount > sum / 2) || hasSectionName || isLikeTotal);
    const isOnlyRepeated = section.length + next.length === 0 && !isSubtotalName(rows[end]?.item.d ?? '');
    const isProvenItem = restOfSection > 1 || (isAdded && !isOnlyRepeated);
    const canBeAgreedPrice = above.length > 0 && !isProvenItem && canBeTotal;

    // Is it another sum? "공사금액" can also be an item, so its amount must fit.
    const hasFittingName = hasSumName[index]
      ? [sum, sectionSum, addUp(next)].some((expected) => isAbout(amount, expected))
      : hasNoItemName[index] || item.d === '' || mentionsVat(withoutRemarks(item.d));
    const isUnclear = isSum ? !hasSectionName && !hasFittingName : canBeAgreedPrice;
    const isBelowTotal = hasTotal && amount > 0 && end < 0;
    if (isSum || isBelowTotal || isUnclear) {
      if (hasSumName[index]) hasTotal = !isSubtotalName(item.d) && isRounded(amount, withAndWithoutVat(sum));
      restOfSection = 0;
      sectionStart = above.length;
      const reason = isSumOfAbove ? 'sumOfAbove' : isBelowTotal && !isSum ? 'belowTotal' : null;
      return { ...row, kind: 'sum', isUnclear, reason };
    }

    above.push(amount);
    if (restOfSection > 0) restOfSection -= amount;
    return row;
  });
}

/** Whether the name of the row is in a column that is empty in the row above it, like the items of a section. */
function isIndented(row: CopiedRow | undefined, above: CopiedRow): boolean {
  const start = row?.cells.findIndex((text) => text.trim()) ?? 0;
  return start > 0 && !above.cells[start]?.trim();
}

/** Returns an unclear row as the user has answered it. */
export function answerRow(row: CopiedRow, isItem = false): CopiedRow {
  if (!row.isUnclear || !isItem) return row;
  return { ...row, kind: 'item', item: row.pricedTitle ?? row.item, titleSum: undefined };
}

/** The total can be that of the section or of all items, so there are two sums above. The next amounts can be discounts. */
function isTotalOf(total: number, above: readonly number[], amount: number, next: readonly number[]): boolean {
  const rests = [addUp(next), -addUp(next.map(Math.abs))];
  const sums = above.flatMap((sum) => rests.flatMap((rest) => withAndWithoutVat(sum + amount + rest)));
  return total > 0 && sums.some((sum) => Math.abs(sum - total) <= 1);
}

/** Whether this can be a total that is reduced, rounded or with VAT. */
const isAbout = (amount: number, sum: number) => amount >= sum * 0.8 && amount < sum * 1.11;

const withAndWithoutVat = (amount: number): number[] => [amount, amount * 1.1];

const addUp = (amounts: readonly number[]): number => amounts.reduce((sum, amount) => sum + amount, 0);
