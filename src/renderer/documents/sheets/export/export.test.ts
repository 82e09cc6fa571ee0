/*
 * Checks the export of sheet snapshots to Excel files, first the small converters for colors,
 * dates, ranges and conditional formats, then whole files. The tests of whole files build a small
 * snapshot, export it with sheetSnapshotToXlsx and load the bytes again with ExcelJS, so they
 * compare what a reader of the file gets and not how it was written. The test of array formulas
 * unzips the file instead, because it looks for an XML attribute and a part of the archive. No
 * test uses the file of another, so their order doesn't matter.
 */
import ExcelJS from 'exceljs';
import { strFromU8, unzipSync } from 'fflate';
import { describe, expect, it, test } from 'vitest';
import { argbFromCss } from '../../../../shared/office/cssColors.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { colorScaleRule, conditionalFormatRule, conditionalStyle } from './conditionalFormats.ts';
import { sheetSnapshotToXlsx } from './sheetSnapshotToXlsx.ts';
import { clampRangeToSheet, dateFromSheetValue } from './snapshotRanges.ts';
import { fontFromSnapshotStyle } from './snapshotStyles.ts';

// The result is opaque ARGB in capitals. Short notation doubles each digit, 300 is limited to 255
// and so becomes FF, 12 becomes 0C, and the transparency of 0.5 is dropped. Color names are not
// recognized.
test.each([
  ['#abc', 'FFAABBCC'],
  [' #1a2B3c ', 'FF1A2B3C'],
  ['rgba(300, 0, 12, 0.5)', 'FFFF000C'],
  ['red', undefined],
])('the color %s is %s', (text, argb) => {
  expect(argbFromCss(text)).toBe(argb);
});

// Dates are midnight in UTC, so the result doesn't depend on the time zone of the computer. The
// number 45,000 counts days as Excel does. Month 13 gives no date instead of running over into
// January of the next year.
test.each([
  ['2024-03-05', '2024-03-05T00:00:00.000Z'],
  ['2024.3.5.', '2024-03-05T00:00:00.000Z'],
  ['2024-03-05 9:30', '2024-03-05T09:30:00.000Z'],
  [45_000, '2023-03-15T00:00:00.000Z'],
  ['2024-13-05', undefined],
  ['March 5', undefined],
  ['', undefined],
])('the date %j is %s', (value, date) => {
  expect(dateFromSheetValue(value)?.toISOString()).toBe(date);
});

describe('ranges', () => {
  // Here endRow is 0 although the range means the whole column, so the clamping has to replace it.
  const column = { startRow: 0, endRow: 0, startColumn: 1, endColumn: 1, rangeType: 2 };
  it('of whole columns end with the sheet', () => {
    // Rows count from 0, so 1,000 rows end at 999. Without a row count, the limit of Excel
    // applies: 1,048,576 rows, ending at 1,048,575.
    expect(clampRangeToSheet(column, { rowCount: 1_000 })).toMatchObject({ endRow: 999, endColumn: 1 });
    expect(clampRangeToSheet(column, {})).toMatchObject({ endRow: 1_048_575 });
  });
  it('that end before they start are none', () => {
    // With rangeType 0 the given rows count as they are, and a start at 5 lies behind the end at
    // 0.
    expect(clampRangeToSheet({ ...column, rangeType: 0, startRow: 5 }, {})).toBeUndefined();
    expect(clampRangeToSheet(null, {})).toBeUndefined();
  });
});

describe('conditional formats', () => {
  const ranges = [{ startRow: 0, endRow: 4, startColumn: 1, endColumn: 1 }];
  // The threshold equals the index, so the order of the thresholds shows how the points were
  // sorted.
  const point = (index: number) => ({ index, value: { type: 'num', value: index }, color: '#ff0000' });
  it('have the settings of their rule', () => {
    const style = { bl: 1, bg: { rgb: '#ffff00' } };
    // The fill is expected in bgColor, because a conditional format takes its color from there,
    // unlike the fill of a normal cell.
    expect(conditionalStyle(style)).toMatchObject({ font: { bold: true }, fill: { bgColor: { argb: 'FFFFFF00' } } });
    const rule = { type: 'highlightCell', subType: 'number', operator: 'greaterThan', value: 3, style };
    // Rows 0 to 4 of column 1 are B1:B5, and the formula names B1, the first cell of that range.
    expect(conditionalFormatRule({ rule, ranges }, {})).toMatchObject({
      ref: 'B1:B5',
      rule: { type: 'expression', formulae: ['AND(ISNUMBER(B1),B1>3)'], style: { font: { bold: true } } },
    });
  });
  it('are left out if Excel would not understand them', () => {
    // The points are given in reverse and must come out by index. One point is too few for a scale
    // and four are too many.
    expect(colorScaleRule({ config: [point(1), point(0)] })).toMatchObject({ cfvo: [{ value: 0 }, { value: 1 }] });
    expect(colorScaleRule({ config: [point(0)] })).toBeUndefined();
    expect(colorScaleRule({ config: [0, 1, 2, 3].map(point) })).toBeUndefined();
    expect(conditionalFormatRule({ rule: { type: 'other' }, ranges }, {})).toBeUndefined();
  });
});

