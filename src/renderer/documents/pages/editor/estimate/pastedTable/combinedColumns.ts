/** Combines columns that an estimate doesn't have, such as days, discounts and labor, with its quantity and price. */
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import { COLUMNS_MAX, isProduct, type Lines, numberIn } from './tableCells.ts';
import type { NumberColumns } from './tableHeader.ts';

/** Labor is often listed as people × days × price, and material as area × loss × price, but an estimate has one quantity. */
export function chargedQuantity(
  line: readonly string[],
  { quantity, price, amount }: NumberColumns,
): string | undefined {
  const [count = 0, unitPrice, sum] = [line[quantity], line[price], line[amount]].map(numberIn);
  if (isProduct(count, unitPrice, sum)) return line[quantity];
  const between = line.slice(quantity + 1, Math.max(quantity + 1, price)).map(numberIn);
  const days = between.find((number) => isProduct(count * (number ?? 0), unitPrice, sum));
  if (days) return String(Number((count * days).toFixed(3)));
  const isLossRate = (cell: string) => lossRatesIn(cell).some((rate) => isProduct(count * (1 + rate), unitPrice, sum));
  const hasLossRate = unitPrice && sum && line.some((cell, column) => column > 0 && isLossRate(cell));
  return hasLossRate ? String(Number((sum / unitPrice).toFixed(3))) : line[quantity];
}

/** More material is bought than the area needs. The rate can be written as "10%", 10, 0.1 or 1.1. */
export function lossRatesIn(cell: string): number[] {
  const rate = numberIn(cell.replace('%', '')) ?? 0;
  return [rate / 100, rate, rate - 1].filter((part) => part > 0 && part < 0.5);
}

/** Estimates have no column for discounts, so these reduce the price. */
export function discountedPrice(
  line: readonly string[],
  { quantity, price, amount }: NumberColumns,
): string | undefined {
  const [count = 1, fullPrice = 0, sum = 0] = [line[quantity], line[price], line[amount]].map(numberIn);
  const discount = count * fullPrice - sum;
  const isDiscount = (cell: string) => {
    const [, rate] = /^-?\s*(\d+(?:\.\d+)?)\s*%$/.exec(cell.trim()) ?? [];
    return Math.abs((rate ? (count * fullPrice * Number(rate)) / 100 : (numberIn(cell) ?? 0)) - discount) <= 1;
  };
  const reduced = sum / count;
  const hasDiscount = sum > 0 && discount > 1 && line.slice(price + 1, amount).some(isDiscount);
  return hasDiscount && Number.isInteger(reduced) ? String(reduced) : line[price];
}

/**
 * Finds prices that are followed by their own amounts, and a total behind all of them. Every row must confirm them: with the
 * quantity 1, other columns can have the same sum.
 */
export function separatePrices(lines: Lines, quantity: number): { prices: number[]; amount: number } | null {
  const rows = lines.map((line) => line.slice(0, COLUMNS_MAX).map(numberIn));
  const last = Math.max(...rows.map(({ length }) => length)) - 1;
  for (let amount = last; amount > quantity + 4; amount -= 1) {
    const prices: number[] = [];
    for (let price = amount - 2; price > quantity; price -= 2) prices.unshift(price);
    const priced = rows.filter((row) => row[quantity] && row[amount]);
    const isSum = (row: (typeof rows)[number]) =>
      isProduct(
        row[quantity],
        prices.reduce((sum, price) => sum + (row[price] ?? 0), 0),
        row[amount],
      );
    if (priced.length > 0 && priced.every(isSum)) return { prices, amount };
  }
  return null;
}

export function sumOfPrices(cells: readonly (string | undefined)[]): string | undefined {
  const filled = cells.filter((cell) => numberIn(cell));
  if (filled.length < 2) return filled[0] ?? cells[0];
  return String(filled.reduce((sum, cell) => sum + Number(cleanEstimatePriceText(cell)), 0));
}
