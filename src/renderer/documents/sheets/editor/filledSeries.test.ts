/*
 * Fills two cells on each side of a source series in a test workbook and compares the values found
 * there. Each case runs once as a column and once as a row, so one table covers filling up, down,
 * left and right. Date texts are stored as sheet numbers with a date pattern and turned back into
 * text for the comparison, while other texts stay as they are.
 */
import { AutoFillCommand } from '@univerjs/preset-sheets-core';
import { Rectangle } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { dateFromSheetValue, sheetValueOfDate } from '../export/snapshotRanges.ts';
import { copySingleNumbers } from './filledNumbers.ts';
import { continuePatterns } from './filledPatterns.ts';
import { continueKoreanNames } from './filledSeries.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const DATE = /^\d{4}-/;

// Quarters wrap in a cycle of 4: "1분기 2분기" has places 0 and 1, so filling backward starts at 0 - 2
// = -2, which wraps to 2, and gives "3분기 4분기" on both sides.
test.each([
  ['2026-03-25 2026-04-25', '2026-01-25 2026-02-25', '2026-05-25 2026-06-25'],
  ['2026-01-31 2026-02-28', '2025-11-30 2025-12-31', '2026-03-31 2026-04-30'],
  ['2026-01-30 2026-02-28', '2025-11-30 2025-12-30', '2026-03-30 2026-04-30'],
  ['2024-02-29 2025-02-28', '2022-02-28 2023-02-28', '2026-02-28 2027-02-28'],
  ['2026-12-01 2026-11-01', '2027-02-01 2027-01-01', '2026-10-01 2026-09-01'],
  ['2026-03-02 2026-03-09', '2026-02-16 2026-02-23', '2026-03-16 2026-03-23'],
  ['2026-12', '2026-10-01 2026-11-01', '2027-01-01 2027-02-01'],
  ['2026-03-25', '2026-03-23 2026-03-24', '2026-03-26 2026-03-27'],
  ['월요일', '토요일 일요일', '화요일 수요일'],
  ['토 일', '목 금', '월 화'],
  ['월 수', '목 토', '금 일'],
  ['일', '일 일', '일 일'],
  ['월 월', '월 월', '월 월'],
  ['12월', '10월 11월', '1월 2월'],
  ['2026년12월', '2026년10월 2026년11월', '2027년1월 2027년2월'],
  ['1분기 2분기', '3분기 4분기', '3분기 4분기'],
])('continues %s with %s before and %s after it', async (source, before, after) => {
  const cells = source.split(' ').map((text) => {
    const date = DATE.test(text) && dateFromSheetValue(text.length > 7 ? text : `${text}-01`);
    // 2026-12 is stored with the same value as 2026-12-01, so only the shortened pattern "yyyy-mm"
    // tells a month from a full date.
    return date
      ? { v: sheetValueOfDate(date), s: { n: { pattern: 'yyyy-mm-dd'.slice(0, text.length) } } }
      : { v: text };
  });
  // The source starts at index 4, which leaves 2 and 3 free for the backward fill.
  const last = 3 + cells.length;
  // The same cells in a column and in a row.
  const column = Object.fromEntries(cells.map((cell, index) => [4 + index, { 0: cell }]));
  const row = { 0: Object.fromEntries(cells.map((cell, index) => [4 + index, cell])) };
  for (const isRow of [false, true]) {
    const cellData = isRow ? row : column;
    const { workbook, injector, commands, close } = openTestWorkbook({ Plan: { cellData } });
    copySingleNumbers(injector);
    continueKoreanNames(injector);
    continuePatterns(injector);
    const cellsFrom = (start: number, end: number) =>
      isRow
        ? { startRow: 0, endRow: 0, startColumn: start, endColumn: end }
        : { startRow: start, endRow: end, startColumn: 0, endColumn: 0 };
    const shown = (start: number) =>
      [start, start + 1]
        .map((place) => workbook.getActiveSheet().getCellRaw(isRow ? 0 : place, isRow ? place : 0)?.v)
        .map((v) => (typeof v === 'number' ? dateFromSheetValue(v)?.toISOString().slice(0, 10) : v))
        .join(' ');
    const sourceRange = cellsFrom(4, last);
    // Both fills start from the same source cells and write outside of them, so the first can't
    // change the result of the second.
    for (const target of [cellsFrom(2, 3), cellsFrom(last + 1, last + 2)])
      await commands.executeCommand(AutoFillCommand.id, {
        sourceRange,
        targetRange: Rectangle.union(sourceRange, target),
      });
    expect([shown(2), shown(last + 1)]).toEqual([before, after]);
    close();
  }
});
