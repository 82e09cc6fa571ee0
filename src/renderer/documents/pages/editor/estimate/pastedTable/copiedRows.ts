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
import { losesDecimals, readPrice, readQuantityAndUnit } from '../fieldText.ts';
import { type Columns, headingOf } from './copiedColumns.ts';
import {
  cellText,
  exactNumber,
  isNumber,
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
  /** The cells that aren't in the item. */
  leftOut: string[];
  /** Whether the row has an amount only. Others are titles of sections only if a copied total proves it. */
  isLumpSum: boolean;
  /** Whether the row has a price, but its amount is empty, for example that of an option. */
  hasEmptyAmount?: boolean;
  /** The copied amount of the title of a section, which isn't pasted. */
  titleSum?: number;
  /** The title with its amount, in case it is an item. */
  pricedTitle?: EstimateItem;
  /** Whether only the user knows what this is, see `answerRow`. Until then, its amount is left out. */
  isUnclear?: boolean;
  /** Why the row is left out, if not because of its name. */
  reason?: 'sumOfAbove' | 'belowTotal' | 'emptyAmount' | null;
  /** Whether this is a discount that was copied without a minus sign. */
  isSignAdded?: boolean;
}

/** Doesn't know yet which rows are sums, see `markSums`. */
export function readRows(lines: Lines, columns: Columns): CopiedRow[] {
  return lines.map((cells) => {
    if (!columns.headings.has(cells)) return readRow(cells, columns);
    const d = readName(cells, columns);
    // A heading can contain the title of its section.
    const leftOut = cells.some((text) => headingOf(text) === 'name') ? [] : [d];
    return { cells, kind: 'heading', item: { d, q: '', u: '', p: '' }, leftOut, isLumpSum: true };
  });
}

function readRow(cells: readonly string[], columns: Columns): CopiedRow {
  const d = readName(cells, columns);
  const textOf = (column: number) => cellText(cells[column]);
  const priceIn = (column: number) => readWon(textOf(column), columns.factors[column]);
  // Totals can be right beside their name, where the items have their quantity. Behind them, there can be the sum of the taxes.
  if (isSumName(d) || isTaxName(d)) {
    const used = columns.amounts.some((column) => isNumber(cells[column]))
      ? columns.amounts
      : [cells.findLastIndex(isNumber)];
    return {
      cells,
      kind: 'item',
      item: { d, q: '', u: '', p: addPrices(used.map(priceIn)) },
      leftOut: [],
      isLumpSum: true,
    };
  }
  const [count, unit] = [textOf(columns.quantity), textOf(columns.unit)];
  const price = priceIn(columns.price);
  const amount = addPrices(columns.amounts.map(priceIn));
  const hasAmount = columns.amounts.some(textOf);
  const { item, isPercentage } = chargedItem({ count, unit, price, amount: hasAmount ? amount : null });
  const isPasted = (text: string, column: number) => {
    if (column === columns.quantity) return item.q !== '';
    if (column === columns.unit) return item.u !== '';
    if (column === columns.price)
      return price !== '' && item.p === price && (columns.factors[column] !== 1 || !losesDecimals('price', text));
    return columns.amounts.includes(column)
      ? priceIn(column) !== ''
      : columns.ignored.includes(column) || d.includes(text);
  };
  const leftOut = cells.map((text) => text.replace(/\s+/g, ' ').trim());
  return {
    cells,
    kind: 'item',
    item: { ...item, d, u: cleanOneLine(item.u, ESTIMATE_UNIT_MAX) },
    leftOut: leftOut.filter((text, column) => textOf(column) && !isPasted(text, column)),
    isLumpSum:
      isPercentage || (['', '1'].includes(item.q) && !(isNumber(cells[columns.price]) && (count || hasAmount))),
    hasEmptyAmount: columns.amounts.length > 0 && !hasAmount && price !== '',
  };
}

/** Returns an empty text for other currencies. `factor` is that of the column, see `wonFactor`. */
export function readWon(text: string, factor: number | null | undefined): string {
  if (factor === null) return '';
  // Below "단가(만원)", the price "150,000원" is in won.
  const isInWon = factor === undefined || factor === 1 || /원|won/i.test(text);
  const number = isInWon ? null : exactNumber(text);
  return number === null ? (readPrice(text) ?? '') : String(Math.round(number * (factor ?? 1)));
}

function addPrices(prices: readonly string[]): string {
  const filled = prices.filter(Boolean);
  return filled.length > 0 ? String(filled.reduce((sum, price) => sum + Number(price), 0)) : '';
}

