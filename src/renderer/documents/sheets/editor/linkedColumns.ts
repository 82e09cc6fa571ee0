/**
 * Costs and margins for the studio are often beside an estimate, after an empty column. If most items are calculated with these
 * cells, or the other way round, they are sorted together. Otherwise, each item would get the costs of another one.
 */
import { contains, indexesFrom, referencesIn, type Span } from './formulaReferences.ts';

/** Returns the columns of the table and those that belong to its items. `lastColumn` is the last one with content. */
export function linkedColumns(
  formulaAt: (row: number, column: number) => string,
  rows: readonly number[],
  [first, last]: Span,
  lastColumn: number,
): Span {
  const linksIn = (row: number) =>
    indexesFrom(0, lastColumn).map((column): Span => {
      const inRow = referencesIn(formulaAt(row, column)).filter(
        ({ tab, rows }) => tab === null && contains([row, row], rows),
      );
      const columns = [column, ...inRow.flatMap((reference) => reference.columns)];
      return [Math.min(...columns), Math.max(...columns)];
    });
  const links = rows.map(linksIn);
  const areLinked = (one: number, other: number) =>
    links.filter((inRow) => inRow.some((link) => contains(link, [one, other]))).length > rows.length / 2;
  let [start, end] = [first, last];
  for (const column of indexesFrom(last + 1, lastColumn)) if (areLinked(end, column)) end = column;
  for (const column of indexesFrom(0, first - 1).reverse()) if (areLinked(column, start)) start = column;
  return [start, end];
}
