/** Compares the pasted items with the copied quote: what they lack, and whether they have the same total. */
import { canBeTaxName, isPaymentName, isPriceName, isSumName } from '../../../../../../shared/office/itemNames.ts';
import { mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { readVatRemark } from './copiedVat.ts';
import { describeItem, sumOf } from './pasteRows.ts';
import { pricesInText } from './pricesInText.ts';
import {
  addUp,
  type ColumnRole,
  type CopiedRow,
  hasMixedUnits,
  isAdded,
  isHeadingLine,
  isWholeAmount,
  type Lines,
  largestUnit,
  readWon,
  roundingOf,
  titlesOf,
  unitsOfColumns,
} from './tableItems.ts';
import { canBeTotalName, findSums } from './totals.ts';
import { listPricesInTexts, listUnusedColumns, type UnusedColumn } from './unusedMoney.ts';

interface Quote {
  lines: Lines;
  roles: readonly ColumnRole[];
  rows: readonly QuoteRow[];
  /** The number of won that a plain number stands for. */
  unit: number;
}

interface QuoteRow extends Pick<CopiedRow, 'item' | 'unread' | 'hasNumbers'> {
  isPasted: boolean;
  /** Whether the user or the supplier has left it out. */
  isCanceled: boolean;
}

interface QuoteCheck {
  unusedColumns: UnusedColumn[];
  /** The names and amounts of the rows that aren't pasted, except for clear totals. */
  leftOut: string[];
  /** The names and amounts that can't be pasted, because they are between other words or can't be calculated. */
  unread: string[];
  /** The pasted rows that can be the totals of others, unless a copied total confirms the sum. */
  sums: number[];
  /** Null if the quote has no total, or if its amounts have different units. */
  total: TotalCheck | null;
  hasMixedUnits: boolean;
}

export interface TotalCheck {
  /** The total as it was copied. */
  copied: number;
  /** The total with VAT if the copied prices include it, and without VAT if they don't. */
  expected: number;
  /** By how much the sum of the items is higher. */
  difference: number;
}

/** `isVatIncluded` is null if the user hasn't said whether the prices include VAT. */
export function checkQuote(quote: Quote, isVatIncluded: boolean | null): QuoteCheck {
  const { lines, roles, rows, unit } = quote;
  const items = rows.map(({ item, isPasted, isCanceled }) => (isPasted ? item : isCanceled ? undefined : null));
  const unusedColumns = listUnusedColumns(lines, roles, items, unit);
  const unread = rows.flatMap(({ item, unread: text, isCanceled }) =>
    text && !isCanceled && !mentionsVat(item.d) ? `${item.d} ${text}`.trim() : [],
  );
  const readableItems = items.map((item, row) => (rows[row]?.unread ? undefined : item));
  unread.push(...listPricesInTexts(lines, roles, readableItems));
  const sum = sumOf(rows.flatMap(({ item, isPasted }) => (isPasted ? item : [])));
  const payments = rows.flatMap(({ item, isPasted }) => (!isPasted && isPaymentName(item.d) ? item : []));
  const isWholePaid = [sum, sum * 1.1].some((total) => Math.abs(sumOf(payments) - total) <= payments.length);
  const leftOut = rows.flatMap(({ item, unread: text, isPasted, isCanceled }, row) => {
    const hasNumbers = estimateLineAmount(item) !== null || (item.q !== '' && !text);
    const isTotal = isSumName(item.d) || nameOfTotal(item, lines[row]) !== undefined;
    const isKnown = isTotal || (isWholePaid && payments.includes(item));
    return hasNumbers && !isKnown && !isPasted && !isCanceled ? describeItem(item) : [];
  });
  const isMixed = hasMixedUnits(lines);
  const total = isMixed ? null : compareTotal(quote, unusedColumns, isVatIncluded);
  const isConfirmed =
    (total !== null && total.difference <= 0) ||
    rows.some(({ item, isPasted }) => !isPasted && estimateLineAmount(item) === sum);
  return {
    unusedColumns,
    sums: isConfirmed ? [] : findSums(rows),
    leftOut: leftOut.filter((text) => !unread.includes(text)),
    unread: [...new Set(unread)],
    total,
    hasMixedUnits: isMixed,
  };
}

function compareTotal(
  quote: Quote,
  unusedColumns: readonly UnusedColumn[],
  isVatIncluded: boolean | null,
): TotalCheck | null {
  const items = quote.rows.filter(({ isPasted }) => isPasted).map(({ item }) => item);
  const sum = sumOf(items);
  // Each amount can be rounded.
  const rounding = Math.max(roundingOf(largestUnit(quote.lines, quote.roles, quote.unit)), items.length / 2);
  const isNear = (one: number, other: number) => Math.abs(one - other) <= rounding;

  const unused = unusedColumns.map((column) => column.sum);
  const leftOut = quote.rows.map(({ item, isPasted }) => (isPasted ? 0 : (estimateLineAmount(item) ?? 0)));
  const check = (total: Total): TotalCheck => {
    const copied = total.amount;
    // A tenth can also be the profit, if it isn't pasted.
    const isOnlyVat =
      isNear(copied / 1.1, sum) &&
      ![...unused, addUp(unused), ...leftOut].some((amount) => isNear(amount, copied - sum));
    const hasVat = isVatInTotal(quote, total, sum, isNear) ?? (isOnlyVat || undefined);
    const withVat = hasVat === false ? Math.round(copied * 1.1) : copied;
    const withoutVat = hasVat ? Math.round(copied / 1.1) : copied;
    const possible =
      isVatIncluded === null ? [copied, withoutVat, withVat] : [copied, isVatIncluded ? withVat : withoutVat];
    const expected = possible.find((one) => isNear(one, sum)) ?? possible[1] ?? copied;
    // An item that was left out can be smaller than what rounding explains.
    const isSame = isNear(expected, sum) && !leftOut.some((amount) => amount !== 0 && amount === expected - sum);
    return { copied, expected, difference: isSame ? 0 : sum - expected };
  };

  const totals = listTotals(quote, unusedColumns);
  // Only the whole quote has VAT.
  const hasOwnVat = ({ amount }: Total) =>
    quote.rows.some(({ item }, row) => canBeTaxName(item.d) && isNear(leftOut[row] ?? 0, amount / 10));
  const isOfAll = (total: Total) => isTotalOfAll(total.name) || hasOwnVat(total);
  const last = totals.findLast(isOfAll);
  // A summary or a payment plan can have the same total as the items, and would be added to them.
  const isRepeated = (total: Total, index: number, all: readonly Total[]) => {
    const rowsOf = (place: number) => quote.rows.slice((all[place - 1]?.row ?? -1) + 1, all[place]?.row);
    return all
      .slice(0, index)
      .some((other, place) => hasSameAmount(total, other) && isSameMoney([rowsOf(place), rowsOf(index)]));
  };
  const hasVat =
    totals.some(({ line }) => line.some(mentionsVat)) || quote.rows.some(({ item }) => canBeTaxName(item.d));
  const hasSameAmount = (one: Total, other: Total, canHaveVat = hasVat) =>
    (canHaveVat ? [1, 1.1, 1 / 1.1] : [1]).some((rate) => isNear(one.amount, other.amount * rate));
  // Some quotes only have totals of their sections, with different names or the same one.
  const sections = last
    ? totals.filter(({ name }) => name === last.name).filter((...total) => !isRepeated(...total))
    : totals;
  const [section] = sections;
  const all = section && check({ ...section, amount: addUp(sections.map(({ amount }) => amount)) });
  if (all?.difference === 0 || !last) return all?.difference === 0 ? all : null;
  // The last total doesn't contain another one of the same amount, for example if a whole section has no readable prices.
  const isOneOfSeveral =
    sections.includes(last) && sections.some((other) => other !== last && hasSameAmount(other, last, true));
  if (all && isOneOfSeveral) return all;
  // Two quotes below each other have a total each, but the last one can also contain both.
  const quotes = [...Map.groupBy(totals.filter(isOfAll), ({ table }) => table).values()];
  const amounts = quotes
    .flatMap((own) => own.at(-1) ?? [])
    .filter((...total) => !isRepeated(...total))
    .map(({ amount }) => amount);
  const [one, both] = [check(last), check({ ...last, amount: addUp(amounts) })];
  return Math.abs(both.difference) < Math.abs(one.difference) ? both : one;
}

/**
 * Returns whether one of two lists with the same total can repeat the money of the other one, like a summary, a payment plan or a total
 * without items. These have no quantities. Equal rooms have the same rows, and the money of a section without readable prices isn't known.
 */
function isSameMoney(lists: readonly (readonly QuoteRow[])[]): boolean {
  const items = lists.map((rows) =>
    rows.flatMap(({ item, unread }) => {
      const isPart = item.q || item.p || unread;
      return isPart && !nameOfTotal(item) && !canBeTaxName(item.d) ? item : [];
    }),
  );
  const [rows, otherRows] = items.map((list) => list.map(({ d, q }) => `${d} ${q}`).join('\n'));
  return (
    (!rows || rows !== otherRows) &&
    items.every((list) => list.length === 0 || sumOf(list) !== 0) &&
    items.some((list) => list.every(({ q }) => Number(q || 1) === 1))
  );
}

interface Total {
  name: string;
  amount: number;
  line: Lines[number];
  /** The number of headings above it. */
  table: number;
  /** Its place among the copied rows. */
  row: number;
}

function listTotals({ lines, roles, rows, unit }: Quote, unusedColumns: readonly UnusedColumn[]): Total[] {
  const units = unitsOfColumns(lines);
  const titles = titlesOf(lines);
  return rows.flatMap(({ item, isPasted }, row): Total | Total[] => {
    if (isPasted) return [];
    const line = lines[row] ?? [];
    const table = lines.slice(0, row).filter(isHeadingLine).length;
    const name = nameOfTotal(item, line);
    if (!name) {
      const prices = line.flatMap(pricesInText).filter((price) => canBeTotalName(price.name));
      return prices.map((price) => ({ name: price.name, amount: Number(readWon(price.price)), line, table, row }));
    }
    // The total can also have a quantity.
    const amount = roles.includes('a') || roles.includes('extra') ? estimateLineAmount(item) : Number(item.p);
    const numbers = roles.flatMap((role, column) => {
      const number = role === 'd' || role === 'q' ? 0 : Number(readWon(line[column] ?? '', units[column] ?? unit));
      return number ? { column, number } : [];
    });
    const hasNumber = (column: number) => numbers.some((number) => number.column === column);
    const isWhole =
      roles.every((role, column) => !isAdded(roles, role) || hasNumber(column)) &&
      !unusedColumns.some(({ column }) => hasNumber(column));
    if (amount && (numbers.length <= 1 || isWhole)) return { name, amount, line, table, row };
    // Behind the total of the material and that of the labor, there is the total of both.
    const lastAmount = roles.findLastIndex((role, column) => isAdded(roles, role) && hasNumber(column));
    const other = numbers.findLast(({ column }) => column > lastAmount && isWholeAmount(titles[column] ?? ''));
    return other ? { name, amount: other.number, line, table, row } : [];
  });
}

const nameOfTotal = (item: EstimateItem, line: Lines[number] = []): string | undefined =>
  [item.d, ...line.filter(isSumName)].find(canBeTotalName);

/** For example "합계", "최종 견적가" and "공사비 합계", but not "소계", "주방 합계" and "Kitchen total". */
const isTotalOfAll = (name: string): boolean =>
  !/소\s*계|sub-?\s?total/i.test(name) &&
  (isSumName(name) ||
    isPriceName(name) ||
    /^[^\p{L}]*(?:총|최종|합계|주문|결제|청구|견적|공사|total|order|amount)/iu.test(name));

/** Returns undefined if the quote doesn't say it. */
function isVatInTotal(
  { lines, rows, unit }: Quote,
  total: Total,
  sum: number,
  isNear: (one: number, other: number) => boolean,
): boolean | undefined {
  const units = unitsOfColumns(lines);
  const [pasted, others] = [true, false].map((isPasted) => lines.filter((_, row) => rows[row]?.isPasted === isPasted));
  // VAT has a row or a column of its own.
  const taxes = [
    ...rows.map(({ item, isPasted }) => (!isPasted && canBeTaxName(item.d) ? estimateLineAmount(item) : 0)),
    ...titlesOf(lines).map((title, column) =>
      canBeTaxName(title) ? addUp((pasted ?? []).map((line) => readWon(line[column] ?? '', units[column] ?? unit))) : 0,
    ),
  ].flatMap((tax) => tax || []);
  if (taxes.some((tax) => isNear(tax, total.amount / 11) || isNear(total.amount - tax, sum))) return true;
  if (taxes.some((tax) => isNear(tax, total.amount / 10))) return false;
  return readVatRemark(total.line) ?? readVatRemark((others ?? []).flat());
}
