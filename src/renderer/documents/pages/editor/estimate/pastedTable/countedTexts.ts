/**
 * Finds quantities that are written with any unit or inside other texts, such as "3개월", "2인 3일" and "Wallpaper 32평". The
 * amount tells which number is the quantity, so no unit must be known.
 */
import { COLUMNS_MAX, columnOfRowNumbers, isPlainNumber, isProduct, type Lines, numberIn } from './tableCells.ts';
import type { Columns } from './tableHeader.ts';

interface Count {
  quantity: string;
  unit: string;
  /** The column that has nothing else, or -1. */
  column: number;
}

const NUMBER = /\d[\d,]*(?:\.\d+)?/g;
const NUMBER_WITH_UNIT = /^\d[\d,]*(?:\.\d+)?\s*([^\d\s][^\d]*)?$/;

/** Finds the unit price and the amount of tables whose quantities are in texts. */
export function columnsOfCountedTexts(lines: Lines): Columns | null {
  const width = Math.min(COLUMNS_MAX, Math.max(...lines.map(({ length }) => length)));
  const rowNumbers = columnOfRowNumbers(lines);
  for (let amount = width - 1; amount > 0; amount -= 1)
    for (let price = width - 1; price > 0; price -= 1) {
      if (price === amount) continue;
      const priced = lines.filter((line) => isPlainNumber(line[price]));
      // A product doesn't tell which number is the price, but prices are larger.
      const counted = priced.filter((line) => {
        const count = findCount(line, [price, amount, rowNumbers]);
        return count && Number(count.quantity) < (numberIn(line[price]) ?? 0);
      });
      if (counted.length === 0 || counted.length <= priced.length / 2) continue;
      const isNumber = (column: number) => priced.every((line) => isPlainNumber(line[column]));
      const description = Array.from({ length: Math.max(price, amount) }, (_, column) => column).filter(
        (column) => ![price, amount, rowNumbers].includes(column) && !isNumber(column),
      );
      return { description, quantity: -1, unit: -1, price, amount };
    }
  return null;
}

/**
 * Adds columns for the quantities and their units if the table has only unit prices and amounts. Otherwise, calculates
 * quantities such as "2인 3일".
 */
export function withCounts<Table extends Columns>(lines: Lines, columns: Table): { lines: Lines; columns: Table } {
  const { quantity, price, amount } = columns;
  if (price < 0 || amount < 0) return { lines, columns };
  const rowNumbers = columnOfRowNumbers(lines);
  if (quantity >= 0) {
    const calculated = lines.map((line) => {
      const isCalculation = (line[quantity]?.match(NUMBER) ?? []).length > 1;
      const count = isCalculation ? findCount(line, [price, amount, rowNumbers]) : null;
      return count ? line.with(quantity, count.quantity) : line;
    });
    return { lines: calculated, columns };
  }
  const width = Math.max(...lines.map(({ length }) => length));
  const counted = lines.map((line) => {
    const [unitPrice, sum] = [numberIn(line[price]), numberIn(line[amount])];
    if (!unitPrice || !sum) return [...line, '', ''];
    const ratio = sum / unitPrice;
    const count = findCount(line, [price, amount, rowNumbers]);
    if (count) return [...(count.column < 0 ? line : line.with(count.column, '')), count.quantity, count.unit];
    if (Number.isInteger(ratio)) return [...line, ratio === 1 ? '' : String(ratio), ''];
    // The amount is what the client pays, so it becomes a lump sum.
    return [...line.with(price, line[amount] ?? ''), '', ''];
  });
  const unit = columns.unit < 0 ? width + 1 : columns.unit;
  return { lines: counted, columns: { ...columns, quantity: width, unit } };
}

function findCount(line: readonly string[], others: [price: number, amount: number, rowNumbers: number]): Count | null {
  const [price, amount] = others;
  const [unitPrice, sum] = [numberIn(line[price]), numberIn(line[amount])];
  for (const [column, text] of line.entries()) {
    if (others.includes(column)) continue;
    const numbers = [...text.matchAll(NUMBER)].map(([digits]) => Number(digits.replaceAll(',', '')));
    const product = numbers.reduce((before, number) => before * number, 1);
    const quantity = [...numbers, product].find((number) => isProduct(number, unitPrice, sum));
    if (numbers.length === 0 || quantity === undefined) continue;
    const [isAlone, unit = ''] = NUMBER_WITH_UNIT.exec(text.trim()) ?? [];
    return { quantity: String(Number(quantity.toFixed(3))), unit: unit.trim(), column: isAlone ? column : -1 };
  }
  return null;
}
