import {
  ISheetClipboardService,
  type ISheetDiscreteRangeLocation,
  PREDEFINED_HOOK_NAME,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  type ICellData,
  type Injector,
  IUniverInstanceService,
  isFormulaString,
  isTextFormat,
  ObjectMatrix,
  Tools,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

/** The editor's own conversion has 0, and pasted cells are converted in ascending order. */
const AFTER_EDITOR = 1_000;

/** These keep the values of the cells, but the editor runs the hooks for them too. */
const PASTES_WITHOUT_VALUES = ['special-paste-format', 'special-paste-col-width'];

/**
 * Replaces cells from other programs that the editor misreads. `convert` returns null for all others. `keepsFormat` is
 * true if the paste only replaces values, so that the cells keep their number formats. `hasFonts` is true if the letters of
 * the text have different fonts or colors. The editor doesn't read numbers in such texts.
 */
export function convertPastedCells(
  injector: Injector,
  id: string,
  convert: (text: string, keepsFormat: boolean, hasFonts: boolean) => ICellData | null,
): void {
  /** Returns the text unchanged for a cell with text format, otherwise null. */
  function asTextFor(target: ISheetDiscreteRangeLocation, row: number, column: number, text: string): ICellData | null {
    const { unitId, subUnitId, range } = target;
    const workbook = injector.get(IUniverInstanceService).getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getSheetBySheetId(subUnitId);
    const format = sheet?.getComposedCellStyle(range.rows[row] ?? 0, range.cols[column] ?? 0).n;
    // The editor may have turned the text into a date already, so write both the text and its format again.
    return isTextFormat(format?.pattern) ? { v: text, t: CellValueType.STRING, s: { n: format } } : null;
  }

  injector.get(ISheetClipboardService).addClipboardHook({
    id,
    priority: AFTER_EDITOR,
    onPasteCells(from, target, cells, { pasteType }) {
      const converted = new ObjectMatrix<ICellData>();
      const keepsFormat = pasteType === PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE;
      // Cells that were copied in the editor have their types already.
      if (!from && !PASTES_WITHOUT_VALUES.includes(pasteType))
        cells.forValue((row, column, { v, p }) => {
          const text = typeof v === 'string' ? v : null;
          // Two lines with "1" and "2" are not a date.
          const hasFonts = Boolean(p && !p.body?.customRanges?.length && !/[\r\n]/.test(text ?? ''));
          const cell = text === null ? null : convert(text, keepsFormat, hasFonts);
          if (!cell) return;
          const value = asTextFor(target, row, column, String(v)) ?? cell;
          // The editor would keep the text with its fonts beside an amount of zero, and formulas would result in #VALUE!.
          converted.setValue(row, column, p ? { ...value, p: null } : value);
        });
      return setCells(target, converted);
    },
    onPastePlainText(target, text) {
      const converted = new ObjectMatrix<ICellData>();
      // For a text without cells, the editor ignores the text format, so dates have to be restored, too.
      const cell = (isOneValue(text) && asTextFor(target, 0, 0, text)) || convert(text, true, false);
      if (cell) converted.setValue(0, 0, cell);
      return setCells(target, converted);
    },
  });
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
