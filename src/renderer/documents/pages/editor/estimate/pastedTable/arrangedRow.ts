/** Puts the cells of one copied line into the order of an estimate. */
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import { chargedQuantity, discountedPrice, sumOfPrices } from './combinedColumns.ts';
import { isClearTotal, isGrandTotal, isOnlyDiscount, isSizeName } from './rowNames.ts';
import {
  type EstimateCells,
  isPlainNumber,
  isProduct,
  LEAST_OFFER,
  LEAST_PRICE,
  type Lines,
  numberIn,
  UNIT,
  ZERO,
} from './tableCells.ts';
import type { TableColumns } from './tableColumns.ts';
import type { NumberColumns } from './tableHeader.ts';

/** A total with VAT is at most this many times the amount, if both are rounded. */
const MOST_VAT = 1.11;

/** Discounts without a sign are recognized by their name, with `isDiscount`. */
export function arrangeRow(
  lines: Lines,
  row: number,
  columns: TableColumns,
  isDiscount: (name?: string) => boolean,
): EstimateCells {
  const { name, line } = separateName(lines[row] ?? [], columns);
  const total = amountOfTotal(name, line, columns);
  if (total !== undefined) return [name, '', '', '', total];
  const cells = columns.quantity < 0 ? arrangePrice(name, line, columns) : arrangeItem(name, line, columns);
  // Many discounts are written without a sign and would be added to the total.
  const hasSign = cells.some((cell) => cleanEstimatePriceText(cell).startsWith('-'));
  if (!isDiscount(name) || hasSign || isReducedItem(cells)) return cells;
  const reduction = reductionTo(numberIn(cells[4]), lines.slice(0, row), lines.slice(row + 1));
  if (reduction !== null) return [name, '', '', '', String(reduction)];
  return [...cells.slice(0, 3), ...cells.slice(3).map(asDiscount)];
}

/** Returns whether a row such as "Chair, 20% discount" has its own quantity and price, so that it is not a discount. */
function isReducedItem([name, quantity, , price, amount]: EstimateCells): boolean {
  const [count, unitPrice, sum] = [quantity, price, amount].map(numberIn);
  if (!count || !unitPrice || (count === 1 && isOnlyDiscount(name))) return false;
  return !sum || isProduct(count, unitPrice, sum);
}

/** Returns the name of the row, and its line without a name that was in another column. */
function separateName(line: readonly string[], { description, price, amount }: TableColumns) {
  if (description.length === 0) return { name: undefined, line };
  const texts = description.map((column) => line[column]?.trim()).filter(Boolean);
  const isNumbered = texts.length > 1 && /^\d+\.?$/.test(texts[0] ?? '');
  if (texts.length > 0) return { name: texts.slice(isNumbered ? 1 : 0).join(' '), line };
  // The title of a section is often in the column with the row numbers, and that of a total right before its amount.
  // Quantities such as "3개" and units belong to an item without a name.
  const titleColumn = line.findIndex(
    (cell, column) =>
      column < Math.max(price, amount) &&
      Boolean(cell.trim()) &&
      numberIn(cell) === undefined &&
      !UNIT.test(cell.trim()),
  );
  return titleColumn < 0 ? { name: '', line } : { name: line[titleColumn]?.trim(), line: line.with(titleColumn, '') };
}

/** Returns undefined for items. */
function amountOfTotal(
  name: string | undefined,
  line: readonly string[],
  { quantity, price, amount }: NumberColumns,
): string | undefined {
  if (!isClearTotal(name)) return undefined;
  // Totals below a table are often written right beside their name, where the items have their quantities.
  const [ownNumber, ...otherNumbers] = line.filter(isPlainNumber);
  const isBesideName = !isPlainNumber(line[price]) && !isPlainNumber(line[amount]) && otherNumbers.length === 0;
  if (isBesideName && (numberIn(ownNumber) ?? 0) >= LEAST_PRICE) return ownNumber;
  // Some totals also have the sums of the quantities and unit prices.
  const [count, unitPrice, total] = [line[quantity], line[price], line[amount]].map(numberIn);
  return unitPrice && total && !isProduct(count, unitPrice, total) ? line[amount] : undefined;
}

