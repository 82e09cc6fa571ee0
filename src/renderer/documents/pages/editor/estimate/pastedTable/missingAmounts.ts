/**
 * Compares the items that are pasted with all amounts of the copied table. The program can't understand every quote, but it must warn
 * if copied money is neither in the estimate nor explained by its items. If a warning is missing, don't add a rule for the names in
 * that quote: check which amounts are explained here without a reason.
 */
import {
  canBeSumName,
  canBeTaxName,
  isDiscountName,
  isSumName,
  isTaxName,
} from '../../../../../../shared/office/itemNames.ts';
import { excludesVat, includesVat, mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount, isEstimateTitleRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { describeItem, sumOf } from './pasteRows.ts';
import { pricesInText } from './pricesInText.ts';
import {
  addUp,
  type ColumnRole,
  type CopiedRow,
  isHeadingLine,
  isVatOf,
  type Lines,
  roundingOf,
  unitsOfColumns,
} from './tableItems.ts';
import { signedAmount } from './totals.ts';

export interface AmountCheck {
  /** The names and amounts of the rows that the copied total can contain, but the estimate doesn't. */
  missing: string[];
  /** The names and amounts of the rows because of which the sum can differ from the copied total, also if an item is counted twice. */
  doubtful: string[];
}

type TickedItem = Pick<CopiedRow, 'item'> & { isTicked: boolean };
type Row = TickedItem & Pick<CopiedRow, 'isRemark' | 'isTotal' | 'others' | 'unread'>;

/**
 * `isVatIncluded` is null if the user hasn't said whether the prices include VAT. `unit` is the number of won to which the copied amounts
 * are rounded.
 */
export function checkAmounts(rows: readonly Row[], isVatIncluded: boolean | null, unit = 1): AmountCheck {
  // Names of sections have no amount.
  const items = rows.flatMap(({ item, isTicked }) => (isTicked && !isEstimateTitleRow(item) ? item : []));
  const amounts = items.map((item) => estimateLineAmount(item) ?? 0);
  const all = addUp(amounts);
  // Each amount can be rounded.
  const isNear = (one: number, other: number) => Math.abs(one - other) <= Math.max(roundingOf(unit), items.length / 2);
  const vatRates = isVatIncluded === null ? [0.1, -1 / 11] : [isVatIncluded ? -1 / 11 : 0.1];
  const isTotal = (amount: number, sum: number) => [0, ...vatRates].some((rate) => isNear(amount, sum * (1 + rate)));

  const leftOut = listLeftOut(rows);
  // VAT can have any name if the copied total contains it.
  const hasTotalWithVat = leftOut.some(({ amount }) => vatRates.some((rate) => isNear(amount, all * (1 + rate))));
  const isVat = (other: LeftOut, sum: number) =>
    (!other.name || canBeTaxName(other.name) || (hasTotalWithVat && (!other.isRemark || canBeSum(other)))) &&
    vatRates.some((rate) => isNear(other.amount, sum * Math.abs(rate)));

  // A total below the items contains all amounts above it, but not those in remarks. Below this total, only VAT is expected, not a
  // discount or a charge.
  const lastItem = rows.findLastIndex(({ isTicked }) => isTicked);
  const isReached = ({ name, amount }: LeftOut) => isNear(amount, all) || (mentionsVat(name) && isTotal(amount, all));
  const reached = leftOut.findLastIndex((other) => other.row > lastItem && canBeSum(other) && isReached(other));
  const sums = sumsOfNeighbors(amounts);
  const isExplained = (other: LeftOut, index: number) =>
    (reached >= 0 && index > reached ? [{ sum: all, count: items.length }] : sums).some(({ sum, count }) => {
      // One item can cost as much as the delivery, and two small ones together, too, but not all items.
      const canBeThisSum =
        (count > 1 && (!other.isRemark || count === items.length)) || other.isTotal || canBeSum(other);
      return (canBeThisSum && isTotal(other.amount, sum)) || isVat(other, sum);
    });
  const unexplained = leftOut.filter((other, index) => {
    const canBeInTotal = index <= reached && !other.isRemark;
    return !canBeInTotal && other.amount !== 0 && !isExplained(other, index);
  });
  // The payments that many quotes list at their end are the total, too, but only together.
  if (unexplained.length > 1 && isTotal(addUp(unexplained.map(({ amount }) => amount)), all)) unexplained.length = 0;
  const totals = leftOut.filter((other) => canBeSum(other) && !isVat(other, all));
  const isConfirmed = totals.some(({ amount }) => isTotal(amount, all));
  const countedTwice = findSumOfRowsAbove(items, isTotal) ?? findSumOfRowsAbove(items.toReversed(), isTotal);
  const isSuspect = (item: EstimateItem) => item === countedTwice || (!item.q && canBeSumName(item.d));
  const textOf = ({ name, text }: LeftOut) => `${name} ${text}`.trim();
  return {
    missing: unexplained.filter((other) => !other.name || !canBeSum(other)).map(textOf),
    doubtful: [
      ...(isConfirmed ? [] : items.filter(isSuspect).map(describeItem)),
      ...new Set([...unexplained, ...(isConfirmed ? [] : totals)].map(textOf)),
    ],
  };
}

/**
 * Returns whether the copied table confirms the sum: a total with a common name has it, no item is left out, and there is no larger amount
 * and no other one below the items. The user is asked to compare all other sums, so don't accept anything else here.
 */
export function isSumConfirmed(
  lines: Lines,
  rows: readonly Row[],
  unit: number,
  isVatIncluded: boolean | null,
): boolean {
  const { sum, numbers, isNear } = compareNumbers(lines, rows, unit);
  const isNamed = lines.map((line, row) => !rows[row]?.isTicked && namesTotal(line));
  // Otherwise, a total that is a tenth higher can contain an item that is missing here, also if a remark says that it excludes VAT.
  const hasVat = lines.some(
    (line, row) => !rows[row]?.isTicked && line.some((text) => mentionsVat(text) && !excludesVat(text)),
  );
  const sumsWithoutVat = [...(isVatIncluded ? [] : [sum]), ...(isVatIncluded === false ? [] : [sum / 1.1])];
  const isTotal = (amount: number) =>
    isNear(amount, sum) || (hasVat && sumsWithoutVat.some((net) => isNear(amount, net) || isNear(amount, net * 1.1)));
  const isVat = (amount: number) => hasVat && sumsWithoutVat.some((net) => isNear(amount, net / 10));
  const lastItem = rows.findLastIndex(({ isTicked }) => isTicked);
  return (
    rows.every(
      ({ item, isTicked, isTotal: isSection }) =>
        isTicked || isSection || isSumName(item.d) || estimateLineAmount(item) === null,
    ) &&
    numbers.some(({ amount, row }) => isNamed[row] && isTotal(amount)) &&
    isTotal(Math.max(...numbers.map(({ amount }) => amount))) &&
    numbers.every(({ amount, row }) => row <= lastItem || (isNamed[row] && (isTotal(amount) || isVat(amount))))
  );
}

const namesTotal = (line: Lines[number]): boolean =>
  line.some((text) => isSumName(text) || pricesInText(text).some(({ name }) => isSumName(name)));

/** Returns the names of the rows that have a quantity or a specification, but no amount, so that they aren't pasted. */
export function listWithoutAmount(
  lines: Lines,
  roles: readonly ColumnRole[],
  rows: readonly (TickedItem & Pick<CopiedRow, 'hasNumbers' | 'unread'>)[],
): string[] {
  const headings = lines.findIndex(isHeadingLine);
  // Below the totals, there are payment terms and contacts.
  const end = lines.findLastIndex(namesTotal);
  return rows.flatMap(({ item, isTicked, hasNumbers, unread }, row) => {
    const line = lines[row] ?? [];
    const hasSpecification = line.filter((text, column) => text && roles[column] === 'd').length > 1;
    const isItem = item.q !== '' || ((hasNumbers || hasSpecification) && (end < 0 || row < end));
    const isOther = isTicked || row <= headings || isHeadingLine(line) || namesTotal(line) || unread !== '';
    return item.d && isItem && !isOther && estimateLineAmount(item) === null ? item.d : [];
  });
}

/**
 * Returns the name of a pasted item that costs as much as the VAT of the others, or null. The estimate would add the VAT twice. A tenth of
 * the others can be VAT with any name, because suppliers write it in many ways. An eleventh is rather an item, unless its name says VAT.
 */
export function findPossibleVat(rows: readonly Row[], unit: number): string | null {
  const items = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  const amounts = items.map(estimateLineAmount);
  const found = items.find(
    (item, index) =>
      // Overheads are often a tenth, too.
      !/이윤|관리비|profit|overhead/i.test(item.d) &&
      !isDiscountName(item.d) &&
      Number(item.q || 1) === 1 &&
      [amounts.slice(0, index), amounts.toSpliced(index, 1)].some((others) =>
        isVatOf(others, item, unit, canBeTaxName(item.d) ? undefined : [10]),
      ),
  );
  return found && readVatFromTotals(rows, unit) !== false ? found.d : null;
}

/** Returns whether the prices include VAT according to the totals below them, or null if these fit both answers or none. */
export function readVatFromTotals(rows: readonly Row[], unit: number): boolean | null {
  const sum = sumOf(rows.filter(({ isTicked }) => isTicked).map(({ item }) => item));
  const below = rows.slice(rows.findLastIndex(({ isTicked }) => isTicked) + 1);
  const hasTotal = (total: number) =>
    below.some(({ item }) => Math.abs((estimateLineAmount(item) ?? 0) - total) <= roundingOf(unit));
  const [isExcluded, isIncluded] = [hasTotal(sum * 1.1), hasTotal(sum / 1.1)];
  // Without a word about VAT, the difference can be anything else that costs a tenth.
  const hasVat = below.some(({ item }) => mentionsVat(item.d) || canBeTaxName(item.d));
  return sum === 0 || !hasVat || isExcluded === isIncluded ? null : isIncluded;
}

/**
 * Returns whether the copied text says the opposite of the user's answer about VAT. The sum of the items can be the copied total then,
 * but the estimate would add the VAT twice, or not at all.
 */
export function contradictsVat(
  lines: Lines,
  rows: readonly TickedItem[],
  unit: number,
  isVatIncluded: boolean,
): boolean {
  const { sum, numbers, isNear } = compareNumbers(lines, rows, unit);
  const headings = lines.filter(isHeadingLine);
  /** Returns whether this number or the text around it says that the prices include VAT. */
  const includes = ({ amount, row, column }: (typeof numbers)[number]): boolean | undefined => {
    const item = rows[row]?.isTicked ? rows[row].item : null;
    const total = item ? (estimateLineAmount(item) ?? 0) : sum;
    const line = lines[row]?.join(' ') ?? '';
    const titles = headings.map((heading) => heading[column] ?? '');
    const [vat, includedVat] = [total / 10, total / 11];
    const isVat = titles.some(isTaxName) || (!item && mentionsVat(line));
    if (isVat && (isNear(amount, vat) || isNear(amount, includedVat)))
      return Math.abs(amount - includedVat) < Math.abs(amount - vat);
    if (!isNear(amount, total)) return !item && isNear(amount, total + vat) ? false : undefined;
    return readRemark([line, ...titles]);
  };
  const said = (isItem: boolean) => numbers.filter(({ row }) => rows[row]?.isTicked === isItem).map(includes);
  const remarks = lines.filter((line, row) => !headings.includes(line) && !numbers.some((other) => other.row === row));
  // Some of these texts can be about a total with VAT, and others about one without it.
  const totals = [...said(false), ...remarks.map(readRemark)];
  return said(true).includes(!isVatIncluded) || (totals.includes(!isVatIncluded) && !totals.includes(isVatIncluded));
}

const readRemark = (texts: readonly string[]): boolean | undefined =>
  texts.some(includesVat) || (texts.some(excludesVat) ? false : undefined);

/** The sum of the items, and all numbers of the table that can be amounts. */
function compareNumbers(lines: Lines, rows: readonly TickedItem[], unit: number) {
  const items = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  const units = unitsOfColumns(lines);
  // An amount can be in the wrong column.
  const largest = Math.max(unit, ...units.map((own) => own ?? 1));
  const rounding = Math.max(roundingOf(largest), items.length / 2);
  return {
    sum: sumOf(items),
    numbers: lines.flatMap((line, row) =>
      line.flatMap((text, column) =>
        numbersIn(text, units[column] ?? largest).map((amount) => ({ amount, row, column })),
      ),
    ),
    isNear: (amount: number, expected: number) => Math.abs(amount - expected) <= rounding,
  };
}

/** Numbers without a comma are amounts if they are long, or if the amounts are in thousands. Dates and phone numbers aren't. */
function numbersIn(text: string, unit: number): number[] {
  const numbers = text.match(/(?<![\d,./-])[1-9][\d,]*(?![\d,]|[./-]\d)/g) ?? [];
  const isAmount = (number: string) => unit > 1 || /,\d{3}|\d{5}/.test(number);
  return numbers.filter(isAmount).map((number) => Number(number.replaceAll(',', '')) * unit);
}

interface LeftOut {
  row: number;
  name: string;
  /** Not a number if the amount can't be calculated, for example "-10%". */
  amount: number;
  text: string;
  isRemark: boolean;
  isTotal: boolean;
}

function listLeftOut(rows: readonly Row[]): LeftOut[] {
  return rows.flatMap(({ item, isTicked, isRemark, isTotal, others, unread }, row) => {
    const amount = isTicked ? null : estimateLineAmount(item);
    const found = [
      ...(amount === null ? [] : [{ name: item.d, amount, isRemark }]),
      ...others.map((other) => ({ ...other, isRemark: true })),
    ].map((other) => ({ ...other, row, isTotal, text: formatEstimateWon(other.amount) }));
    const isUnread = unread && !mentionsVat(item.d);
    return isUnread
      ? [...found, { row, name: item.d, amount: Number.NaN, text: unread, isRemark: true, isTotal }]
      : found;
  });
}

const canBeSum = ({ name }: LeftOut): boolean => !name || canBeSumName(name) || mentionsVat(name);

/** Subtotals are sums of neighboring items. */
function sumsOfNeighbors(amounts: readonly number[]): { sum: number; count: number }[] {
  return amounts.flatMap((_, first) => {
    let sum = 0;
    return amounts.slice(first).map((amount, index) => {
      sum += amount;
      return { sum, count: index + 1 };
    });
  });
}

/** Returns the first item that has the sum of the items directly above it, so that these are counted twice. */
export function findSumOfRowsAbove(
  items: readonly EstimateItem[],
  isTotal = (amount: number, sum: number) => amount === sum,
): EstimateItem | undefined {
  return items.find((item, row) => {
    const amount = signedAmount(item);
    let sum = 0;
    return items
      .slice(0, row)
      .reverse()
      .some((other, distance) => {
        sum += signedAmount(other);
        // Two items in a row often cost the same.
        return amount !== 0 && isTotal(amount, sum) && (distance > 0 || canBeSumName(item.d));
      });
  });
}
