/** Puts a copied table into the order of an estimate, without its header. */
import type { EstimateItemField } from '../estimateFields.ts';
import { arrangeRow } from './arrangedRow.ts';
import { withSumOfCosts } from './costColumns.ts';
import { withCounts } from './countedTexts.ts';
import { type EstimateCells, HEADER_LINES, isPlainNumber, type Lines } from './tableCells.ts';
import { findColumns, type TableColumns, withQuantityBeforePrice } from './tableColumns.ts';
import { findHeader, isHeading } from './tableHeader.ts';

export interface ArrangedTable {
  rows: EstimateCells[];
  /** The copied line of each row, with its prices in won. */
  lines: Lines;
  /** The columns that were understood. The numbers of all others are missing in the rows. */
  knownColumns: ReadonlySet<number>;
  /** The names of the columns, or an empty list if the table has no header. */
  header: readonly string[];
  /** The copied lines above the header, such as the name of the client. They are not in the rows. */
  above: Lines;
  /** All lines that are not in the rows, with the headers of the sections. */
  titles: Lines;
}

/**
 * Returns null for tables whose columns can't be recognized. They are pasted in the order of the estimate, beginning at the
 * field `start`.
 */
export function arrangeTable(
  copied: Lines,
  start: EstimateItemField,
  isDiscount: (name?: string) => boolean,
): ArrangedTable | null {
  const ordered = start === 'd' ? withQuantityBeforePrice(withSumOfCosts(copied)) : copied;
  const found = findColumns(ordered, start);
  if (!found) return null;
  const { lines, columns } = withCounts(ordered, found);
  const { items, header, above } = separateHeader(lines, columns);
  const { description, quantity, unit, price, amount, separatePrices } = columns;
  // A column of numbers isn't a name. It can be a quantity with an unknown header.
  const texts = [...description, unit].filter((column) =>
    items.some((line) => line[column]?.trim() && !isPlainNumber(line[column])),
  );
  const isItem = new Set(items);
  return {
    rows: items.map((_, row) => arrangeRow(items, row, columns, isDiscount)),
    lines: items,
    knownColumns: new Set([...texts, quantity, price, amount, ...separatePrices]),
    header,
    above,
    titles: lines.filter((line) => !isItem.has(line)),
  };
}

function separateHeader(lines: Lines, { description, quantity, price, amount }: TableColumns) {
  const named = findHeader(lines);
  // A header in another language has texts above the numbers. Below it, a single text can be a remark such as "free".
  const heading = named ?? lines.slice(0, HEADER_LINES).find(isHeading);
  const firstItem = lines.findIndex((line) => line === heading || line.some(isPlainNumber));
  const isUnknownHeader = (line: readonly string[]) => {
    const texts = [quantity, price, amount].filter((column) => line[column]?.trim());
    const isNamed = heading !== undefined && description.some((column) => line[column]?.trim());
    const isHeader = lines.indexOf(line) < firstItem ? texts.length > 0 : texts.length > 1 && !isNamed;
    return isHeader && !line.some(isPlainNumber);
  };
  const unknownHeaders = lines
    .slice(0, Math.max(0, firstItem))
    .filter((line) => !isHeading(line) && isUnknownHeader(line));
  return {
    // Each section can repeat the header.
    items: lines.filter((line) => line !== named && !isHeading(line) && !isUnknownHeader(line)),
    header: heading ?? unknownHeaders.at(-1) ?? lines.find(isUnknownHeader) ?? [],
    above: heading ? unknownHeaders : unknownHeaders.slice(0, -1),
  };
}
