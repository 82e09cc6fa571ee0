import { type FUniver, ICommandService } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { widenForNumbers } from './columnWidths.ts';
import type { HiddenNumber } from './generalNumbers.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

type Worksheet = HiddenNumber['worksheet'];

const drawing = vi.hoisted(() => ({ hide: (_number: HiddenNumber) => {} }));
vi.mock('./generalNumbers.ts', () => ({
  onHiddenNumber(listener: typeof drawing.hide) {
    drawing.hide = listener;
    return () => {};
  },
}));

const sheetOf = (sheetId: string, widthOf: () => number, ownWidth?: number) =>
  ({
    getSheetId: () => sheetId,
    getColumnWidth: widthOf,
    getColumnManager: () => ({ getColumn: () => ({ w: ownWidth }) }),
  }) as unknown as Worksheet;

test('widens a column for new amounts, but not after the user has narrowed it', async () => {
  vi.useFakeTimers();
  const widths: unknown[] = [];
  let shownWidth = 80;
  const worksheet = sheetOf('sheet', () => shownWidth, 80);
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
  vi.useRealTimers();
});

test('widens a column of the default width without saving the sheet', () => {
  const widths: unknown[] = [];
  const worksheet = sheetOf('Summary', () => 80);
  widenForNumbers({
    getActiveWorkbook: () => ({ getId: () => 'w', getSheetBySheetId: () => ({ getSheet: () => worksheet }) }),
    syncExecuteCommand: (_id: string, params: { colWidth: unknown }, options: unknown) =>
      widths.push(params.colWidth, options),
  } as unknown as FUniver);
  vi.useFakeTimers();
  drawing.hide({ worksheet, column: 3, width: 120 });
  vi.runAllTimers();
  vi.useRealTimers();
  expect(widths).toEqual([{ 3: 120 }, { onlyLocal: true }]);
});

test('widens a column for amounts that are cut from another tab', async () => {
  const widths: unknown[] = [];
  const worksheet = sheetOf('Summary', () => 80, 80);
  const columns = widenForNumbers({
    getActiveWorkbook: () => ({ getId: () => 'w', getSheetBySheetId: () => ({ getSheet: () => worksheet }) }),
    syncExecuteCommand: (_id: string, params: { colWidth: unknown }) => widths.push(params.colWidth),
  } as unknown as FUniver);
  const { cut, cell, close } = openEditedWorkbook({ Summary: [], Kitchen: [[46_385]] }, (injector) => {
    injector.get(ICommandService).onCommandExecuted(({ id, params }) => columns.noteChange(id, params));
  });
  await cut(cell(0, 0), cell(2, 3), 'Kitchen');
  vi.useFakeTimers();
  for (const column of [0, 3]) drawing.hide({ worksheet, column, width: 120 });
  vi.runAllTimers();
  vi.useRealTimers();
  expect(widths).toEqual([{ 3: 120 }]);
  close();
});
