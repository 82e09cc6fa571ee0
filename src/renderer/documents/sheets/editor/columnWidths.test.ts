import type { FUniver } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { widenForNumbers } from './columnWidths.ts';
import type { HiddenNumber } from './generalNumbers.ts';

type Worksheet = HiddenNumber['worksheet'];

const drawing = vi.hoisted(() => ({ hide: (_number: HiddenNumber) => {} }));
vi.mock('./generalNumbers.ts', () => ({
  onHiddenNumber(listener: typeof drawing.hide) {
    drawing.hide = listener;
    return () => {};
  },
}));

test('widens a column for new amounts, but not after the user has narrowed it', async () => {
  vi.useFakeTimers();
  const widths: unknown[] = [];
  let shownWidth = 80;
  const worksheet = { getSheetId: () => 'sheet', getColumnWidth: () => shownWidth } as unknown as Worksheet;
  const api = {
    getActiveWorkbook: () => ({ getId: () => 'workbook', getSheetBySheetId: () => ({ getSheet: () => worksheet }) }),
    syncExecuteCommand(id: string, params: { colWidth: Record<number, number> }) {
      widths.push(params.colWidth);
      shownWidth = params.colWidth[1] ?? 0;
      columns.noteChange(id, params);
    },
  };
  const columns = widenForNumbers(api as unknown as FUniver);
  const draw = (...needed: number[]) => {
    for (const width of needed) drawing.hide({ worksheet, column: 1, width });
    vi.runAllTimers();
    return widths.splice(0);
  };

  expect(draw(120)).toEqual([]);
  columns.noteChange('sheet.mutation.set-range-values', { subUnitId: 'sheet', cellValue: { 0: { 1: { v: 1 } } } });
  expect(draw(120, 150, 90)).toEqual([{ 1: 150 }]);
  expect(draw(170)).toEqual([{ 1: 170 }]);
  expect(draw(170, 20), 'a negative date, which never fits').toEqual([]);
  const ranges = [{ startColumn: 0, endColumn: 2 }];
  columns.noteChange('sheet.mutation.set-worksheet-col-width', { subUnitId: 'sheet', ranges });
  expect(draw(190)).toEqual([]);
});
