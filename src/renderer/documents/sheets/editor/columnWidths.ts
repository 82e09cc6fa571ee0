/**
 * Widens a column if a number that the user has just entered, calculated or formatted doesn't fit into it. Otherwise,
 * amounts in won would often be shown as "####". A column that the user narrows stays narrow until its numbers change.
 *
 * If a sum grows while its column isn't on the screen, the number is only drawn later, often by somebody else. So columns of
 * the default width are always widened.
 */
import type { FUniver } from '@univerjs/presets';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { onHiddenNumber } from './generalNumbers.ts';

const SET_WIDTHS = 'sheet.mutation.set-worksheet-col-width';
const SET_CELLS = 'sheet.mutation.set-range-values';
const MOVE_CELLS = 'sheet.mutation.move-range';

export function widenForNumbers(api: FUniver) {
  /** The columns whose numbers have changed, as `sheetId:column`. */
  const changed = new Set<string>();
  /** Columns that had the default width when they were first drawn. */
  const unsized = new Set<string>();
  const missing = new Map<string, { subUnitId: string; column: number; width: number }>();
  let isWidening = false;

  const stopListening = onHiddenNumber(({ worksheet, column, width }) => {
    const subUnitId = worksheet.getSheetId();
    const key = `${subUnitId}:${column}`;
    const shown = api.getActiveWorkbook()?.getSheetBySheetId(subUnitId)?.getSheet();
    if (shown !== worksheet) return;
    if (worksheet.getColumnManager().getColumn(column)?.w === undefined) unsized.add(key);
    if (!changed.has(key) && !unsized.has(key)) return;
    // Some numbers never fit, such as negative dates. Setting the same width again would draw and report them for ever.
    if (width <= worksheet.getColumnWidth(column)) return;
    // The editor is drawing, so the width can only change afterwards.
    if (missing.size === 0) setTimeout(widen);
    missing.set(key, { subUnitId, column, width: Math.max(width, missing.get(key)?.width ?? 0) });
  });

  function widen(): void {
    const unitId = api.getActiveWorkbook()?.getId();
    isWidening = true;
    for (const [key, { subUnitId, column, width }] of missing) {
      const ranges = [{ startColumn: column, endColumn: column, startRow: 0, endRow: 0 }];
      const params = { unitId, subUnitId, ranges, colWidth: { [column]: width } };
      // Otherwise, reading a sheet would save it and lock it for colleagues.
      if (unitId) api.syncExecuteCommand(SET_WIDTHS, params, { onlyLocal: !changed.has(key) });
    }
    isWidening = false;
    missing.clear();
  }

  function noteCells(sheetId: unknown, cells: unknown): void {
    for (const row of Object.values(recordOf(cells)))
      for (const column of Object.keys(recordOf(row))) changed.add(`${sheetId}:${column}`);
  }

  return {
    /** Call it for each change of the workbook. */
    noteChange(id: string, params: unknown): void {
      const { subUnitId, cellValue, ranges, to } = recordOf(params);
      if (id === SET_CELLS) {
        noteCells(subUnitId, cellValue);
      } else if (id === MOVE_CELLS) {
        noteCells(recordOf(to).subUnitId, recordOf(to).value);
      } else if (id === SET_WIDTHS && !isWidening) {
        for (const { startColumn, endColumn } of ranges as { startColumn: number; endColumn: number }[])
          for (let column = startColumn; column <= endColumn; column += 1) {
            changed.delete(`${subUnitId}:${column}`);
            unsized.delete(`${subUnitId}:${column}`);
          }
      }
    },

    noteFormat(columns: Iterable<number>): void {
      const sheetId = api.getActiveWorkbook()?.getActiveSheet().getSheetId();
      for (const column of columns) changed.add(`${sheetId}:${column}`);
    },

    dispose(): void {
      stopListening();
      missing.clear();
    },
  };
}