test('an Excel file has everything that the sheet shows', async () => {
  // A style that only says "not bold" must not create a font.
  expect(fontFromSnapshotStyle({ bl: 0 })).toBeUndefined();
  // The first cell refers to this style by its key, while C2 below carries its style directly.
  // Both ways must work.
  const styles = {
    head: { bl: 1, ht: 2, vt: 3, bd: { b: { s: 8, cl: { rgb: '#112233' } } }, n: { pattern: '#,##0' } },
  };
  // The name of the first sheet has 40 characters, among them a slash and a colon, which Excel
  // forbids. A3 has no formula of its own, only the si of A2. The second sheet has no cells at
  // all, and the conditional formats are JSON text within a resource, listed by sheet id.
  const snapshot: WorkbookSnapshot = {
    sheetOrder: ['a', 'b'],
    sheets: {
      a: {
        name: '견적/2026: '.padEnd(40, '가'),
        cellData: {
          0: { 0: { v: '품목', t: 1, s: 'head' }, 1: { v: 3, t: 2 } },
          1: { 0: { f: '=XLOOKUP(B1,B:B,C:C)', si: 'x', v: 1 }, 1: { v: 1, t: 3 }, 2: { v: '벽\n천장', s: { ht: 2 } } },
          2: {
            0: { si: 'x' },
            1: { p: { body: { dataStream: '굵게 보통\r\n', textRuns: [{ st: 0, ed: 2, ts: { bl: 1 } }] } } },
          },
        },
        mergeData: [{ startRow: 4, endRow: 5, startColumn: 0, endColumn: 2 }],
        columnData: { 1: { w: 145 }, 3: { w: 0 } },
        rowData: { 0: { h: 40, ia: 0 } },
        freeze: { xSplit: 0, ySplit: 1 },
      },
      b: { name: 'Hidden', hidden: 1 },
    },
    styles,
    resources: [
      {
        name: 'SHEET_CONDITIONAL_FORMATTING_PLUGIN',
        data: JSON.stringify({
          a: [
            {
              ranges: [{ startRow: 0, endRow: 1, startColumn: 0, endColumn: 0 }],
              rule: { type: 'highlightCell', subType: 'duplicateValues', style: { bl: 1 } },
            },
          ],
        }),
      },
    ],
  };
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load((await sheetSnapshotToXlsx(snapshot)).buffer as ArrayBuffer);
  const [sheet, hidden] = workbook.worksheets;
  // Excel allows 31 characters in the name of a sheet, so the 40 are cut.
  expect([sheet?.name.length, hidden?.state]).toEqual([31, 'hidden']);
  // The snapshot names no font, so the font name expected here comes from the export.
  expect(sheet?.getCell('A1').style).toMatchObject({
    font: { bold: true, name: '맑은 고딕' },
    alignment: { horizontal: 'center' },
    border: { bottom: { style: 'medium' } },
    numFmt: '#,##0',
  });
  // A3 gets the formula of A2 moved down by one row: B1 becomes B2, while the whole columns stay.
  // Excel stores newer functions such as XLOOKUP with the prefix _xlfn. and would not recognize
  // the name without it.
  expect(['A2', 'A3'].map((cell) => sheet?.getCell(cell).formula)).toEqual([
    '_xlfn.XLOOKUP(B1,B:B,C:C)',
    '_xlfn.XLOOKUP(B2,B:B,C:C)',
  ]);
  // The stored value is the number 1, and only its type t makes it true.
  expect(sheet?.getCell('B2').value).toBe(true);
  // The style asks for centering only. The line break in the text has to switch on wrapping, or
  // Excel would show a single line.
  expect(sheet?.getCell('C2').alignment).toEqual({ horizontal: 'center', wrapText: true });
  // The line end that closes the data stream is not part of the text.
  expect(sheet?.getCell('B3').text).toBe('굵게 보통');
  // The merged rows 4 to 5 and columns 0 to 2 are A5:C6, so C6 is the last cell. A width of 145
  // pixels is (145 - 5) / 7 = 20 characters, and a height of 40 pixels is 40 * 0.75 = 30 points.
  expect([sheet?.getCell('C6').isMerged, sheet?.getColumn(2).width, sheet?.getRow(1).height]).toEqual([true, 20, 30]);
  // A width of 0 hides the column. Index 3 of the snapshot is column 4 in ExcelJS, which counts
  // from 1.
  expect(sheet?.getColumn(4).hidden).toBe(true);
  expect(sheet?.views[0]).toMatchObject({ state: 'frozen', ySplit: 1 });
  // The snapshot has no page settings, so these come from the export. A fitToHeight of 0 lets the
  // sheet take as many pages as it needs while it stays one page wide.
  expect(sheet?.pageSetup).toMatchObject({ orientation: 'portrait', fitToPage: true, fitToWidth: 1, fitToHeight: 0 });
});

