/** Recognizes the columns of a copied table by their numbers, because their names can be unknown or missing. */
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { chargedQuantity } from './combinedColumns.ts';
import { isClearTotal } from './rowNames.ts';
import {
  COLUMNS_MAX,
  columnOfRowNumbers,
  isPlainNumber,
  isProduct,
  LEAST_OFFER,
  LEAST_PRICE,
  type Lines,
  numberIn,
  UNIT,
} from './tableCells.ts';
import type { Columns } from './tableHeader.ts';

/** Where the unit is in tables that are pasted in the order of the estimate. */
const UNIT_PLACES: Readonly<Record<EstimateItemField, number>> = { d: 2, q: 1, u: 0, p: -1 };

/** Finds the quantity, price and amount: in most rows, the third number is the product of the others. */
export function columnsOfAmounts(lines: Lines, first: number, quantityOf?: typeof chargedQuantity): Columns | null {
  const rows = lines.map((line) => line.slice(0, COLUMNS_MAX).map(numberIn));
  const last = Math.max(...rows.map(({ length }) => length)) - 1;
  let best: [quantity: number, price: number, amount: number] | null = null;
  let bestCount = 0;
  // Begin at the end, because row numbers are at the start, and the sum of material and labor is behind both.
  for (let quantity = last - 2; quantity >= first; quantity -= 1)
    for (let amount = last; amount > quantity + 1; amount -= 1)
      for (let price = amount - 1; price > quantity; price -= 1) {
        const count = rows.filter((row, index) => {
          const text = quantityOf?.(lines[index] ?? [], { quantity, price, amount });
          return isProduct(text ? numberIn(text) : row[quantity], row[price], row[amount]);
        }).length;
        const priced = rows.filter((row) => row[quantity] && row[price]).length;
        if (count > bestCount && count > priced / 2) [best, bestCount] = [[quantity, price, amount], count];
      }
  if (!best) return null;
  const [quantity, price, amount] = best;
  const columns = columnsAround(lines, quantity, price, amount);
  // A product doesn't tell which number is the price, but prices are larger.
  const counted = rows.filter((row) => row[quantity] && row[price] && row[amount]);
  const isReversed = counted.every((row) => (row[quantity] ?? 0) >= LEAST_PRICE && (row[price] ?? 0) < LEAST_PRICE);
  if (!isReversed || quantityOf) return columns;
  const hasUnit = price + 1 < amount && lines.some((line) => isCountedUnit(line, price));
  return { ...columns, quantity: price, price: quantity, unit: hasUnit ? price + 1 : columns.unit };
}

function isCountedUnit(line: readonly string[], quantity: number): boolean {
  return numberIn(line[quantity]) !== undefined && /^\p{L}/u.test(line[quantity + 1]?.trim() ?? '');
}

/**
 * Finds the quantity and amount in tables without unit prices. Amounts look like unit prices, but their sum is closer to the
 * copied total than that of the products.
 */
export function columnsOfTotals(lines: Lines): Columns | null {
  const rowNumbers = columnOfRowNumbers(lines);
  const numbers = lines.map((line) =>
    line.flatMap((text, column) => (isPlainNumber(text) && column !== rowNumbers ? column : [])),
  );
  const [quantity = 0, amount = 0] = numbers.find(({ length }) => length > 1) ?? [];
  if (quantity < 1 || numbers.some(({ length }) => length > 2)) return null;
  const { ofPrices, ofProducts } = countCorrectTotals(lines, quantity, amount);
  if (ofPrices <= ofProducts) return null;
  return { ...columnsAround(lines, quantity, amount, -1), price: -1, amount };
}

