/**
 * Checks the totals of a list after a paste. Tables of suppliers often contain their own subtotals, rounded totals and taxes, so
 * that the total of the list could miss the new items or count them twice. `growingTotals.ts` recognizes pasted totals by their
 * names. This also compares the amounts, so that it finds totals with other names.
 */
import { type Injector, isNullCell, type Workbook, type Worksheet } from '@univerjs/presets';
import { canBeSumName, canBeTaxName, isTotalName } from '../../../../shared/office/itemNames.ts';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import { hasAmount, isHeadingNumber, isYearHeading } from './columnNames.ts';
import { hasSumName, unnamedTotalOf } from './copiedTotals.ts';
import {
  contains,
  indexesFrom,
  mapWholeReferences,
  mayHaveRange,
  overlaps,
  readsOtherRows,
  referencesIn,
  type Span,
} from './formulaReferences.ts';
import { formulaReader, withoutNames } from './namesInFormulas.ts';
import { type CellFormula, formulasIn, isOfSheet } from './workbookFormulas.ts';

export interface PastedCells {
  sheet: Worksheet;
  rows: readonly number[];
  columns: readonly number[];
  isFromOtherProgram: boolean;
}

export interface PasteProblem {
  kind: 'missing' | 'double';
  /** The cell of the total, for example "E9". */
  total: string;
  amounts: number[];
}

interface PastedAmount {
  row: number;
  amount: number;
  /** Whether the total may leave it out. */
  isSum: boolean;
  /** Whether it may count other pasted amounts a second time. */
  canBeSum: boolean;
}

/** A total can differ from its items by the VAT, a discount or rounding. */
const NAMED_DIFFERENCE = 0.12;
const ROUNDING = 0.01;
/** Smaller numbers are quantities, and often add up to the next one. */
const MIN_COST = 100;

/** Returns the texts of a row. If only numbers were pasted, their names are beside them. */
export function namesOfPastedRow({ sheet, columns }: PastedCells, row: number): string[] {
  const textsIn = (of: readonly number[]) =>
    of.map((column) => sheet.getCellRaw(row, column)?.v).filter((v) => typeof v === 'string' && v.trim() !== '');
  const names = textsIn(columns);
  const all = Object.keys(sheet.getCellMatrix().getRow(row) ?? {}).map(Number);
  return (names.length > 0 ? names : textsIn(all)) as string[];
}

export function checkPastedAmounts(injector: Injector, workbook: Workbook, pasted: PastedCells): PasteProblem | null {
  const { sheet, rows, columns } = pasted;
  const [first = 0, last = 0] = [rows[0], rows.at(-1)];
  const formulaAt = formulaReader(injector, sheet);
  const isPasted = (total: CellFormula) => total.sheet === sheet && contains([first, last], [total.row, total.row]);
  const sums = formulasIn(injector, workbook, mayHaveRange)
    .map((total) => ({ ...total, formula: withoutNames(injector, total.sheet, total.formula) }))
    .filter((total) => ADDS_UP.test(total.formula) && !isPasted(total));

  for (const column of columns) {
    const amounts = pastedAmounts(pasted, column, formulaAt);
    if (amounts.length === 0) continue;
    const ownTotal = totalBelow(injector, pasted, column);
    for (const total of [...(ownTotal ? [ownTotal] : []), ...sums]) {
      const read = rowsReadBy(total, sheet, column);
      // Long lists can have a sum in each row. Only sums of the pasted rows or of those directly above them matter.
      if (total !== ownTotal && !read.some((of) => overlaps(of, [first - 1, last]))) continue;
      const isCounted = ({ row }: PastedAmount) => read.some((of) => contains(of, [row, row]));
      const problem = (kind: PasteProblem['kind'], wrong: readonly PastedAmount[]): PasteProblem => ({
        kind,
        total: `${total.sheet === sheet ? '' : `${total.sheet.getName()}!`}${columnName(total.column)}${total.row + 1}`,
        amounts: wrong.map(({ amount }) => amount),
      });
      const counted = amounts.filter(isCounted);
      const isLeftOut = (row: number) => SUBTOTAL.test(total.formula) && SUBTOTAL.test(formulaAt(row, column));
      const double = counted.filter(({ row, canBeSum }) => canBeSum && !isLeftOut(row));
      if (double.length > 0 && counted.length > double.length) return problem('double', double);
      // Some totals are above their list, which now continues with the pasted rows.
      const isAbove = total.sheet === sheet && read.some(([start, end]) => total.row < start && end === first - 1);
      const items = amounts.filter(({ isSum }) => !isSum);
      const missing = items.filter((amount) => !isCounted(amount));
      // The total can read the pasted subtotals instead of their items.
      const isComplete = counted.length > 0 && Math.abs(sumOf(counted) - sumOf(items)) < 1;
      if ((total === ownTotal || isAbove) && missing.length > 0 && !isComplete) return problem('missing', missing);
    }
  }
  return null;
}

