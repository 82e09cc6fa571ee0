import {
  COPY_TYPE,
  ISheetClipboardService,
  type ISheetDiscreteRangeLocation,
  type ISheetRangeLocation,
  PREDEFINED_HOOK_NAME,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  type ICellData,
  type ICellDataWithSpanAndDisplay,
  type Injector,
  IUniverInstanceService,
  isFormulaString,
  isTextFormat,
  ObjectMatrix,
  Range,
  Rectangle,
  Tools,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { readInput } from './cellInput.ts';
import { estimateFormula } from './pastedEstimates.ts';
import { separateExactNumber, separateHiddenText, TEXT_MARK } from './pastedLines.ts';
import type { EditorLanguage } from './workbookEditor.ts';

/** The editor's own conversion has 0, and pasted cells are converted in ascending order. */
const AFTER_EDITOR = 1_000;

/** The result of 0.1+0.2 is 0.30000000000000004. Such a cell needs no format with a single decimal. */
const LARGEST_ERROR = 1e-9;

const EMPTY_ZERO = '#,##0;-#,##0;';

/** These keep the values of the cells, but the editor runs the hooks for them too. */
export const PASTES_WITHOUT_VALUES = ['special-paste-format', 'special-paste-col-width'];

/**
 * Reads the cells of other programs like typed texts. The editor itself would store amounts such as △500,000 as text, and
 * sums would leave them out.
 */
export function readPastedCells(injector: Injector, language: EditorLanguage): void {
  function read(
    target: ISheetDiscreteRangeLocation,
    row: number,
    column: number,
    copied: string,
    keepsFormat: boolean,
  ) {
    const { shown, exact } = separateExactNumber(copied);
    const { hidden } = separateHiddenText(copied);
    const text = shown.replace(TEXT_MARK, '');
    const { unitId, subUnitId, range } = target;
    const workbook = injector.get(IUniverInstanceService).getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getSheetBySheetId(subUnitId);
    const place = { row: range.rows[row] ?? 0, column: range.cols[column] ?? 0 };
    const format = sheet?.getComposedCellStyle(place.row, place.column).n;
    // The editor may have turned the text into a date already, so write both the text and its format again.
    if (isTextFormat(format?.pattern)) return { v: text, t: CellValueType.STRING, s: { n: format } };
    const cell =
      text === shown
        ? readInput(text, { language, pattern: keepsFormat ? format?.pattern : undefined })
        : { v: text, t: CellValueType.FORCE_STRING };
    const f = keepsFormat ? null : estimateFormula(hidden, place);
    // Without a price or a quantity, the amount is still empty.
    if (f) return { s: { n: { pattern: EMPTY_ZERO } }, ...cell, f, v: cell?.v ?? 0, t: CellValueType.NUMBER };
    if (hidden && !cell) return { v: text || null };
    if (exact !== null && cell) return withoutRounding(cell, { text, exact, keepsFormat });
    // The editor has taken the item "1-1" for a date, so remove the format of that date.
    return cell?.t === CellValueType.FORCE_STRING ? { ...cell, s: { n: (keepsFormat && format) || null } } : cell;
  }

  injector.get(ISheetClipboardService).addClipboardHook({
    id: 'read-pasted-cells',
    priority: AFTER_EDITOR,
    onPasteCells(from, target, cells, { pasteType }) {
      const values = new ObjectMatrix<ICellData>();
      const keepsFormat = pasteType === PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE;
      // Cells that were copied in the editor have their types already.
      if (!from && !PASTES_WITHOUT_VALUES.includes(pasteType))
        cells.forValue((row, column, { v, p }) => {
          if (typeof v !== 'string') return;
          // Office programs fill empty cells with a space or a line break. With that text, =C2*D2 would result in #VALUE!.
          if (!v.trim()) return values.setValue(row, column, { v: null, t: null, p: null });
          // Two lines such as "1" and "2" are not a date.
          if (p && /[\r\n]/.test(v.trim())) return;
          const cell = read(target, row, column, v, keepsFormat);
          // Texts keep their links. Prices don't, because sums would leave them out.
          if (p?.body?.customRanges?.length && cell?.t !== CellValueType.NUMBER) return;
          // The editor would keep the text with its fonts beside an amount of zero, and formulas would result in #VALUE!.
          if (cell) values.setValue(row, column, p ? { ...cell, p: null } : cell);
        });
      return setCells(target, values);
    },
    onPastePlainText(target, text) {
      const values = new ObjectMatrix<ICellData>();
      // The editor would also keep and show the formatted text that is replaced.
      if (isOneValue(text)) values.setValue(0, 0, { ...(read(target, 0, 0, text, true) ?? { v: text }), p: null });
      return setCells(target, values);
    },
  });
}

/** These are not public. */
interface PasteSteps {
  /** Pastes several lines or columns as a table. */
  _pastePlainText(text: string, ...others: unknown[]): Promise<boolean>;
  _pasteHTML(html: string, pasteType: string, ...others: unknown[]): Promise<boolean>;
  _pasteInternal(copyId: string, ...others: unknown[]): Promise<boolean>;
  /** Chooses the cells that are replaced. */
  _getPastedRange(cells: ObjectMatrix<ICellDataWithSpanAndDisplay>, target: ISheetRangeLocation): object | null;
}

/** Lets a single copied cell replace the content of a merged one. The editor would refuse to paste it. */
export function pasteIntoMergedCells(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const clipboard = injector.get(ISheetClipboardService);
  const steps = clipboard as unknown as PasteSteps;
  const pasteCopied = steps._pasteInternal.bind(clipboard);
  const chooseRange = steps._getPastedRange.bind(clipboard);
  let isCut = false;
  steps._pasteInternal = (copyId, ...others) => {
    // A cell that is cut is moved, which is impossible between ranges of different sizes.
    isCut = clipboard.copyContentCache().get(copyId)?.copyType === COPY_TYPE.CUT;
    // This chooses the range before it first waits.
    const result = pasteCopied(copyId, ...others);
    isCut = false;
    return result;
  };
  steps._getPastedRange = (cells, target) => {
    const { unitId, subUnitId, range } = target;
    const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(subUnitId);
    const merged = sheet?.getMergedCell(range.startRow, range.startColumn);
    const cell = cells.getValue(0, 0);
    const { endRow, endColumn } = cells.getDataRange();
    if (!isCut && cell && endRow + endColumn === 0 && merged && Rectangle.equals(merged, range)) {
      const { startRow, startColumn } = merged;
      Range.foreach(merged, (row, column) => cells.setValue(row - startRow, column - startColumn, { s: cell.s }));
      const spans = { rowSpan: merged.endRow - startRow + 1, colSpan: merged.endColumn - startColumn + 1 };
      cells.setValue(0, 0, { ...cell, ...spans });
    }
    return chooseRange(cells, target);
  };
}

/** Lets the cells keep their format when lines of plain text are pasted, which have none. */
export function keepFormatOfPastedLines(injector: Injector): void {
  const clipboard = injector.get(ISheetClipboardService);
  const steps = clipboard as unknown as PasteSteps;
  const pasteText = steps._pastePlainText.bind(clipboard);
  const pasteHtml = steps._pasteHTML.bind(clipboard);
  let isPlain = false;
  steps._pastePlainText = (...text) => {
    isPlain = true;
    // This pastes the table before it first waits.
    const result = pasteText(...text);
    isPlain = false;
    return result;
  };
  steps._pasteHTML = (html, pasteType, ...others) =>
    pasteHtml(html, isPlain ? PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE : pasteType, ...others);
}

/** Other programs copy numbers as they show them, for example 12.3 for 12.34. The cell looks the same here. */
function withoutRounding(
  cell: ICellData,
  { text, exact, keepsFormat }: { text: string; exact: number; keepsFormat: boolean },
): ICellData {
  const [, decimals = ''] = /\.(\d+)\D*$/.exec(text) ?? [];
  const difference = Math.abs(exact - Number(cell.v));
  // An amount that is shown in thousands stays as it is.
  const isRounded = difference < 10 ** -decimals.length && difference > Math.abs(exact) * LARGEST_ERROR;
  if (cell.t !== CellValueType.NUMBER || !isRounded) return cell;
  const pattern = decimals ? `0.${'0'.repeat(decimals.length)}` : '0';
  return { ...cell, v: exact, ...(!cell.s && !keepsFormat && { s: { n: { pattern } } }) };
}

/** The editor stores all other texts in a different way: lines, links and formulas. */
function isOneValue(text: string): boolean {
  return !/[\r\n]/.test(text) && !Tools.isLegalUrl(text) && !isFormulaString(text);
}

/** No undo is needed, because that of the editor's own paste restores the same cells. */
function setCells({ unitId, subUnitId, range }: ISheetDiscreteRangeLocation, cells: ObjectMatrix<ICellData>) {
  const values = new ObjectMatrix<ICellData>();
  cells.forValue((row, column, cell) => {
    values.setValue(range.rows[row] ?? 0, range.cols[column] ?? 0, cell);
  });
  const params = { unitId, subUnitId, cellValue: values.getMatrix() };
  return {
    undos: [],
    redos: Object.keys(params.cellValue).length > 0 ? [{ id: SetRangeValuesMutation.id, params }] : [],
  };
}