/** Finds the quantity in tables without amounts: the copied totals are sums of products, or the quantity is beside its unit. */
export function withUnknownQuantity(columns: Columns, lines: Lines): Columns {
  const { description, unit, price } = columns;
  if (columns.quantity >= 0 || price < 0) return columns;
  const isQuantity = (column: number) => {
    const { ofPrices, ofProducts } = countCorrectTotals(lines, column, price);
    const cells = lines.flatMap((line) => (numberIn(line[price]) && line[column]?.trim()) || []);
    const isBesideUnit = unit >= 0 && Math.abs(column - unit) === 1 && cells.length > 0;
    const hasCounts = cells.every((text) => isPlainNumber(text) && (numberIn(text) ?? 0) < LEAST_PRICE);
    return column !== unit && (ofProducts > ofPrices || (ofProducts === ofPrices && isBesideUnit && hasCounts));
  };
  const quantity = lines[0]?.findLastIndex((_, column) => column < price && isQuantity(column)) ?? -1;
  return { ...columns, quantity, description: description.filter((column) => column !== quantity) };
}

/** Finds the price that the amounts are calculated with, for example the "sale price" behind the usual one. */
export function withChargedPrice(columns: Columns, lines: Lines): Columns {
  const charged = columnsOfAmounts(lines, 1);
  if (charged?.quantity !== columns.quantity) return columns;
  // Of "consumer price, supply price, amount", the second one can be taken for the amount.
  const isAmount = lines.some((line) => {
    const [quantity, price, amount] = [line[columns.quantity], line[columns.price], line[columns.amount]].map(numberIn);
    return isProduct(quantity, price, amount);
  });
  if (charged.amount !== columns.amount && isAmount) return columns;
  return { ...columns, price: charged.price, amount: charged.amount };
}

/** Returns how many of the rows without a quantity are the sum of the prices above, and of the products above. */
export function countCorrectTotals(lines: Lines, quantity: number, price: number) {
  const countWith = (amountOf: (count: number, price: number) => number) => {
    let [all, section, correct] = [0, 0, 0];
    const rows = lines.map((line) => ({ count: numberIn(line[quantity]), value: numberIn(line[price]) }));
    for (const [row, { count, value }] of rows.entries()) {
      if (!value) continue;
      const end = rows.findIndex((other, index) => index > row && other.count === undefined);
      const below = rows
        .slice(row + 1, end < 0 ? undefined : end)
        .reduce((sum, other) => sum + amountOf(other.count ?? 1, other.value ?? 0), 0);
      const isTotal = [all, section, below, all * 1.1].some((sum) => Math.abs(sum / value - 1) < 0.002);
      if (count === undefined && isTotal) {
        correct += 1;
        section = 0;
      } else {
        all += amountOf(count ?? 1, value);
        section += amountOf(count ?? 1, value);
      }
    }
    return correct;
  };
  return { ofPrices: countWith((_, value) => value), ofProducts: countWith((count, value) => count * value) };
}

/**
 * Finds the last price in tables with several prices for each item, for example of two offers. The first one would become the
 * quantity of the second one. Behind prices without VAT, there can be the tax and the price with it.
 */
export function columnsOfOffers(lines: Lines, start: EstimateItemField): Columns | null {
  const rowNumbers = columnOfRowNumbers(lines);
  const rows = lines
    .map((line) => line.flatMap((text, column) => (isPlainNumber(text) && column !== rowNumbers ? column : [])))
    .map((columns, row) => columns.map((column) => ({ column, value: numberIn(lines[row]?.[column]) ?? 0 })));
  const [first, ...others] = rows.find(({ length }) => length > 1) ?? [];
  const hasTax = rows.every(([price, tax]) => !price || !tax || isProduct(0.1, price.value, tax.value));
  const last = hasTax ? first : others.findLast(({ value }) => value > (first?.value ?? 0) / 2);
  if (start !== 'd' || !first?.column || !last || rows.flat().some(({ value }) => value < LEAST_OFFER)) return null;
  const description = Array.from({ length: first.column }, (_, column) => column);
  return { description, quantity: -1, unit: -1, price: last.column, amount: -1 };
}

