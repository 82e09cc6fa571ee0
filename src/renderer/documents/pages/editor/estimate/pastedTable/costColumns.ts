/** Adds up the costs of material, labor and others in tables that have no column for their sum. */
import { countCorrectTotals } from './columnsOfNumbers.ts';
import { HEADER_LINES, isPlainNumber, type Lines, numberIn } from './tableCells.ts';
import { COST, HEADERS, namesIn } from './tableHeader.ts';

/** Returns the lines with the sum of the costs in a new last column. */
export function withSumOfCosts(lines: Lines): Lines {
  // Also short names such as "자재" and "시공". These can be names of texts, too.
  const costsIn = (line: readonly string[]) =>
    namesIn(line).flatMap((name, column) => {
      const isCost = COST.test(name) || COST.test(`${name}비`);
      return column > 0 && isCost && lines.some((other) => isPlainNumber(other[column])) ? column : [];
    });
  const header = lines.slice(0, HEADER_LINES).find((line) => !line.some(isPlainNumber) && costsIn(line).length > 1);
  const names = namesIn(header ?? []);
  if (!header || names.some((name) => HEADERS.price.test(name) || HEADERS.amount.test(name))) return lines;
  const columns = costsIn(header);
  const sums = lines.map((line) => {
    const costs = columns.flatMap((column) => (isPlainNumber(line[column]) ? (numberIn(line[column]) ?? 0) : []));
    return [...line, costs.length > 0 ? String(costs.reduce((sum, cost) => sum + cost, 0)) : ''];
  });
  const quantity = names.findLastIndex((name) => HEADERS.quantity.test(name));
  const { ofPrices, ofProducts } = countCorrectTotals(sums, quantity, header.length);
  const named = [...header, quantity >= 0 && ofProducts > ofPrices ? '단가' : '금액'];
  // Only a copied total tells whether these are the costs of one piece or of all. Without it, the user is told that the
  // quantities are not used.
  const isUnclear = quantity >= 0 && ofPrices === ofProducts;
  return sums.map((line, row) => (lines[row] !== header ? line : isUnclear ? named.with(quantity, '') : named));
}
