/** Reads and changes the cells and ranges in formulas. */
import { columnIndex, columnName } from '../../../../shared/office/sheetFormulas.ts';

/** The first and the last row or column, starting at 0. */
export type Span = readonly [first: number, last: number];

export interface Reference {
  /** The name of another tab, for example in =Kitchen!E20. */
  tab: string | null;
  /** Whether it is a range, such as E2:E9 or E2:E2. The editor writes =SUM(E2) if only one row is left. */
  isRange: boolean;
  rows: Span;
  columns: Span;
  /** Whether a $ fixes the first and the last row. */
  areRowsFixed: readonly [first: boolean, last: boolean];
  areColumnsFixed: readonly [first: boolean, last: boolean];
  /** Whether only the place matters, not what is in the cell. Many lists are numbered with =ROW(A1). */
  isPosition: boolean;
}

/** A text, which contains no references, or a cell or range. `mapWholeReferences` finds whole columns such as E:E. */
const REFERENCE =
  /"(?:[^"]|"")*"|(?<![\p{L}\d_.$!:\]])((?:'(?:[^']|'')+'|[\p{L}\d_.]+)!)?(\$?)([A-Z]{1,3})(\$?)(\d+)(?::(\$?)([A-Z]{1,3})(\$?)(\d+))?(?![\p{L}\d_.(!:])/giu;

const WHOLE = {
  rows: /"(?:[^"]|"")*"|(?<![\p{L}\d_.$!:\]])((?:'(?:[^']|'')+'|[\p{L}\d_.]+)!)?(\$?)(\d+):(\$?)(\d+)(?![\p{L}\d_.(!:])/giu,
  columns:
    /"(?:[^"]|"")*"|(?<![\p{L}\d_.$!:\]])((?:'(?:[^']|'')+'|[\p{L}\d_.]+)!)?(\$?)([A-Z]{1,3}):(\$?)([A-Z]{1,3})(?![\p{L}\d_.(!:])/giu,
};

const POSITION_FUNCTION = /(?<![\p{L}\d_.])ROWS?\($/iu;
const RANGE_FUNCTION = /(?<![\p{L}\d_.])(?:SUM|AVERAGE|COUNT|MIN|MAX)\($/iu;

/** Returns false for the amounts of items, such as =IF(C2="","",C2*D2). This is much faster than reading their references. */
export function mayHaveRange(formula: string): boolean {
  return /:|(?:SUM|AVERAGE|COUNT|MIN|MAX)\(/i.test(formula);
}

/** Changes the rows and columns of all references. `map` returns the same object to keep one as it is, or null for #REF!. */
export function mapReferences(
  formula: string,
  map: (reference: Reference) => Pick<Reference, 'rows' | 'columns'> | null,
): string {
  return formula.replace(REFERENCE, (text, prefix, fixColumn, column, fixRow, row, ...rest) => {
    if (!column) return text;
    const [fixLastColumn = fixColumn, lastColumn = column, fixLastRow = fixRow, lastRow = row, offset] = rest;
    const isWritten = rest[1] !== undefined;
    const isOnlyArgumentOf = (name: RegExp) =>
      formula[offset + text.length] === ')' && name.test(formula.slice(0, offset));
    const reference: Reference = {
      tab: tabIn(prefix),
      isRange: isWritten || isOnlyArgumentOf(RANGE_FUNCTION),
      rows: [Number(row) - 1, Number(lastRow) - 1],
      columns: [columnIndex(column), columnIndex(lastColumn)],
      areRowsFixed: [fixRow !== '', Boolean(fixLastRow)],
      areColumnsFixed: [fixColumn !== '', Boolean(fixLastColumn)],
      isPosition: isOnlyArgumentOf(POSITION_FUNCTION),
    };
    const moved = map(reference);
    if (moved === reference) return text;
    if (!moved) return '#REF!';
    const first = `${fixColumn}${columnName(moved.columns[0])}${fixRow}${moved.rows[0] + 1}`;
    const last = `${fixLastColumn}${columnName(moved.columns[1])}${fixLastRow}${moved.rows[1] + 1}`;
    return `${prefix ?? ''}${first}${isWritten || first !== last ? `:${last}` : ''}`;
  });
}

/** Changes the references to whole rows such as 5:5, or whole columns such as E:E. */
export function mapWholeReferences(
  formula: string,
  axis: 'rows' | 'columns',
  map: (span: Span, tab: string | null, isFixed: boolean) => Span,
): string {
  const [indexOf, nameOf] =
    axis === 'rows'
      ? [(name: string) => Number(name) - 1, (index: number) => String(index + 1)]
      : [columnIndex, columnName];
  return formula.replace(WHOLE[axis], (text, prefix, fixFirst, first, fixLast, last) => {
    if (!first) return text;
    const span = map([indexOf(first), indexOf(last)], tabIn(prefix), fixFirst !== '');
    return `${prefix ?? ''}${fixFirst}${nameOf(span[0])}:${fixLast}${nameOf(span[1])}`;
  });
}

/** `prefix` is for example "'Bath 2'!". */
export function tabIn(prefix: string | undefined): string | null {
  return prefix?.slice(0, -1).replace(/^'|'$/g, '').replaceAll("''", "'") ?? null;
}

export function referencesIn(formula: string): Reference[] {
  const references: Reference[] = [];
  mapReferences(formula, (reference) => {
    references.push(reference);
    return reference;
  });
  return references;
}

export function indexesFrom(first: number, last: number): number[] {
  return Array.from({ length: Math.max(last - first + 1, 0) }, (_, index) => first + index);
}

export function contains(outer: Span, inner: Span): boolean {
  return outer[0] <= inner[0] && outer[1] >= inner[1];
}

export function overlaps(a: Span, b: Span): boolean {
  return a[0] <= b[1] && a[1] >= b[0];
}

/** Returns whether the formula reads one of these cells alone, not as part of a range. */
export function readsCell(formula: string, column: number, rows: Span): boolean {
  return referencesIn(formula).some(
    (reference) =>
      !reference.isRange && !reference.tab && reference.columns[0] === column && contains(rows, reference.rows),
  );
}

/** Returns these columns and those that are calculated with them in the same tab, also through others. */
export function columnsBasedOn(
  columns: readonly number[],
  formulas: readonly { column: number; formula: string }[],
): Set<number> {
  const found = new Set(columns);
  const readsFound = ({ tab, columns }: Reference) =>
    !tab && [...found].some((column) => contains(columns, [column, column]));
  for (let size = -1; size !== found.size; ) {
    size = found.size;
    for (const { column, formula } of formulas) if (referencesIn(formula).some(readsFound)) found.add(column);
  }
  return found;
}

/**
 * Returns whether the formula is a total, a subtotal or a tax, not an item of the table. An item can also read a fixed cell,
 * such as the exchange rate in =C10*$H$1, and other tabs.
 */
export function readsOtherRows(formula: string, { row, column }: { row: number; column: number }): boolean {
  // A running total such as =SUM(E$2:E5) ends in its own row, and belongs to the item.
  const ends = referencesIn(formula)
    .filter(({ tab }) => tab === null)
    .flatMap(({ rows, columns, areRowsFixed }) =>
      rows.map((end, index) => ({ end, columns, isFixed: areRowsFixed[index] })),
    );
  const others = ends.filter(({ end }) => end !== row);
  const areFixed = others.every(({ isFixed, columns }) => isFixed && !contains(columns, [column, column]));
  return others.length > 0 && (others.length === ends.length || !areFixed);
}