/** Finds the quantity and price in tables without amounts, if one of them isn't where the estimate has it. */
export function columnsOfPrices(lines: Lines, start: EstimateItemField): Columns | null {
  const unitPlace = UNIT_PLACES[start];
  // If the user pastes from the quantity on, 1, 2, 3 … are quantities.
  const rowNumbers = start === 'd' ? columnOfRowNumbers(lines) : -1;
  for (const line of lines) {
    const numbers = line.flatMap((text, column) => (isPlainNumber(text) && column !== rowNumbers ? column : []));
    const [quantity = 0, price = 0] = numbers;
    const isSpecification = quantity > 1 && !isPlainNumber(line[1]);
    const isOrdered = (numberIn(line[quantity]) ?? 0) < (numberIn(line[price]) ?? 0);
    if (numbers.length === 2 && price === quantity + 1 && isOrdered && (isSpecification || price === unitPlace))
      return columnsAround(lines, quantity, price, -1);
  }
  return null;
}

/** Finds the price in tables that only have names and prices, such as "Demolition | 1,500,000". */
export function priceListColumns(lines: Lines, start: EstimateItemField): Columns | null {
  if (start !== 'd') return null;
  const first = columnOfRowNumbers(lines) + 1;
  // Totals can be right beside their name, where the items have their size.
  const items = lines.filter((line) => !isClearTotal(line[first]));
  const prices = (items.length > 0 ? items : lines).flatMap((line) =>
    line.flatMap((text, column) => (isPlainNumber(text) && column >= first ? { text, column } : [])),
  );
  const price = prices[0]?.column ?? 0;
  const isPrice = (text: string) =>
    (numberIn(text) ?? 0) >= LEAST_PRICE || cleanEstimatePriceText(text).startsWith('-');
  const isOneColumn = prices.every(({ column }) => column === price);
  // Behind these columns, the estimate has the price itself, unless there is a text in place of the quantity.
  const specifications = items.flatMap((line) => (isPlainNumber(line[price]) && line[first + 1]?.trim()) || []);
  const isSpecification = specifications.length > 0 && specifications.every((text) => /^\p{L}/u.test(text));
  const isBehind = price > first + 2 && !isSpecification;
  if (price < first + 1 || isBehind || !isOneColumn || !prices.some(({ text }) => isPrice(text))) return null;
  const columns = { description: [first], quantity: -1, unit: -1, price, amount: -1 };
  if (price === first + 1) return columns;
  if (price > first + 2)
    return { ...columns, description: Array.from({ length: price - first }, (_, column) => first + column) };
  // "12㎡ | 45,000" is usually the price of all 12㎡, unless the copied total is that of the products.
  const { ofPrices, ofProducts } = countCorrectTotals(lines, first + 1, price);
  return ofProducts > ofPrices ? { ...columns, quantity: first + 1 } : { ...columns, description: [first, first + 1] };
}

function columnsAround(lines: Lines, quantity: number, price: number, amount: number): Columns {
  // Unlike "3.3㎡" and "100개", days that belong to the quantity are no unit.
  const hasDays = lines.some((line) => chargedQuantity(line, { quantity, price, amount }) !== line[quantity]);
  const isUnit = (text = '') => Boolean(text.trim()) && (hasDays ? numberIn(text) === undefined : !isPlainNumber(text));
  const isBehind = quantity + 1 < price && lines.some((line) => numberIn(line[quantity]) && isUnit(line[quantity + 1]));
  const isBefore =
    quantity > 1 && lines.some((line) => numberIn(line[quantity]) && UNIT.test(line[quantity - 1]?.trim() ?? ''));
  const unit = isBehind ? quantity + 1 : isBefore ? quantity - 1 : -1;
  const description = Array.from({ length: quantity }, (_, column) => column).filter((column) => column !== unit);
  return { description, quantity, unit, price, amount };
}