/** These sums leave out other SUBTOTAL formulas. */
const SUBTOTAL = /(?<![\p{L}\d_.])SUBTOTAL\(\s*(?:10)?9\s*,/iu;
const ADDS_UP = new RegExp(`(?<![\\p{L}\\d_.])SUM\\(|${SUBTOTAL.source}`, 'iu');

const sumOf = (amounts: readonly { amount: number }[]) => amounts.reduce((sum, { amount }) => sum + amount, 0);

/** Returns the rows of this column that the formula reads. */
function rowsReadBy(total: CellFormula, sheet: Worksheet, column: number): Span[] {
  const read = referencesIn(total.formula)
    .filter((reference) => isOfSheet(reference, sheet, total) && contains(reference.columns, [column, column]))
    .map(({ rows }) => rows);
  mapWholeReferences(total.formula, 'columns', (columns, tab) => {
    if (isOfSheet({ tab }, sheet, total) && contains(columns, [column, column]))
      read.push([0, sheet.getRowCount() - 1]);
    return columns;
  });
  return read;
}

/** Returns the first total below the pasted rows that also reads cells above them, or a list that continues them. */
function totalBelow(injector: Injector, { sheet, rows }: PastedCells, column: number): CellFormula | undefined {
  const formulaAt = formulaReader(injector, sheet);
  const last = rows.at(-1) ?? 0;
  const lastRow = sheet.getLastRowWithContent();
  for (let row = last + 1; row <= lastRow; row += 1) {
    const total = { sheet, row, column, formula: formulaAt(row, column) };
    const read = rowsReadBy(total, sheet, column).filter(([, end]) => end < row);
    // =E4-E7 is a remainder, not a total.
    const addsUp = ADDS_UP.test(total.formula) || (read.length > 1 && total.formula.includes('+'));
    const isOfList = ([start]: Span) => indexesFrom(last + 1, start - 1).every((between) => isEmptyRow(sheet, between));
    if (addsUp && read.some(isOfList)) return total;
  }
  return undefined;
}

function isEmptyRow(sheet: Worksheet, row: number): boolean {
  return Object.values(sheet.getCellMatrix().getRow(row) ?? {}).every(isNullCell);
}

/** Formulas such as "=B2*10%" and "=B2" are items, although they read other rows. */
const addsOnly = (formula: string): boolean =>
  (ADDS_UP.test(formula) || formula.includes('+')) && !/[*/%]/.test(formula);

function pastedAmounts(
  pasted: PastedCells,
  column: number,
  formulaAt: (row: number, column: number) => string,
): PastedAmount[] {
  const { sheet, rows, columns } = pasted;
  const lines = rows
    .filter((row) => hasAmount(sheet.getCellRaw(row, column)))
    .filter((row) => ![isHeadingNumber, isYearHeading].some((isHeading) => isHeading(sheet, row, column)))
    .map((row) => {
      const names = namesOfPastedRow(pasted, row);
      const [first = ''] = names;
      const isTax = canBeTaxName(first);
      const isTotal = hasSumName(names) || names.some(isTotalName);
      const amount = Number(sheet.getCellRaw(row, column)?.v) || 0;
      return { row, names, amount, isTax, isTotal, isNamedSum: isTax || isTotal || canBeSumName(first) };
    });
  /** Items mostly have a quantity or a unit price, too. */
  const isOnlyCost = (row: number, amount: number) =>
    amount >= MIN_COST && columns.filter((other) => hasAmount(sheet.getCellRaw(row, other))).length === 1;
  const unnamedTotal = unnamedTotalOf(lines);
  const items = lines.filter(({ isNamedSum }) => !isNamedSum);
  const above = { sum: 0, count: 0 };
  const section = { sum: 0, count: 0 };
  // Some quotes begin with their total.
  const below = { sum: sumOf(items), count: items.length };
  return lines.map(({ row, amount, isTax, isTotal, isNamedSum }) => {
    const isNear = (parts: readonly { sum: number; count: number }[], difference: number, minCount: number) =>
      parts.some(({ sum, count }) => count >= minCount && Math.abs(sum - amount) <= Math.abs(amount) * difference);
    const formula = formulaAt(row, column);
    const isSumOfItems =
      isTax || row === unnamedTotal || (isNamedSum && isNear([above, section, below], NAMED_DIFFERENCE, 1));
    const result = {
      row,
      amount,
      isSum: isSumOfItems || (addsOnly(formula) && readsOtherRows(formula, { row, column })),
      // Two items often cost the same.
      canBeSum:
        isSumOfItems ||
        (isTotal && section.count > 0) ||
        (isOnlyCost(row, amount) && isNear([above, section], ROUNDING, 2)),
    };
    if (isNamedSum) Object.assign(section, { sum: 0, count: 0 });
    else {
      for (const part of [above, section]) {
        part.sum += amount;
        part.count += 1;
      }
      below.sum -= amount;
      below.count -= 1;
    }
    return result;
  });
}
