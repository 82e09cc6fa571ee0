/** Finds out which columns of a copied table belong to which fields of an estimate. */
import { ESTIMATE_ITEM_MAX } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import {
  columnsOfAmounts,
  columnsOfOffers,
  columnsOfPrices,
  columnsOfTotals,
  priceListColumns,
  withChargedPrice,
  withUnknownQuantity,
} from './columnsOfNumbers.ts';
import { chargedQuantity, discountedPrice, separatePrices } from './combinedColumns.ts';
import { columnsOfCountedTexts } from './countedTexts.ts';
import {
  COLUMNS_MAX,
  columnOfRowNumbers,
  HEADER_LINES,
  isPlainNumber,
  isProduct,
  LEAST_OFFER,
  LEAST_PRICE,
  type Lines,
  numberIn,
  UNIT,
} from './tableCells.ts';
import { type Columns, columnsBeforeAmount, columnsOfHeader, findHeader, isHeading, namesIn } from './tableHeader.ts';

export interface TableColumns extends Columns {
  /** The columns of material and labor if each has its own price, but both have a common amount. Otherwise empty. */
  separatePrices: readonly number[];
}

/** The header or a cell of a column with discounts. Deposits also reduce the amount to pay, but not the price. */
const DISCOUNT_COLUMN = /할인|에누리|네고|절사|^dc|discount|%$/;
/** Clients must not see what the studio pays for an item. */
const OWN_COST =
  /^(?:.*원가|매입(?:가격?|단가|금액)?|마진율?|(?:our|net|purchase)?(?:cost|price)|costprice|margin|markup)%?$/;

/** `start` is the field where the user pastes. Returns null for tables whose columns can't be recognized. */
export function findColumns(lines: Lines, start: EstimateItemField): TableColumns | null {
  const sample = lines.slice(0, ESTIMATE_ITEM_MAX);
  const found =
    columnsWithNames(lines, sample) ??
    columnsOfAmounts(sample, start === 'd' ? 1 : 0) ??
    columnsOfAmounts(sample, 1, chargedQuantity) ??
    (start === 'd' ? columnsOfCountedTexts(sample) : null) ??
    columnsOfTotals(sample) ??
    columnsBeforeAmount(lines.slice(0, HEADER_LINES)) ??
    columnsOfOffers(sample, start) ??
    columnsOfPrices(sample, start) ??
    priceListColumns(sample, start);
  if (!found) return null;
  const columns = withAmountToPay(found, lines);
  const separate = separatePrices(sample, columns.quantity);
  return {
    ...columns,
    description: withoutPrices(columns.description, lines),
    amount: separate?.amount ?? columns.amount,
    separatePrices: separate?.prices ?? [],
  };
}

function columnsWithNames(lines: Lines, sample: Lines): Columns | null {
  const named = columnsOfHeader(findHeader(lines) ?? []);
  if (!named) return null;
  // Each of these columns can have any name, for example that of its unit.
  const isIncomplete = Math.min(named.quantity, named.price, named.amount) < 0;
  const calculated = isIncomplete
    ? (columnsOfAmounts(sample, 1) ?? columnsOfAmounts(sample, 1, chargedQuantity) ?? columnsOfCountedTexts(sample))
    : null;
  return calculated ?? withChargedPrice(withUnknownQuantity(named, sample), sample);
}

/** Clients see the description, so the studio's own costs and other prices must never be part of it. */
function withoutPrices(description: readonly number[], lines: Lines): number[] {
  const titles = lines.slice(0, HEADER_LINES).filter((line) => !line.some(isPlainNumber));
  const items = lines.slice(0, ESTIMATE_ITEM_MAX).filter((line) => line.some(isPlainNumber));
  const isOwnCost = (column: number) => titles.some((line) => OWN_COST.test(namesIn(line)[column] ?? ''));
  const isOtherPrice = (column: number) => {
    const cells = items.flatMap((line) => line[column]?.trim() || []);
    const numbers = cells.filter(isPlainNumber);
    // Article numbers have no commas, and sizes are smaller.
    const isPrice = numbers.some((text) => text.includes(',') && (numberIn(text) ?? 0) >= LEAST_OFFER);
    return isPrice && numbers.length > cells.length / 2;
  };
  return description.filter((column) => !isOwnCost(column) && !isOtherPrice(column));
}

/** Finds the last column of "amount, discount, amount to pay". */
function withAmountToPay(columns: Columns, lines: Lines): Columns {
  const field = columns.quantity < 0 ? 'price' : 'amount';
  const full = columns[field];
  const isReduced = (line: readonly string[], amount: number) =>
    discountedPrice(line, { quantity: -1, price: full, amount }) !== line[full];
  const width = full < 0 ? 0 : Math.min(COLUMNS_MAX, Math.max(...lines.map(({ length }) => length)));
  for (let amount = width - 1; amount > full + 1; amount -= 1) {
    const rows = lines.filter((line) => numberIn(line[full]) && numberIn(line[amount]));
    const isSame = (line: readonly string[]) => numberIn(line[full]) === numberIn(line[amount]);
    const hasDiscounts = lines.some((line) =>
      namesIn(line.slice(full + 1, amount)).some((name) => DISCOUNT_COLUMN.test(name)),
    );
    if (hasDiscounts && !rows.every(isSame) && rows.every((line) => isSame(line) || isReduced(line, amount)))
      return { ...columns, [field]: amount };
  }
  return columns;
}

/** Moves the price behind the quantity and its unit in tables without a header, such as "Sofa | 500,000 | 2 | 1,000,000". */
export function withQuantityBeforePrice(lines: Lines): Lines {
  if (lines.some(isHeading)) return lines;
  const rowNumbers = columnOfRowNumbers(lines);
  const numbers = lines.map((line) =>
    line.flatMap((text, column) => {
      const value = column === rowNumbers ? undefined : numberIn(text);
      return value === undefined ? [] : { column, value };
    }),
  );
  // Lump sums have no quantity.
  const [price, quantity] = numbers.toSorted((first, second) => second.length - first.length)[0] ?? [];
  // Numbers in the first column can be those of articles.
  if (!price || !quantity || price.column === 0) return lines;
  const items = numbers.filter((row) => row.some(({ column }) => column === quantity.column));
  const isReversed = items.every(([first, second, amount]) => {
    const isSameColumn = first?.column === price.column && second?.column === quantity.column;
    const isInOrder = (first?.value ?? 0) >= LEAST_PRICE && (second?.value ?? 0) < LEAST_PRICE;
    const isAmount = !amount || isProduct(second?.value, first?.value, amount.value);
    return isSameColumn && isInOrder && isAmount;
  });
  if (!isReversed) return lines;
  const hasUnit = lines.some((line) => UNIT.test(line[quantity.column + 1]?.trim() ?? ''));
  const end = quantity.column + (hasUnit ? 1 : 0);
  return lines.map((line) => {
    // "2개" would look like a part of the name.
    const count = numberIn(line[quantity.column]);
    const plain = count === undefined ? line : line.with(quantity.column, String(count));
    return plain.toSpliced(price.column, 1).toSpliced(end, 0, line[price.column] ?? '');
  });
}
