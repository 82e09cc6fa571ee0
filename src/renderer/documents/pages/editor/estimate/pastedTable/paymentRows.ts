/** Finds the end of the items in a copied table by its totals, because these and the rows below them can have any name. */
import { canBeTotal, isDiscountName, OVERHEAD } from './rowNames.ts';
import { VAT, WITH_VAT } from './unnamedSums.ts';

interface CopiedRow {
  text: string;
  amount: number;
  hasQuantity: boolean;
}

/** Returns the first row below the last total, such as "On signing 30%", or the number of rows if all can be items. */
export function findFirstPayment(rows: readonly CopiedRow[]): number {
  const priced = rows.flatMap((row, index) => (row.amount ? { ...row, index } : []));
  const { lastTotal } = findLastTotal(priced);
  const total = priced[lastTotal];
  const below = priced.slice(lastTotal + 1);
  const [first] = below;
  if (!total || !first || below.some(({ hasQuantity }) => hasQuantity)) return rows.length;
  const sumBelow = below.reduce((before, { amount }) => before + amount, 0);
  const isPlan = below.length > 1 && Math.abs(sumBelow - total.amount) <= below.length;
  const canBePayment = ({ text, amount }: CopiedRow) =>
    amount > 0 && amount < total.amount && !isDiscountName(text) && !OVERHEAD.test(text);
  return isPlan || (sumBelow < total.amount && below.every(canBePayment)) ? first.index : rows.length;
}

/** Returns the sum of the items without totals, taxes and payments. */
export function sumOfItems(rows: readonly CopiedRow[]): number {
  return findLastTotal(rows.slice(0, findFirstPayment(rows)).filter(({ amount }) => amount !== 0)).sum;
}

/** Returns the last row that is the sum of all items above it, with or without tax. -1 stands for none. */
function findLastTotal(rows: readonly CopiedRow[]): { lastTotal: number; sum: number } {
  let lastTotal = -1;
  let [sum, count, tax] = [0, 0, 0];
  let section = { sum: 0, count: 0 };
  for (const [row, { text, amount, hasQuantity }] of rows.entries()) {
    // Each of the added amounts can be rounded.
    const isClose = (expected: number) => Math.abs(amount - expected) <= Math.max(1, count / 2);
    const canBeSumOf = (items: number) => !hasQuantity && (items > 1 || (items > 0 && canBeTotal(text)));
    const isTotal = isClose(sum) || isClose(sum * WITH_VAT) || (tax !== 0 && isClose(sum + tax));
    if (canBeSumOf(count) && isTotal) {
      lastTotal = row;
      section = { sum: 0, count: 0 };
    } else if (canBeSumOf(count) && isClose(sum * VAT) && (lastTotal === row - 1 || canBeTotal(text))) {
      tax = amount;
    } else if (canBeSumOf(section.count) && isClose(section.sum)) {
      section = { sum: 0, count: 0 };
    } else {
      sum += amount;
      count += 1;
      section = { sum: section.sum + amount, count: section.count + 1 };
    }
  }
  return { lastTotal, sum };
}
