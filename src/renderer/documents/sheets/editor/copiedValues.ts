/**
 * Keeps the exact values and number formats of cells that are copied to another sheet. The editor only takes over their
 * displayed text there: 12.345 becomes 12.35, and beside a formula, sums leave out "₩12,500" and "10%".
 */
import { IDefinedNamesService, ISheetClipboardService, PREDEFINED_HOOK_NAME } from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  type Injector,
  type IStyleData,
  IUniverInstanceService,
  type ObjectMatrix,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { visibleCells } from './visibleCells.ts';

interface CopiedCell extends Pick<ICellData, 'v' | 't'> {
  row: number;
  column: number;
  /** The number format. */
  n?: IStyleData['n'];
}

/** The editor copies formulas in this form. It ignores `cells`. */
interface CopiedFormulas {
  rowCount: number;
  columnCount: number;
  origin: { row: number; column: number };
  formulas: { f: string }[];
  cells?: CopiedCell[];
}

/** Adds the copied formulas to the cells from the clipboard, and returns undefined if they are unusable. Not public. */
interface FormulaPaste {
  _applyFormulaClipboardPayload(pasted: ObjectMatrix<ICellData>, formulas: string): object | undefined;
}

export function keepCopiedValues(injector: Injector): void {
  const clipboard = injector.get(ISheetClipboardService);
  const units = injector.get(IUniverInstanceService);
  const definedNames = injector.get(IDefinedNamesService);

  const copy = clipboard.generateCopyContent.bind(clipboard);
  clipboard.generateCopyContent = (unitId, sheetId, range, options) => {
    const content = copy(unitId, sheetId, range, options);
    const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(sheetId);
    if (!content || !sheet || options?.copyHookType === PREDEFINED_HOOK_NAME.SPECIAL_COPY_FORMULA_ONLY) return content;
    const { rows, cols } = content.discreteRange;
    const isRowVisible = (row: number) => sheet.getRowVisible(row) && sheet.getRowHeight(row) > 0;
    const isColumnVisible = (column: number) => sheet.getColVisible(column) && sheet.getColumnWidth(column) > 0;
    if (!rows.every(isRowVisible) || !cols.every(isColumnVisible)) {
      const shown = visibleCells(
        content.html,
        { indexes: rows, isVisible: isRowVisible },
        { indexes: cols, isVisible: isColumnVisible },
      );
      // The formulas and values for other sheets would include the hidden cells.
      return { ...content, ...shown, formulaClipboardPayload: undefined };
    }
    const cells: CopiedCell[] = [];
    content.matrixFragment.forValue((row, column, { v, t, p }) => {
      // Formatted text is copied as HTML.
      if (v === undefined || v === null || p) return;
      const { n } = sheet.getComposedCellStyle(rows[row] ?? 0, cols[column] ?? 0);
      cells.push({ row, column, v, t, n });
    });
    const formulas: CopiedFormulas = content.formulaClipboardPayload
      ? JSON.parse(content.formulaClipboardPayload)
      : {
          rowCount: rows.length,
          columnCount: cols.length,
          origin: { row: range.startRow, column: range.startColumn },
          formulas: [],
        };
    const names = Object.values(definedNames.getDefinedNameMap(unitId) ?? {}).map(({ name }) => name);
    // In another document, these formulas would read its own tabs and names. Their cells keep only the values.
    formulas.formulas = formulas.formulas.filter(({ f }) => !usesTabsOrNames(f, names));
    return { ...content, formulaClipboardPayload: JSON.stringify({ ...formulas, cells }) };
  };

  const paste = clipboard as unknown as FormulaPaste;
  const addFormulas = paste._applyFormulaClipboardPayload.bind(clipboard);
  paste._applyFormulaClipboardPayload = (pasted, formulas) => {
    const source = addFormulas(pasted, formulas);
    const { cells = [] }: CopiedFormulas = source ? JSON.parse(formulas) : {};
    for (const { row, column, v, t, n } of cells) {
      const cell = pasted.getValue(row, column);
      if (cell) Object.assign(cell, { v, t, s: { ...(cell.s as object), ...(n && { n }) } });
    }
    return source;
  };
}

function usesTabsOrNames(formula: string, names: readonly string[]): boolean {
  // Removes texts and quoted tab names, but not the "!" after these.
  const unquoted = formula.replace(/"(?:[^"]|"")*"|'(?:[^']|'')*'/g, ' ').toLowerCase();
  const words = new Set(unquoted.match(/[\p{L}_\\][\p{L}\p{N}_.\\]*/gu));
  return unquoted.includes('!') || names.some((name) => words.has(name.toLowerCase()));
}
