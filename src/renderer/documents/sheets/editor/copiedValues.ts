/**
 * Keeps the exact values and number formats of cells that are copied to another sheet. The editor only takes over their
 * displayed text there: 12.345 becomes 12.35, and beside a formula, sums leave out "₩12,500" and "10%".
 */
import {
  COPY_TYPE,
  deserializeRangeWithSheet,
  IDefinedNamesService,
  ISheetClipboardService,
  LexerTreeBuilder,
  PREDEFINED_HOOK_NAME,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  DEFAULT_STYLES,
  type ICellData,
  type Injector,
  type IRange,
  type IStyleData,
  IUniverInstanceService,
  type ObjectMatrix,
  Rectangle,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { textFormatFor } from '../../../../shared/board/table/tableTransfer.ts';
import { parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { visibleCells } from '../../../board/nodes/table/visibleCells.ts';
import { placeOf } from '../../../platform/pages/navigation.ts';
import { type CopiedRule, copyColorRules, pasteColorRules } from './copiedColors.ts';
import { mapReferences, type Span } from './formulaReferences.ts';

interface CopiedCell extends Pick<ICellData, 'v' | 't'> {
  row: number;
  column: number;
  /** The number format. */
  n?: IStyleData['n'];
  /** The whole format, if a rule colors the cell. */
  s?: IStyleData;
}

/** The editor copies formulas in this form. It ignores `cells`. */
interface CopiedFormulas {
  rowCount: number;
  columnCount: number;
  origin: { row: number; column: number };
  formulas: CopiedFormula[];
  cells?: CopiedCell[];
  rules?: CopiedRule[];
  /** The id of the document. Missing if the user has copied only the formulas. */
  sheet?: string | undefined;
  isCut?: boolean;
}

interface CopiedFormula {
  /** Its position in the copied cells. */
  row: number;
  column: number;
  f: string;
}

/** Adds the copied formulas to the cells from the clipboard, and returns undefined if they are unusable. Not public. */
interface FormulaPaste {
  _applyFormulaClipboardPayload(pasted: ObjectMatrix<ICellData>, formulas: string): object | undefined;
}

/** `onCutCopied` is called if cells that were cut are pasted into another document. They also stay in the first one. */
export function keepCopiedValues(injector: Injector, onCutCopied: () => void): void {
  const clipboard = injector.get(ISheetClipboardService);
  const units = injector.get(IUniverInstanceService);
  const definedNames = injector.get(IDefinedNamesService);

  const copy = clipboard.generateCopyContent.bind(clipboard);
  clipboard.generateCopyContent = (unitId, sheetId, range, options) => {
    // The editor would leave out the formulas of cells that are cut.
    const copied = copy(unitId, sheetId, range, { ...options, copyType: COPY_TYPE.COPY });
    // The editor writes a smaller font size than the one that it shows.
    const html = copied?.html.replace('font-size:10pt', `font-size:${DEFAULT_STYLES.fs}pt`) ?? '';
    const content = copied && { ...copied, html };
    const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(sheetId);
    if (!content || !sheet || options?.copyHookType === PREDEFINED_HOOK_NAME.SPECIAL_COPY_FORMULA_ONLY) return content;
    const { rows, cols } = content.discreteRange;
    const isRowVisible = (row: number) => sheet.getRowVisible(row) && sheet.getRowHeight(row) > 0;
    const isColumnVisible = (column: number) => sheet.getColVisible(column) && sheet.getColumnWidth(column) > 0;
    const shownRows = rows.filter(isRowVisible);
    const shownColumns = cols.filter(isColumnVisible);
    const hasHiddenCells = shownRows.length < rows.length || shownColumns.length < cols.length;
    const shown = hasHiddenCells
      ? visibleCells(
          content.html,
          { indexes: rows, isVisible: isRowVisible },
          { indexes: cols, isVisible: isColumnVisible },
        )
      : null;

    const copiedRows = new Map(shownRows.map((sheetRow, row) => [sheetRow, row]));
    const copiedColumns = new Map(shownColumns.map((sheetColumn, column) => [sheetColumn, column]));
    const { rules, isOnlyColoredByRules } = copyColorRules(
      rows.map((row) => copiedRows.get(row)),
      cols.map((column) => copiedColumns.get(column)),
    );
    const cells: CopiedCell[] = [];
    content.matrixFragment.forValue((rowIndex, columnIndex, { v, t, p }) => {
      const sheetRow = rows[rowIndex] ?? 0;
      const sheetColumn = cols[columnIndex] ?? 0;
      const row = copiedRows.get(sheetRow);
      const column = copiedColumns.get(sheetColumn);
      if (row === undefined || column === undefined) return;
      const s = isOnlyColoredByRules(row, column)
        ? sheet.getComposedCellStyleByCellData(sheetRow, sheetColumn, sheet.getCellRaw(sheetRow, sheetColumn))
        : undefined;
      // Formatted text is copied as HTML.
      const hasValue = v !== undefined && v !== null && !p;
      if (hasValue) cells.push({ row, column, v, t, n: sheet.getComposedCellStyle(sheetRow, sheetColumn).n, s });
      else if (s) cells.push({ row, column, s });
    });

    const names = Object.values(definedNames.getDefinedNameMap(unitId) ?? {}).map(({ name }) => name);
    const { formulas }: Pick<CopiedFormulas, 'formulas'> = content.formulaClipboardPayload
      ? JSON.parse(content.formulaClipboardPayload)
      : { formulas: [] };
    const shownFormulas = hasHiddenCells
      ? formulas.flatMap((formula) => withoutHiddenCells(formula, range, copiedRows, copiedColumns) ?? [])
      : formulas;
    const payload: CopiedFormulas = {
      rowCount: shownRows.length,
      columnCount: shownColumns.length,
      origin: { row: range.startRow, column: range.startColumn },
      // Another document can have different tabs and names, so only the values of these formulas are copied.
      formulas: shownFormulas.filter(({ f }) => !usesTabsOrNames(f, names)),
      cells,
      rules,
      sheet: openSheetId(),
      isCut: options?.copyType === COPY_TYPE.CUT,
    };
    return { ...content, ...shown, formulaClipboardPayload: JSON.stringify(payload) };
  };

  const paste = clipboard as unknown as FormulaPaste;
  const addFormulas = paste._applyFormulaClipboardPayload.bind(clipboard);
  paste._applyFormulaClipboardPayload = (pasted, payload) => {
    const copied: Partial<CopiedFormulas> = recordOf(parsedJson(payload));
    const { cells = [], formulas = [], sheet, origin = { row: 0, column: 0 }, rowCount = 0, columnCount = 0 } = copied;
    const range: IRange = {
      startRow: origin.row,
      endRow: origin.row + rowCount - 1,
      startColumn: origin.column,
      endColumn: origin.column + columnCount - 1,
    };
    // In another document, a total that was copied without its cells would add up other cells.
    const isOtherDocument = sheet !== undefined && sheet !== openSheetId();
    if (isOtherDocument && copied.isCut) onCutCopied();
    const usable = isOtherDocument ? formulas.filter(({ f }) => !readsOtherCells(f, range)) : formulas;
    const source = addFormulas(pasted, JSON.stringify({ ...copied, formulas: usable }));
    if (!source) return;
    for (const { row, column, v, t, n, s } of cells) {
      const cell = pasted.getValue(row, column);
      if (cell)
        Object.assign(cell, v !== undefined && { v, t }, { s: s ?? { ...(cell.s as object), ...(n && { n }) } });
    }
    pasteColorRules(copied.rules);
    return source;
  };
}

/**
 * Keeps texts such as "00123" and long account numbers in other spreadsheet programs, which would read them as numbers, and
 * numbers on the right in boards, slides and documents. Cells that look empty stay empty there.
 */
export function keepCopiedTexts(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  let sheet: Worksheet | null = null;
  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'keep-copied-texts',
    onBeforeCopy(unitId, sheetId) {
      sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(sheetId) || null;
    },
    onCopyCellStyle(row, column): Record<string, string> | null {
      // The value of a number with a format is its displayed text.
      const { v, t } = sheet?.getCell(row, column) ?? {};
      // Sheets ignore this attribute, so that a text that replaces a pasted number isn't on the right.
      if (typeof v === 'number' || t === CellValueType.NUMBER) return { align: 'right' };
      const style = typeof v === 'string' ? textFormatFor(v) : null;
      return style ? { style } : null;
    },
    // Without any content, the editor would copy the text of the formula.
    onCopyCellContent(row, column) {
      const { v, p } = sheet?.getCell(row, column) ?? {};
      return v === '' && !p ? '<!---->' : '';
    },
  });
}

