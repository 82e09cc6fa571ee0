/** Sorting moves whole rows, so that each item keeps its price. Headings stay, and no formula gets another result. */
import {
  alignToMergedCellsBorders,
  deserializeRangeWithSheet,
  expandToContinuousRange,
  MessageType,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import { SheetsSortService, SortRangeCommand } from '@univerjs/preset-sheets-sort';
import { AbsoluteRefType, type FUniver, type Injector, type IRange, LocaleService, Rectangle } from '@univerjs/presets';

const ALL_SIDES = { up: true, down: true, left: true, right: true };

export function keepSortedRows(api: FUniver, injector: Injector): void {
  api.addEvent(api.Event.BeforeCommandExecute, (command) => {
    const sheet = api.getActiveWorkbook()?.getActiveSheet();
    if (command.id !== SortRangeCommand.id || !sheet) return;
    const { params } = command;
    const table = expandToContinuousRange(params.range, ALL_SIDES, sheet.getSheet());
    const { startColumn, endColumn } = table;
    const range = {
      ...params.range,
      startColumn,
      endColumn,
      endRow: Math.min(params.range.endRow, sheet.getLastRow()),
    };
    if (params.hasTitle) range.startRow++;
    else if (range.startRow === table.startRow) range.startRow += countHeadings(sheet.getRange(range).getValues());
    Object.assign(params, { range, hasTitle: false });
    const service = injector.get(SheetsSortService);
    const isMerged = !service.mergeCheck({ ...params, range: alignToMergedCellsBorders(range, sheet.getSheet()) });
    command.cancel = isMerged || !service.formulaCheck(params) || dependsOnOrder(api, range);
    const error = isMerged ? 'merge-size' : 'formula-array';
    const content = injector.get(LocaleService).t(`sheets-sort-ui.error.${error}`);
    if (command.cancel) api.showMessage({ type: MessageType.Error, content });
  });
}

/** Headings are above the first number, down to the last row with a text where the first row of numbers has a number. */
function countHeadings(rows: readonly (readonly unknown[])[]): number {
  const isNumber = (value: unknown) => typeof value === 'number';
  const first = rows.findIndex((row) => row.some(isNumber));
  const isHeading = (row: readonly unknown[]) => row.some((value, column) => value && isNumber(rows[first]?.[column]));
  return rows.slice(0, Math.max(first, 0)).findLastIndex(isHeading) + 1;
}

/**
 * References in sorted formulas move with their row. They only stay correct if they lead to the same row, and all others if they
 * lead to none or all of the sorted rows. A total that is sorted, for example, would miss items.
 */
function dependsOnOrder(api: FUniver, sorted: IRange): boolean {
  const workbook = api.getActiveWorkbook();
  const sortedSheet = workbook?.getActiveSheet().getSheetName();
  const parser = api.getFormula();
  const isWrong = (formula: string, sheet: string, row: number, column: number) =>
    parser.sequenceNodesBuilder(formula).some((node) => {
      if (typeof node === 'string' || node.nodeType !== sequenceNodeType.REFERENCE) return false;
      const { sheetName, range } = deserializeRangeWithSheet(node.token);
      const { startRow, endRow, startAbsoluteRefType = 0, endAbsoluteRefType = 0 } = range;
      const isHere = (sheetName || sheet) === sortedSheet;
      const cell = { startRow: row, endRow: row, startColumn: column, endColumn: column };
      const isFixed = startAbsoluteRefType & endAbsoluteRefType & AbsoluteRefType.ROW || Number.isNaN(startRow);
      if (sheet === sortedSheet && Rectangle.contains(sorted, cell) && !isFixed)
        return !isHere || startRow !== row || endRow !== row;
      return isHere && Rectangle.intersects(range, sorted) && (startRow > sorted.startRow || endRow < sorted.endRow);
    });
  return (workbook?.getSheets() ?? []).some((sheet) =>
    sheet
      .getRange(0, 0, sheet.getLastRow() + 1, sheet.getLastColumn() + 1)
      .getFormulas()
      .some((cells, row) =>
        cells.some((formula, column) => formula && isWrong(formula, sheet.getSheetName(), row, column)),
      ),
  );
}
