/** Finds the names of sections in a copied table, such as "Kitchen" above the items for the kitchen, and the descriptions below items. */
import { isSumName } from '../../../../../../shared/office/itemNames.ts';
import { isEstimateTitleRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { type ColumnRole, type CopiedRow, isHeadingLine, type Lines, mentionsMoneyUnit } from './tableItems.ts';
import { canBeTotalName } from './totals.ts';

type Row = Pick<CopiedRow, 'item' | 'isItem'>;

/**
 * Returns the rows that only contain a name or a description and have items below them, unlike titles, addresses and remarks. The
 * descriptions of the last item are only recognized by their marks.
 */
export function findSectionNames(
  lines: Lines,
  roles: readonly ColumnRole[],
  rows: readonly Row[],
): ReadonlySet<number> {
  const headings = lines.flatMap((line, row) => (isHeadingLine(line) ? [row] : []));
  // Some headings have two rows.
  const tables = headings.filter((row) => !headings.includes(row - 1));
  const [start = rows.findIndex(({ isItem }) => isItem)] = headings;
  const isBelowItem = (row: number) => rows.slice(0, row).findLast(({ item }) => item.p)?.isItem === true;
  const isMarked = ({ item, isItem }: Row) => !isItem && /^[-–·•ㆍ└]/.test(item.d);
  const lastItem = rows.findLastIndex(({ isItem }) => isItem);
  const hasMarks = rows.slice(0, Math.max(0, lastItem)).some(isMarked);
  const found: number[] = [];
  let hasItems = false;
  for (const [row, copied] of [...rows.entries()].reverse()) {
    const { item, isItem } = copied;
    if (isItem) hasItems = true;
    else if (headings.includes(row)) {
      // Above the column titles are the title and the address, unless each section has column titles of its own.
      hasItems &&= tables.length > 1;
    } else if (isSumName(item.d) || canBeTotalName(item.d)) {
      hasItems = false;
    } else if (isEstimateTitleRow(item)) {
      const line = lines[row] ?? [];
      const belongsToItem = hasItems || (hasMarks && isMarked(copied) && isBelowItem(row));
      if (belongsToItem && isName(item.d) && isAlone(line, roles) && !mentionsMoneyUnit(line)) found.push(row);
      // A floor can have several rooms.
      hasItems &&= row > start;
    }
  }
  // A single name above the whole table is its title or the client.
  return new Set(found.length === 1 ? found.filter((row) => row > start) : found);
}

/** Dates, phone numbers and remarks aren't names, nor is "이하 여백", which stands below the last item. */
const isName = (text: string): boolean => /\p{L}/u.test(text) && !/^[※*]|이\s*하\s*(?:여\s*백|빈\s*칸)/.test(text);

/** Besides the name, there can be a number such as "1" or "A". */
function isAlone(line: Lines[number], roles: readonly ColumnRole[]): boolean {
  const isNumber = (text: string) => (text.match(/\p{L}/gu)?.length ?? 0) < 2;
  return line.filter((text, column) => text && !(roles[column] === 'none' && isNumber(text))).length === 1;
}
