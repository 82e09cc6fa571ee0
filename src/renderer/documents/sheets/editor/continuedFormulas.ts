/**
 * Continues the formulas of a list when the user types, pastes or copies a number into the next row or an inserted one.
 * Otherwise, the new item would have no amount, and the total would miss it without any warning.
 */
import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import { type Injector, isNullCell } from '@univerjs/presets';
import { isSumName } from '../../../../shared/office/itemNames.ts';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';
import { type Amounts, type IsWritten, spansOf } from './addedAmounts.ts';
import { hasAmount } from './columnNames.ts';
import { patternAt } from './formulaFormats.ts';
import { columnsBasedOn, indexesFrom, type Span } from './formulaReferences.ts';
import { isTotalOfList } from './listHeadings.ts';
import { formulaReader } from './namesInFormulas.ts';
import { type Changes, changeFormats, changeFormulas } from './workbookFormulas.ts';

/** A single formula above or below can be a calculation of its own. */
const MIN_ITEMS = 2;

/**
 * `changed` is the column with the new numbers. Cells that were pasted empty stay empty. The new cells also get the number
 * format of the others.
 */
export function continueFormulas(
  injector: Injector,
  { sheet, column: changed, rows }: Amounts,
  isWritten: IsWritten,
): Changes {
  const model = injector.get(FormulaDataModel);
  const formulaWithoutNames = formulaReader(injector, sheet);
  const columnsIn = (row: number) => Object.keys(sheet.getCellMatrix().getRow(row) ?? {}).map(Number);
  const isTotal = (row: number) =>
    columnsIn(row).some(
      (column) =>
        isSumName(String(sheet.getCellRaw(row, column)?.v ?? '')) ||
        isTotalOfList(sheet, formulaWithoutNames(row, column), { row, column }),
    );
  const formulaOfItem = (item: number, row: number, column: number) => {
    const text = model.getFormulaStringByCell(item, column, sheet.getSheetId(), sheet.getUnitId()) ?? '';
    return movedFormula(text, row - item, 0);
  };
  /** Returns whether the items directly above and below the new rows share the formula of this one. */
  const isShared = (item: number, [first, last]: Span, column: number) => {
    const formula = formulaOfItem(item, first, column);
    const others = [-1, 1].flatMap((step) => {
      const rows = Array.from({ length: MIN_ITEMS }, (_, index) => (step < 0 ? first - 1 - index : last + 1 + index));
      const end = rows.findIndex((row) => formulaOfItem(row, first, column) !== formula);
      return end === -1 ? rows : rows.slice(0, end);
    });
    return formula !== '' && others.length >= MIN_ITEMS;
  };
  // The number of all items can be typed beside their total.
  const items = new Set(rows.filter((row) => !isTotal(row)));
  // Pasted rows can also contain headings and notes. The list continues above and below all of them.
  const isOther = (row: number) => !isWritten(sheet, row, changed) || isTotal(row);
  const newRows = spansOf([...items], isOther).map(([first, last]): Span => {
    let [start, end] = [first, last];
    while (!isOther(start - 1)) start -= 1;
    while (!isOther(end + 1)) end += 1;
    return [start, end];
  });
  /** The title of a room is above its first item, and often in a single cell. */
  const isTitle = (row: number) => {
    const cells = columnsIn(row).map((column) => sheet.getCellRaw(row, column));
    return !cells.every(isNullCell) && !cells.some(hasAmount);
  };
  const formulas = newRows.flatMap((span) => {
    const listed = isTitle(span[0] - 1) ? span[1] + 1 : span[0] - 1;
    const missing = columnsIn(listed).flatMap((column) => {
      if (isNullCell(sheet.getCellRaw(listed, column))) return [];
      const existing = [span[0] - 1, span[1] + 1].find((item) => isShared(item, span, column));
      if (existing === undefined) return [];
      const read = formulaWithoutNames(existing, column);
      return isTotalOfList(sheet, read, { row: existing, column }) ? [] : { column, existing, formula: read };
    });
    // The VAT is calculated with the amount, and the amount with the new quantity.
    const newItems = missing.length > 0 ? indexesFrom(...span).filter((row) => items.has(row)) : [];
    return newItems.flatMap((row) => {
      const empty = missing.filter(
        ({ column }) => isNullCell(sheet.getCellRaw(row, column)) && !isWritten(sheet, row, column),
      );
      const based = columnsBasedOn([changed], empty);
      return empty
        .filter(({ column }) => based.has(column))
        .map(({ column, existing }) => {
          return { sheet, row, column, formula: formulaOfItem(existing, row, column), existing };
        });
    });
  });
  const formats = formulas.flatMap(({ row, column, existing }) => {
    const pattern = patternAt(sheet, existing, column);
    return pattern && !patternAt(sheet, row, column) ? { row, column, pattern } : [];
  });
  const changes = [changeFormulas(formulas), changeFormats(injector, sheet, formats)];
  return { redos: changes.flatMap(({ redos }) => redos), undos: changes.flatMap(({ undos }) => undos) };
}