/** In a price list, the price is the amount. It can also be the sum of a section or a total. */
function arrangePrice(name: string | undefined, line: readonly string[], { unit, price }: TableColumns): EstimateCells {
  const text = line[price]?.trim() ?? '';
  if (name && isSizeName(name) && /^[\d,.]+$/.test(text) && (numberIn(text) ?? 0) < LEAST_OFFER)
    return [`${name} ${text}`, '', '', '', ''];
  const remark = name && numberIn(text) === undefined ? text : '';
  return [remark ? `${name} (${remark})` : name, '', line[unit] ?? '', '', line[price]];
}

function arrangeItem(name: string | undefined, line: readonly string[], columns: TableColumns): EstimateCells {
  const { quantity, unit, price, amount, separatePrices } = columns;
  const hasSeparatePrices = separatePrices.length > 0;
  // A larger total behind the amount shows that the table has other prices, too, and that the pasted amount is wrong.
  const total = line
    .slice(amount + 1)
    .findLast((cell) => (numberIn(cell) ?? 0) > MOST_VAT * (numberIn(line[amount]) ?? Infinity));
  // Overheads can have the sum that they are a percentage of in place of a price.
  const isRate = line[unit]?.trim() === '%' && numberIn(line[amount]) !== undefined;
  const note = noteOfFreeItem(line, columns);
  const copiedPrice = hasSeparatePrices
    ? sumOfPrices(separatePrices.map((column) => line[column]))
    : discountedPrice(line, columns);
  // Without any quantity, the price of an item that hasn't been counted yet would be a lump sum.
  const isUncounted = !line[quantity]?.trim() && Boolean(numberIn(line[price])) && ZERO.test(line[amount] ?? '');
  const charged = hasSeparatePrices ? line[quantity] : chargedQuantity(line, columns);
  // With three decimals, a quantity that includes the loss can give another amount.
  const isRounded =
    charged !== line[quantity] &&
    Math.abs((numberIn(charged) ?? 0) * (numberIn(line[price]) ?? 0) - (numberIn(line[amount]) ?? 0)) > 1;
  const copiedCount = isRounded ? line[quantity] : charged;
  const unitPrice = isRate || isRounded || note !== null ? '' : copiedPrice;
  // Lump sums often have a dash or a word as their quantity. It can't be read, so the row would have no amount.
  const isLumpSum = !/\d/.test(line[quantity] ?? '') && isProduct(1, numberIn(line[price]), numberIn(line[amount]));
  const count = isUncounted ? '0' : isLumpSum ? '' : copiedCount;
  // The other values of an overwritten row belong to its earlier name.
  const missing = name === undefined ? undefined : '';
  return [
    name && name + (note ?? ''),
    count ?? missing,
    line[unit] ?? missing,
    unitPrice ?? missing,
    total ?? line[amount],
  ];
}

/**
 * Free and optional items can have a price, but a word such as "서비스" or a zero as their amount. Returns the text to add to
 * their name, or null for other items.
 */
function noteOfFreeItem(line: readonly string[], { quantity, price, amount }: NumberColumns): string | null {
  const text = line[amount]?.trim() ?? '';
  if (!numberIn(line[price])) return null;
  if (/^[\p{L}\s]+$/u.test(text)) return ` (${text})`;
  return numberIn(line[quantity]) && ZERO.test(text) ? '' : null;
}

/**
 * Right below a total of 2,963,000, "Rounded down: 2,960,000" is the new total, not a discount. Returns the difference, or
 * null for discounts. These are confirmed by a later total without them.
 */
function reductionTo(amount = 0, above: Lines, below: Lines): number | null {
  const last = above.findLast((line) => line.some(isPlainNumber));
  const total = last?.some(isGrandTotal) ? (numberIn(last.findLast(isPlainNumber)) ?? 0) : 0;
  const isDiscount = amount < total && below.some((line) => line.some((cell) => numberIn(cell) === total - amount));
  return amount > total / 2 && amount <= total && !isDiscount ? amount - total : null;
}

function asDiscount(price: string | undefined): string | undefined {
  const digits = isPlainNumber(price) ? cleanEstimatePriceText(price) : '';
  return Number(digits) > 0 ? `-${digits}` : price;
}
