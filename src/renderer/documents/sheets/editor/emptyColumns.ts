/**
 * An empty column can separate two tables, but also be inside one, for example if it was just inserted. If the cells on one
 * side were sorted alone, the items would get the amounts of others.
 */
import { isNullCell, type Worksheet } from '@univerjs/presets';
import { isNameHeading, isSumName, isTaxName } from '../../../../shared/office/itemNames.ts';
import { hasAmount, isDate, isHeadingNumber } from './columnNames.ts';
import { contains, indexesFrom, referencesIn, type Span } from './formulaReferences.ts';

type FormulaAt = (row: number, column: number) => string;

interface TableColumns {
  columns: Span;
  /** Whether there are other cells beside the items that could belong to them or to another table. */
  isUnclear: boolean;
}

/** `rows` are the items of the table, and `table` contains its columns up to the next empty one. */
export function columnsAcrossGaps(
  sheet: Worksheet,
  formulaAt: FormulaAt,
  rows: readonly number[],
  table: Span,
): TableColumns {
  const [first = 0, last = -1] = [rows[0], rows.at(-1)];
  const isFilled = (row: number, column: number) => !isNullCell(sheet.getCellRaw(row, column));
  const isName = (row: number, column: number) =>
    isFilled(row, column) && (!hasAmount(sheet.getCellRaw(row, column)) || isDate(sheet, row, column));
  const isMost = (found: readonly number[]) => found.length > rows.length / 2;
  const rowsWith = (part: Span, is: typeof isFilled) =>
    rows.filter((row) => indexesFrom(...part).some((column) => is(row, column)));

  /** Numbers without names belong to the names beside them. */
  const isOneTable = (one: Span, other: Span) => {
    const parts = [one, other];
    if (areSeparate(one, other)) return false;
    const areFilled = parts.every((part) => isMost(rowsWith(part, isFilled)));
    return (areFilled && !parts.every((part) => isMost(rowsWith(part, isName)))) || shareTotal(one, other);
  };

  /** The name of a total can be on one side, and its amount on the other. */
  const shareTotal = (one: Span, other: Span) =>
    [...rows, last + 1].some((row) => {
      const [columns, others] = [indexesFrom(...one), indexesFrom(...other)];
      const isTotal = columns.some((column) => isSumName(textAt(row, column)));
      return isTotal && others.some((of) => isFilled(row, of)) && !others.some((of) => isName(row, of));
    });

  const textAt = (row: number, column: number) => String(sheet.getCellRaw(row, column)?.v ?? '');

  /** Two tables often have the same heading above their names, or the same name beside their totals. */
  const areSeparate = (one: Span, other: Span) => {
    const namesOf = (part: Span) => {
      const column = indexesFrom(...part).find((of) => isMost(rows.filter((row) => isName(row, of))));
      if (column === undefined) return [];
      return indexesFrom(Math.max(first - 1, 0), sheet.getLastRowWithContent())
        .map((row) => textAt(row, column))
        .filter((text) => isNameHeading(text) || (isSumName(text) && !isTaxName(text)));
    };
    const names = namesOf(one);
    return namesOf(other).some((name) => names.includes(name)) || readsList(one, other) || readsList(other, one);
  };

  /** Items look up prices in other rows, and summaries add up the items. */
  const readsList = (part: Span, list: Span) =>
    rows.some((row) =>
      indexesFrom(...part).some((column) =>
        referencesIn(formulaAt(row, column)).some(
          (reference) =>
            reference.tab === null &&
            contains(list, reference.columns) &&
            (reference.rows[0] !== row || reference.rows[1] !== row),
        ),
      ),
    );

  /** Returns whether the heading of one table is beside an item of the other. */
  const beginsBesideItem = (one: Span, other: Span) => {
    const [columns, others] = [indexesFrom(...one), indexesFrom(...other)];
    let top = rowsWith(one, isFilled)[0] ?? 0;
    while (top > 0 && columns.some((column) => isFilled(top - 1, column))) top -= 1;
    // Above the heading, a title can be beside the total.
    const isHeading = top >= first - 1 && columns.every((column) => !isFilled(top, column) || isName(top, column));
    const isItem = (column: number) => hasAmount(sheet.getCellRaw(top, column)) && !isHeadingNumber(sheet, top, column);
    return isHeading && others.some(isItem);
  };

  const parts: Span[] = [];
  // The heading and the total tell where a part ends even if one of its columns is still empty.
  const isUsed = (column: number) =>
    contains(table, [column, column]) ||
    indexesFrom(Math.max(first - 1, 0), last + 1).some((row) => isFilled(row, column));
  for (const column of indexesFrom(0, Math.max(sheet.getLastColumnWithContent(), table[1])).filter(isUsed)) {
    const part = parts.at(-1);
    if (part?.[1] === column - 1) parts.splice(-1, 1, [part[0], column]);
    else parts.push([column, column]);
  }
  const tables: Span[] = [];
  for (const part of parts.filter((of) => rowsWith(of, isFilled).length > 0)) {
    const previous = tables.at(-1);
    if (previous && isOneTable(previous, part)) tables.splice(-1, 1, [previous[0], part[1]]);
    else tables.push(part);
  }
  const columns = tables.find((of) => contains(of, table)) ?? table;
  const isOther = (part: Span) =>
    areSeparate(part, columns) || beginsBesideItem(part, columns) || beginsBesideItem(columns, part);
  return { columns, isUnclear: tables.some((part) => part !== columns && !isOther(part)) };
}
