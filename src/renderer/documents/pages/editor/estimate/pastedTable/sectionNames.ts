/** Finds the names of sections in a copied table, such as "Kitchen" above the items for the kitchen. */
import { isSumName } from '../../../../../../shared/office/itemNames.ts';
import { isEstimateTitleRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { type ColumnRole, type CopiedRow, isHeadingLine, type Lines } from './tableItems.ts';

type Row = Pick<CopiedRow, 'item' | 'isItem'>;

/** Returns the rows that only contain a name and have items below them. Titles, addresses and remarks have none. */
export function findSectionNames(
  lines: Lines,
  roles: readonly ColumnRole[],
  rows: readonly Row[],
): ReadonlySet<number> {
  const headings = lines.flatMap((line, row) => (isHeadingLine(line) ? [row] : []));
  const [start = lines.length] = headings;
  const found: number[] = [];
  let hasItems = false;
  for (const [row, { item, isItem }] of [...rows.entries()].reverse()) {
    if (isItem) hasItems = true;
    else if (headings.includes(row)) {
      // Above the column titles are the title and the address, unless each section has column titles of its own.
      hasItems &&= headings.length > 1;
    } else if (isSumName(item.d)) hasItems = false;
    else if (isEstimateTitleRow(item)) {
      if (hasItems && isName(item.d) && isAlone(lines[row] ?? [], roles)) found.push(row);
      // A floor can have several rooms.
      hasItems &&= row > start;
    }
  }
  // A single name above the whole table is its title or the client.
  return new Set(found.length === 1 ? found.filter((row) => row > start) : found);
}

/** Dates, phone numbers and remarks aren't names. */
const isName = (text: string): boolean => /\p{L}/u.test(text) && !/^[※*]/.test(text);

/** Besides the name, there can be a number such as "1" or "A". */
function isAlone(line: Lines[number], roles: readonly ColumnRole[]): boolean {
  const isNumber = (text: string) => (text.match(/\p{L}/gu)?.length ?? 0) < 2;
  return line.filter((text, column) => text && !(roles[column] === 'none' && isNumber(text))).length === 1;
}
