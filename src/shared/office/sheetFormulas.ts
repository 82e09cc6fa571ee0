/**
 * Reads the formulas of a sheet. A formula that was filled into several cells can be stored only once. The
 * other cells refer to it by its `si`, and its references are adjusted to their position.
 */
import {
  type CellSnapshot,
  SHEET_MAX_COLUMNS,
  SHEET_MAX_ROWS,
  type SheetSnapshot,
  type WorkbookSnapshot,
} from './workbookSnapshot.ts';

export type FormulaOf = (cell: CellSnapshot, row: number, column: number) => string | null;

/** Returns a function that returns the formula of a cell, including its "=", or null. */
export function formulasOf({ cellData = {} }: Pick<SheetSnapshot, 'cellData'>): FormulaOf {
  const shared = new Map<string, { formula: string; row: number; column: number }>();
  for (const [row, cells] of Object.entries(cellData)) {
    for (const [column, cell] of Object.entries(cells ?? {})) {
      if (typeof cell?.si === 'string' && isFormula(cell.f) && !shared.has(cell.si))
        shared.set(cell.si, { formula: cell.f, row: Number(row), column: Number(column) });
    }
  }
  return ({ f, si }, row, column) => {
    if (isFormula(f)) return f;
    const first = typeof si === 'string' ? shared.get(si) : undefined;
    return first ? movedFormula(first.formula, row - first.row, column - first.column) : null;
  };
}

export function hasFormulas(workbook: WorkbookSnapshot): boolean {
  return hasCell(workbook, ({ f }) => isFormula(f));
}

/** Returns whether the workbook contains a formula that was never calculated. The result of HYPERLINK() is only in `p`. */
export function lacksResults(workbook: WorkbookSnapshot): boolean {
  return hasCell(workbook, ({ f, v, p }) => isFormula(f) && v == null && p == null);
}

function hasCell({ sheets }: WorkbookSnapshot, isMeant: (cell: CellSnapshot) => boolean): boolean {
  return Object.values(sheets).some(({ cellData = {} }) =>
    Object.values(cellData).some((cells) => Object.values(cells ?? {}).some((cell) => cell && isMeant(cell))),
  );
}

function isFormula(value: unknown): value is string {
  return typeof value === 'string' && /^=./.test(value);
}

/** Text constants and quoted sheet names, which contain no references. */
const QUOTED = /("(?:[^"]|"")*(?:"|$)|'(?:[^']|'')*(?:'|$))/;
/** A cell, a range of whole columns or a range of whole rows, but not names or functions such as LOG10(). */
const REFERENCE =
  /(?<![\p{L}\d_.$])(?:(\$?)([A-Za-z]{1,3})(\$?)(\d{1,7})(?![\p{L}\d_.(!])|(\$?)([A-Za-z]{1,3}):(\$?)([A-Za-z]{1,3})(?![\p{L}\d_.(!])|(\$?)(\d{1,7}):(\$?)(\d{1,7})(?![\p{L}\d_.]))/gu;

/** Adjusts the references of a formula that is moved by this number of rows and columns. */
export function movedFormula(formula: string, rows: number, columns: number): string {
  if (rows === 0 && columns === 0) return formula;
  const moveRow = (isFixed: string, row: string) => (isFixed ? `$${row}` : movedRow(row, rows));
  const moveColumn = (isFixed: string, name: string) => (isFixed ? `$${name}` : movedColumn(name, columns));
  // Splitting with a capture group puts the quoted parts at odd indexes.
  return formula
    .split(QUOTED)
    .map((part, index) => {
      if (index % 2 === 1) return part;
      return part.replace(REFERENCE, (all, fixColumn, column, fixRow, row, ...range) => {
        const [fixFirst, first, fixLast, last, fixTop, top, fixBottom, bottom] = range;
        const ends = column
          ? [moveColumn(fixColumn, column), moveRow(fixRow, row)]
          : first
            ? [moveColumn(fixFirst, first), moveColumn(fixLast, last)]
            : [moveRow(fixTop, top), moveRow(fixBottom, bottom)];
        if (ends.some((end) => end === null)) return '#REF!';
        return column ? ends.join('') : first || top ? ends.join(':') : all;
      });
    })
    .join('');
}

/** Returns null if the row would be outside of the sheet. */
function movedRow(row: string, by: number): string | null {
  const moved = Number(row) + by;
  return moved >= 1 && moved <= SHEET_MAX_ROWS ? String(moved) : null;
}

function movedColumn(name: string, by: number): string | null {
  const moved = columnIndex(name) + by;
  return moved >= 0 && moved < SHEET_MAX_COLUMNS ? columnName(moved) : null;
}

/** "A" to "Z", then "AA". */
export function columnName(column: number): string {
  const before = Math.floor(column / 26);
  return (before > 0 ? columnName(before - 1) : '') + String.fromCharCode(65 + (column % 26));
}

export function columnIndex(name: string): number {
  return [...name.toUpperCase()].reduce((index, letter) => index * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}
