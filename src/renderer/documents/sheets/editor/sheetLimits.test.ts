import { expect, it } from 'vitest';
import { SHEET_MAX_COLUMNS, SHEET_MAX_ROWS } from '../../../../shared/office/workbookSnapshot.ts';
import { withinSheetLimits } from './sheetLimits.ts';

const range = (endRow: number, endColumn: number) => ({ startRow: 0, startColumn: 0, endRow, endColumn });
const workbook = (sheet: object) => ({ sheetOrder: ['a'], sheets: { a: { name: 'Costs', cellData: {}, ...sheet } } });

it('keeps a workbook that the editor can show', () => {
  const usual = workbook({ rowCount: 1000, columnCount: 26, mergeData: [{ ...range(2, 1), rangeType: 0 }] });
  expect(withinSheetLimits(usual)).toEqual(usual);
});

it.each([
  ['too many rows and columns', { rowCount: 1e9, columnCount: 1e9 }],
  ['a merged area beyond the end', { rowCount: 1e9, columnCount: 1e9, mergeData: [range(9e8, 9e8)] }],
])('limits %s, which would freeze the window', (_what, sheet) => {
  const size = { rowCount: SHEET_MAX_ROWS, columnCount: SHEET_MAX_COLUMNS };
  expect(withinSheetLimits(workbook(sheet)).sheets.a).toMatchObject({ ...size, mergeData: [] });
});