// The first three have a range next to an operator, also behind the name of a sheet, and the
// fourth calls a function that returns several values, in small letters. In the last two, the
// ranges are plain arguments and the operators touch only single values or results.
test.each([
  ['SUM(A1:A3*B1:B3)', true],
  ['SUM(IF(품목!$A$1:$A$3="문",B:B,0))', true],
  ['SUM(2*자재!A1:A3)', true],
  ['unique(A1:A9)', true],
  ['SUMIFS(C:C,A:A,">="&B1)/SUM(A1:A3)-B2', false],
  ['VLOOKUP(A1,자재!B1:C9,2,0)*1.1', false],
])('Excel calculates %s with whole ranges: %s', async (formula, isArray) => {
  const cellData = { 0: { 3: { f: `=${formula}`, v: 140, t: 2 } } };
  const file = await sheetSnapshotToXlsx({ sheetOrder: ['a'], sheets: { a: { name: 'Plan', cellData } } });
  const parts = unzipSync(file);
  const xml = strFromU8(parts['xl/worksheets/sheet1.xml'] ?? new Uint8Array());
  // The cm attribute points to an entry in the metadata part, so one is of no use without the
  // other. A file without array formulas must have neither.
  expect(/<c r="D1"[^>]* cm="1"><f t="array" ref="D1">/.test(xml)).toBe(isArray);
  expect('xl/metadata.xml' in parts).toBe(isArray);
});

test('an Excel file has turned texts and diagonal lines', async () => {
  const line = { s: 1, cl: { rgb: '#112233' } };
  // Each style becomes one cell of the first row, from A1 to C1.
  const styles = [{ tr: { a: -90 } }, { tr: { v: 1 } }, { stf: 1, bd: { tl_br: line } }];
  const cells = Object.fromEntries(styles.map((s, column) => [column, { v: 'a', s }]));
  const file = await sheetSnapshotToXlsx({
    sheetOrder: ['a'],
    sheets: { a: { name: 'Plan', cellData: { 0: cells } } },
  });
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  const [sheet] = workbook.worksheets;
  // The snapshot and ExcelJS count the angle in opposite directions, so -90 becomes 90. Stacked
  // letters have no angle but the value vertical.
  expect(['A1', 'B1'].map((cell) => sheet?.getCell(cell).alignment.textRotation)).toEqual([90, 'vertical']);
  expect(sheet?.getCell('C1').style).toMatchObject({
    alignment: { shrinkToFit: true },
    border: { diagonal: { style: 'thin', down: true, color: { argb: 'FF112233' } } },
  });
});

test('an Excel file has no names of sheets that Excel rejects, and its formulas use the new names', async () => {
  // Excel reserves the name History, ignores case when it compares names, and forbids colons,
  // apostrophes at either end and more than 31 characters.
  const names = ['History', 'history', "'Costs' ", `${'a'.repeat(30)}'s`, 'Costs: A'];
  // The first formula tells two sheets apart by case alone. The second repeats a sheet name within
  // a text, which must stay as it is.
  const formulas = ['=History!A1+SUM(history!A1:B2)', `='Costs: A'!A1&"'Costs: A'!History!"`, '=Total!A1'];
  const cells = Object.fromEntries(formulas.map((f, column) => [column, { f }]));
  const sheets = Object.fromEntries([...names, 'Total'].map((name) => [name, { name, cellData: { 0: cells } }]));
  const workbook = new ExcelJS.Workbook();
  const file = await sheetSnapshotToXlsx({ sheetOrder: Object.keys(sheets), sheets });
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  // History is reserved and gets a 2, so the lowercase name needs a 3. The fourth name has 32
  // characters: cut to 31 it would end with an apostrophe, which goes too, leaving 30. The colon
  // becomes a space, hence the two spaces in "Costs  A".
  const renamed = ['History 2', 'history 3', 'Costs', 'a'.repeat(30), 'Costs  A', 'Total'];
  expect(workbook.worksheets.map(({ name }) => name)).toEqual(renamed);
  expect(['A1', 'B1', 'C1'].map((cell) => workbook.worksheets[0]?.getCell(cell).formula)).toEqual([
    "'History 2'!A1+SUM('history 3'!A1:B2)",
    `'Costs  A'!A1&"'Costs: A'!History!"`,
    "'Total'!A1",
  ]);
});