interface CopiedNumbers {
  count: string;
  unit: string;
  price: string;
  /** Null if the table has no amounts. Empty if the amount is no number, for example "free". */
  amount: string | null;
}

/**
 * The amount is what the client pays. If the copied quantity and price don't lead to exactly this amount, the row becomes a lump
 * sum, so that the sum of the items is always that of the copied amounts.
 */
function chargedItem({ count, unit, price, amount }: CopiedNumbers): { item: EstimateItem; isPercentage: boolean } {
  const isPercentage = /[%％]/.test(count + unit);
  const read = readQuantityAndUnit(count, unit);
  const itemWith = (p: string): EstimateItem => ({ d: '', q: read?.q ?? '', u: read?.u ?? '', p });
  const lumpSum = (p: string | number | null) => ({ d: '', q: '', u: '', p: String(p ?? '') });
  const amountOf = (item: EstimateItem) => estimateLineAmount({ ...item, d: '-' });
  if (amount === '') return { item: itemWith(''), isPercentage };
  // The price of an unknown quantity isn't an amount.
  if (amount === null && !isPercentage) return { item: read ? itemWith(price) : lumpSum(null), isPercentage };
  if (amount === null) return { item: lumpSum(amountOf(itemWith(price))), isPercentage };
  const divided = itemWith(price || String(Number(amount) / Number(read?.q || 1)));
  const isExact = read !== null && !isPercentage && amountOf(divided) === Number(amount);
  return { item: isExact && /^-?\d+$/.test(divided.p) ? divided : lumpSum(amount), isPercentage };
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
  /** The same without the titles of sections that have the sum of the items below them. */
  const chargedItems = charged.map((amount, index) => {
    const isTitle = rows[index]?.isLumpSum && rows[index + 1]?.isLumpSum === false;
    return isTitle && isSumOfNext(amount, charged.slice(index + 1).filter(Boolean)) ? 0 : amount;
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
    if (row.hasEmptyAmount && (isInTotal(0) || !isInTotal(amount)))
      return { ...row, kind: 'sum', reason: 'emptyAmount' };

    const hasDiscountName = isDiscountName(item.d);
    /** For example "Kitchen total", also if there is only one item above it. */
    const hasSectionName = canBeSectionSumName(item.d);
    const isTotalComplete = isInTotal(0);
    const isAdded = (restOfSection > 1 && !hasDiscountName) || (!isTotalComplete && isInTotal(amount));
    // Some titles have the quantity 1, for example "주방공사 1식", and their sum as the unit price.
    const isOneAmount = isLumpSum || (hasTitles && item.q === '1');
    const canBeSum = isOneAmount && !isAdded && !hasNoItemName[index] && !hasDiscountName;
    const isSumOf = (items: readonly number[], itemSum: number) =>
      items.length >= (hasSectionName ? 1 : 2) && isRounded(amount, withAndWithoutVat(itemSum));
    const isSumOfAbove = (hasNoItemName[index] || canBeSum) && (isSumOf(above, sum) || isSumOf(section, sectionSum));

    // Is it the title of a section, with the sum of the items below it? Two lump sums can be equal by chance.
    const following = rows[index + 1];
    const least = hasTitles || following?.isLumpSum === false || isIndented(following, row) ? 1 : 2;
    const isTitle = isSumOfNext(amount, next, least);
    // Sections can contain others, for example "Kitchen" those of the furniture and the lights.
    const nextItems = chargedItems.slice(index + 1, end < 0 ? undefined : end).filter(Boolean);
    const hasSections = !isTitle && isSumOfNext(amount, nextItems, 2);
    if (canBeSum && (hasTitles || hasQuantities || !isSumOfAbove) && (isTitle || hasSections)) {
      restOfSection = isTitle ? amount : 0;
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
    const canBeTotal = ['', '1'].includes(item.q) && ((hasDiscountName && amount > 0) || isLikeTotal);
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

export type RowAnswer = 'item' | 'discount' | 'total';

/** Returns an unclear row as the user has answered it. */
export function answerRow(row: CopiedRow, answer: RowAnswer = 'total'): CopiedRow {
  if (!row.isUnclear || answer === 'total') return row;
  const item = row.pricedTitle ?? row.item;
  const p = answer === 'discount' ? `-${item.p.replace('-', '')}` : item.p;
  return { ...row, kind: 'item', item: { ...item, p }, titleSum: undefined };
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
