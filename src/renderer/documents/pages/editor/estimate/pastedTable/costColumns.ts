/** Adds up the costs of material, labor and others in tables that have no column for their sum. */
import { countCorrectTotals } from './columnsOfNumbers.ts';
import { HEADER_LINES, isPlainNumber, type Lines, numberIn } from './tableCells.ts';
import { COST, HEADERS, namesIn } from './tableHeader.ts';

/** Returns the lines with the sum of the costs in a new last column. */
export function withSumOfCosts(lines: Lines): Lines {
  const header = lines.slice(0, HEADER_LINES).find((line) => costColumnsOf(line).length > 1);
  if (!header || header.some(isPlainNumber)) return lines;
  const names = namesIn(header);
  if (names.some((name) => HEADERS.price.test(name) || HEADERS.amount.test(name))) return lines;
  const columns = costColumnsOf(header);
  const sums = lines.map((line) => {
    const costs = columns.flatMap((column) => (isPlainNumber(line[column]) ? (numberIn(line[column]) ?? 0) : []));
    return [...line, costs.length > 0 ? String(costs.reduce((sum, cost) => sum + cost, 0)) : ''];
  });
  const quantity = names.findLastIndex((name) => HEADERS.quantity.test(name));
  const { ofPrices, ofProducts } = countCorrectTotals(sums, quantity, header.length);
  // Only the copied total tells whether these are the costs of one piece or of all.
  if (quantity >= 0 && ofPrices === ofProducts) return lines;
  const name = quantity >= 0 && ofProducts > ofPrices ? '단가' : '금액';
  return sums.map((line, row) => (lines[row] === header ? line.with(-1, name) : line));
}

function costColumnsOf(line: readonly string[]): number[] {
  return namesIn(line).flatMap((name, column) => (column > 0 && COST.test(name) ? column : []));
}