test('an Excel file has the names of cells that its formulas use', async () => {
  const range = (name: string) => ({ name, formulaOrRefString: 'History!$A$1:$A$2' });
  // Excel would read A1 as a cell and doesn't allow spaces in names, so the last two must be
  // missing below. Korean letters are allowed.
  const data = JSON.stringify({ a: range('Prices'), b: range('단가'), c: range('A1'), d: range('two words') });
  const sheets = { a: { name: 'History', cellData: { 0: { 1: { f: '=SUM(Prices)' } } } } };
  const resources = [{ name: 'SHEET_DEFINED_NAME_PLUGIN', data }];
  const file = await sheetSnapshotToXlsx({ sheetOrder: ['a'], sheets, resources });
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  // The sheet History is renamed, and the ranges of the names have to follow it, as formulas do.
  const ranges = ["'History 2'!$A$1:$A$2"];
  expect(workbook.definedNames.model).toEqual([
    { name: 'Prices', ranges },
    { name: '단가', ranges },
  ]);
});

test('an Excel file has the texts and addresses of links', async () => {
  const url = 'https://example.com/tile';
  const p = { body: { dataStream: 'Tile\r\n', customRanges: [{ properties: { url } }] } };
  const formula = `HYPERLINK("${url}","Tile")`;
  const linkTo = (address: string) => ({
    p: { body: { ...p.body, customRanges: [{ properties: { url: address } }] } },
  });
  // The bold run covers only the first two letters, so the text is split into "Ti" and "le" but
  // stays one link.
  const bold = { p: { body: { ...p.body, textRuns: [{ st: 0, ed: 2, ts: { bl: 1 } }] } } };
  // The last three addresses would damage the file or lead nowhere.
  const others = ['', '#gid=a&range=A1', `${url}?${'a'.repeat(2079)}`].map(linkTo);
  // The second cell has a HYPERLINK formula as well as the link. The formula must win, with the
  // text as its result.
  const cells = [{ v: 'Tile', p }, { f: `=${formula}`, p }, bold, ...others];
  const cellData = { 0: Object.fromEntries(cells.entries()) };
  const file = await sheetSnapshotToXlsx({ sheetOrder: ['a'], sheets: { a: { name: 'Materials', cellData } } });
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  // Where the address can't be used, the text must survive as a plain value.
  expect(['A1', 'B1', 'C1', 'D1', 'E1', 'F1'].map((cell) => workbook.worksheets[0]?.getCell(cell).value)).toEqual([
    { text: 'Tile', hyperlink: url },
    { formula, result: 'Tile' },
    {
      text: { richText: [expect.objectContaining({ text: 'Ti' }), expect.objectContaining({ text: 'le' })] },
      hyperlink: url,
    },
    'Tile',
    'Tile',
    'Tile',
  ]);
});

test('an Excel file opens with the first sheet that is not hidden', async () => {
  const sheets = { a: { name: 'Prices', hidden: 1 }, b: { name: 'Estimate' } };
  const file = await sheetSnapshotToXlsx({ sheetOrder: ['a', 'b'], sheets });
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  // Tabs count from 0, so 1 is the second sheet.
  expect(workbook.views[0]?.activeTab).toBe(1);
});

test('an Excel file with text that was copied from a PDF opens', async () => {
  // XML doesn't allow the character U+FFFE, and a file that contains it can't be read. It occurs
  // once in a plain value and once in rich text, because both have to lose it.
  const cellData = { 0: { 0: { v: 'AB\ufffe1234', t: 1 }, 1: { p: { body: { dataStream: 'Oak\ufffe\r\n' } } } } };
  const file = await sheetSnapshotToXlsx({ sheetOrder: ['a'], sheets: { a: { name: 'Materials', cellData } } });
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  expect(['A1', 'B1'].map((cell) => workbook.worksheets[0]?.getCell(cell).text)).toEqual(['AB1234', 'Oak']);
});