const openSheetId = () => placeOf(location.hash).params.sheet;

const lexer = new LexerTreeBuilder();

function readsOtherCells(formula: string, copied: IRange): boolean {
  return (lexer.sequenceNodesBuilder(formula) ?? []).some(
    (node) =>
      typeof node === 'object' &&
      node.nodeType === sequenceNodeType.REFERENCE &&
      !Rectangle.contains(copied, deserializeRangeWithSheet(node.token).range),
  );
}

/**
 * Adjusts the references of a formula, because the copied cells move together where hidden ones are left out. Returns null
 * if this is impossible, or if the formula reads a hidden cell, such as the cost of an item. Then only its value is copied.
 */
function withoutHiddenCells(
  formula: CopiedFormula,
  copied: IRange,
  copiedRows: ReadonlyMap<number, number>,
  copiedColumns: ReadonlyMap<number, number>,
): CopiedFormula | null {
  const row = copiedRows.get(copied.startRow + formula.row);
  const column = copiedColumns.get(copied.startColumn + formula.column);
  if (row === undefined || column === undefined || readsOtherCells(formula.f, copied)) return null;
  // These references would stay the same wherever the user pastes the cells.
  if (formula.f.includes('$')) return null;
  let readsHiddenCells = false;
  const f = mapReferences(formula.f, (reference) => {
    const rows = spanWithoutGaps(reference.rows, copiedRows, copied.startRow);
    const columns = spanWithoutGaps(reference.columns, copiedColumns, copied.startColumn);
    if (rows && columns) return { rows, columns };
    readsHiddenCells = true;
    return reference;
  });
  return readsHiddenCells ? null : { ...formula, row, column, f };
}

/** Returns null if a row or column of the span is hidden. */
function spanWithoutGaps([first, last]: Span, copied: ReadonlyMap<number, number>, start: number): Span | null {
  const [from, to] = [copied.get(first), copied.get(last)];
  return from !== undefined && to !== undefined && to - from === last - first ? [start + from, start + to] : null;
}

function usesTabsOrNames(formula: string, names: readonly string[]): boolean {
  // Removes texts and quoted tab names, but not the "!" after these.
  const unquoted = formula.replace(/"(?:[^"]|"")*"|'(?:[^']|'')*'/g, ' ').toLowerCase();
  const words = new Set(unquoted.match(/[\p{L}_\\][\p{L}\p{N}_.\\]*/gu));
  return unquoted.includes('!') || names.some((name) => words.has(name.toLowerCase()));
}
