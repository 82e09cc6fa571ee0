/** Guesses what the lines of a copied table are: headings, items, or sums of other lines. */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { cleanOneLine } from '../../../../../../shared/pages/estimateFields.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_UNIT_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { FIELD_FORMATS } from '../fieldText.ts';
import { type Columns, findColumns, isHeadingLine } from './copiedColumns.ts';
import {
  exactNumber,
  isNumber,
  isProduct,
  isSimilarToSum,
  isSumOfNext,
  type Lines,
  numberWithUnit,
} from './copiedNumbers.ts';
import { compactName, isPaymentName, isSumName, isTaxName } from './sumNames.ts';

export interface CopiedRow {
  /** The copied line. */
  cells: readonly string[];
  /** Only items are pasted, unless the user selects another row. */
  kind: 'heading' | 'item' | 'sum';
  item: EstimateItem;
}

/** What can't be known before the sum is compared with the copied total. */
export interface Guess {
  /** Whether rows with any name can be the sum of others. */
  hasUnnamedSums: boolean;
  /** Whether the title of a section can have its sum, although no row has a quantity. */
  hasTitleSums: boolean;
  /** Whether discounts are written without a minus sign. */
  hasPlainDiscounts: boolean;
}

const DISCOUNT =
  /할인(?!가)|절[사삭]|에누리|네고|공제|차감|우대|쿠폰|적립금|혜택|프로모션|감면|환급|(?:이벤트|포인트)$|(?:단수|끝전)\s*(?:정리|조정)|^d\/?c|d\/?c$|discount|coupon|promo|rebate|rabatt|^less|^minus/i;
/** For example "(단위: 천원)" or "금액(만원)". */
const WON_UNIT = /(?:\(|단위\s*:)\s*(?:단위\s*:?)?\s*(천|만|백만)\s*원\s*(?:[,)]|$)/m;
const WON_FACTORS: Readonly<Record<string, number>> = { 천: 1_000, 만: 10_000, 백만: 1_000_000 };

/** Doesn't know yet which rows are sums, see `markSums`. */
export function readRows(lines: Lines): CopiedRow[] {
  const columns = findColumns(lines);
  const factor = WON_FACTORS[WON_UNIT.exec(lines.slice(0, 10).flat().join('\n'))?.[1] ?? ''] ?? 1;
  const hasLossRate = lines.some((line) => isHeadingLine(line) && line.some((text) => /할증|로스/.test(text)));
  const hasKnownHeading = lines.some(isHeadingLine);
  const firstNumber = hasKnownHeading ? 0 : lines.findIndex((line) => line.some(isNumber));
  // Headings in another language are texts above the numbers.
  const isUnknownHeading = (line: readonly string[], index: number) =>
    index < firstNumber &&
    [columns.quantity, columns.price, columns.amount].some((column) => line[column]?.trim()) &&
    !line.some((text) => /\d/.test(text));
  return lines.map((cells, index) => {
    if (isHeadingLine(cells) || isUnknownHeading(cells, index))
      return { cells, kind: 'heading', item: { d: readName(cells, columns), q: '', u: '', p: '' } };
    return { cells, kind: 'item', item: readItem(cells, { columns, factor, hasLossRate }) };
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
    return number === null ? (FIELD_FORMATS.price.read(text) ?? '') : String(Math.round(number * factor));
  };
  const name = readName(cells, columns);
  // Totals can be right beside their name, where the items have their quantity.
  if (isSumName(name) || isTaxName(name)) return { d: name, q: '', u: '', p: priceIn(cells.findLast(isNumber) ?? '') };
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

export function markSums(rows: readonly CopiedRow[], guess: Guess): CopiedRow[] {
  const amounts = rows.map(({ kind, item }) => (kind === 'item' && estimateLineAmount(item)) || 0);
  const isNamed = ({ item: { d } }: CopiedRow) => isSumName(d) || isTaxName(d);
  // Without other items, payments such as a deposit are the items.
  const hasItems = rows.some((row, index) => amounts[index] && !isNamed(row) && !isPaymentName(row.item.d));
  const hasQuantities = rows.some(({ item }) => !['', '1'].includes(item.q));
  const above: number[] = [];
  let hasTotal = false;
  return rows.map((row, index) => {
    const { item } = row;
    const amount = amounts[index] ?? 0;
    if (!amount) return row;
    const sum = above.reduce((before, other) => before + other, 0);
    const nextSum = rows.findIndex((other, place) => place > index && isNamed(other));
    const below = amounts.slice(index + 1, nextSum < 0 ? undefined : nextSum).filter(Boolean);
    const isLumpSum = ['', '1'].includes(item.q);
    const isDiscount = isLumpSum && DISCOUNT.test(compactName(item.d)) && amount > 0 && amount < sum * 0.8;
    if (guess.hasPlainDiscounts && isDiscount && !isNamed(row)) {
      above.push(-amount);
      return { ...row, item: { ...item, p: `-${item.p}` } };
    }
    const canBeSum = isLumpSum && guess.hasUnnamedSums && !isNamed(row);
    const canBeTitle = canBeSum && (hasQuantities || guess.hasTitleSums);
    // Two lump sums can be equal by chance.
    const leastBeside = (neighbor: number) => (rows[neighbor]?.item.q ? 1 : 2);
    if (canBeTitle && isSumOfNext(amount, below, leastBeside(index + 1)))
      return { ...row, item: { ...item, q: '', u: '', p: '' } };
    const isLast = !rows.some((other, place) => place > index && amounts[place] && !isNamed(other));
    const isTaxOrTotal = hasTotal && [sum * 0.1, sum * 1.1].some((expected) => Math.abs(amount - expected) <= 1);
    const isUnnamedSum =
      isTaxOrTotal ||
      isSumOfNext(amount, above.toReversed(), item.q ? 2 : leastBeside(index - 1)) ||
      (isLast && above.length > 1 && isSimilarToSum(amount, sum));
    const isNamedSum = isNamed(row) && (above.length > 0 || isSumOfNext(amount, below));
    const isBelowTotal = hasTotal && isLumpSum && amount > 0 && !rows.slice(index).some(isNamed);
    const isPayment = isBelowTotal || (hasItems && isPaymentName(item.d));
    if (isNamedSum || (canBeSum && isUnnamedSum) || isPayment) {
      hasTotal ||= isSumOfNext(amount, above, above.length);
      return { ...row, kind: 'sum' };
    }
    above.push(amount);
    return row;
  });
}
