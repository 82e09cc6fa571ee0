import ExcelJS from 'exceljs';
import { XMLValidator } from 'fast-xml-parser';
import { expect, test } from 'vitest';
import type { SheetSnapshot, WorkbookSnapshot } from '../../../src/shared/office/workbookSnapshot.ts';
import { excelFormulaText } from './excelFormulaText.ts';
import { partOf, partsOf } from './testParts.ts';
import { writeXlsx } from './xlsxWrite.ts';

const workbookOf = (sheet: Partial<SheetSnapshot>, styles: WorkbookSnapshot['styles'] = {}): WorkbookSnapshot => ({
  sheetOrder: ['gone', 'a'],
  sheets: { a: { name: 'A & B', ...sheet } },
  styles,
});
const write = (sheet: Partial<SheetSnapshot>, styles?: WorkbookSnapshot['styles']) =>
  writeXlsx({ title: 't', snapshot: workbookOf(sheet, styles) });
const sheetOf = (sheet: Partial<SheetSnapshot>) => partOf(write(sheet), 'xl/worksheets/sheet1.xml');

test('writes a file from which a spreadsheet program reads the same cells', async () => {
  const line = { cl: { rgb: '#00ff00' } };
  const styles = {
    head: { bl: 1, bg: { rgb: '#aabbcc' }, ht: 2, vt: 2, tb: 3, bd: { t: line } },
    won: { n: { pattern: '#,##0"원"' }, cl: { rgb: 'red' } },
  };
  const cellData = {
    0: { 0: { v: '항목 <1>', t: 1, s: 'head' }, 1: { v: '0012', t: 4 }, 2: { v: 'plain' } },
    1: { 0: { v: 1.5, s: 'won' }, 1: { f: '=IFS(A2>1,"IFS(")', v: 7 }, 2: { v: 0, t: 3 }, 3: { v: '2.5', t: 2 } },
  };
  const mergeData = [{ startRow: 3, startColumn: 0, endRow: 3, endColumn: 4 }];
  const columnData = { 1: { w: 72 }, 2: { w: 3 } };
  const file = write({ cellData, mergeData, columnData, freeze: { ySplit: 1 } }, styles);
  for (const xml of Object.values(partsOf(file))) expect(XMLValidator.validate(xml)).toBe(true);

  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  const sheet = workbook.getWorksheet('A & B');
  const valuesOf = (row: number) => [1, 2, 3, 4].map((column) => sheet?.getRow(row).getCell(column).value);
  expect(valuesOf(1)).toEqual(['항목 <1>', '0012', 'plain', null]);
  expect(valuesOf(2)).toEqual([1.5, { formula: '_xlfn.IFS(A2>1,"IFS(")' }, false, 2.5]);
  expect(sheet?.getCell('A1').style).toMatchObject({
    font: { bold: true, name: '맑은 고딕' },
    fill: { fgColor: { argb: 'FFAABBCC' } },
    alignment: { horizontal: 'center', vertical: 'middle', wrapText: true },
    border: { top: { style: 'thin', color: { argb: 'FF00FF00' } } },
  });
  expect(sheet?.getCell('A2').numFmt).toBe('#,##0"원"');
  expect(sheet?.getCell('E4').isMerged).toBe(true);
  expect([sheet?.getColumn(2).width, sheet?.getColumn(3).width]).toEqual([9.57, 1]);
  expect(sheet?.views[0]).toMatchObject({ state: 'frozen', ySplit: 1, topLeftCell: 'A2' });
  expect(write({ cellData }, styles)).toEqual(write({ cellData }, styles));
});

test('keeps filled-down formulas, and accepts cells with their own style object', () => {
  const cellData = {
    0: { 1: { f: '=A1*$C$1', si: 'x', v: 2, s: { bl: 1 } } },
    1: { 1: { si: 'x', v: 4, s: { bl: 1 } } },
  };
  const parts = partsOf(write({ cellData }));
  expect(parts['xl/worksheets/sheet1.xml']).toContain(
    '<row r="1"><c r="B1" s="1"><f>A1*$C$1</f></c></row><row r="2"><c r="B2" s="1"><f>A2*$C$1</f></c></row>',
  );
  expect(parts['xl/styles.xml']).toContain('<b/>');
});

test('writes the formats that Excel requires, and each text once', () => {
  const parts = partsOf(write({ cellData: { 0: { 0: { v: 'x', t: 1 }, 1: { v: 'x', t: 1 } } } }));
  const styles = parts['xl/styles.xml'] ?? '';
  expect(
    [...styles.matchAll(/<(fonts|fills|borders|cellXfs) count="(\d)"/g)].map(([, list, count]) => list + String(count)),
  ).toEqual(['fonts1', 'fills2', 'borders1', 'cellXfs1']);
  expect(parts['xl/sharedStrings.xml']).toContain('count="1" uniqueCount="1"');
  expect(parts['xl/worksheets/sheet1.xml']).toContain('<c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>0</v></c>');
});

test('uses the ids of built-in number formats, and ids from 164 for custom ones', () => {
  const patterns = ['0.00', 'yyyy', 'mm'];
  const styles = Object.fromEntries(patterns.map((pattern, index) => [`s${index}`, { n: { pattern } }]));
  const cells = Object.fromEntries(patterns.map((_, index) => [index, { v: 1, s: `s${index}` }]));
  const xml = partOf(write({ cellData: { 0: cells } }, styles), 'xl/styles.xml');
  expect(xml).toContain(
    '<numFmts count="2"><numFmt numFmtId="164" formatCode="yyyy"/><numFmt numFmtId="165" formatCode="mm"/>',
  );
  expect([...xml.matchAll(/<xf numFmtId="(\d+)"/g)].map(([, id]) => id)).toEqual(['0', '0', '2', '164', '165']);
});

test.each([
  [{ ySplit: 1 }, 'ySplit="1" topLeftCell="A2" activePane="bottomLeft"'],
  [{ xSplit: 2, ySplit: -1 }, 'xSplit="2" topLeftCell="C1" activePane="topRight"'],
  [{ xSplit: 2, ySplit: 1 }, 'xSplit="2" ySplit="1" topLeftCell="C2" activePane="bottomRight"'],
])('frozen %j', (freeze, pane) => {
  expect(sheetOf({ freeze })).toContain(`<pane ${pane} state="frozen"/>`);
});

test('ignores cells outside the largest possible sheet', () => {
  const range = { startRow: 0, startColumn: 0, endRow: 0, endColumn: 0 };
  const mergeData = [range, { ...range, endRow: -1 }, { ...range, endColumn: 702 }];
  const cells = { 0: { v: 1 }, x: { v: 2 }, 16384: { v: 3 }, '01': { v: 4 } };
  const xml = sheetOf({ cellData: { 1: cells, 1048576: cells, 5: {} }, mergeData });
  expect(xml).toContain('<dimension ref="A1:AAA2"/>');
  expect(xml).toContain('<sheetData><row r="2"><c r="A2"><v>1</v></c></row><row r="6"></row></sheetData>');
  expect(xml).toContain('<mergeCells count="1"><mergeCell ref="A1:AAA1"/></mergeCells>');
});

test('rejects a workbook without sheets', () => {
  expect(() => writeXlsx({ title: '', snapshot: { sheetOrder: ['x'], sheets: {} } })).toThrow('office_sheet_empty');
});

test.each([
  ['XLOOKUP(A1,B:B,C:C)', '_xlfn.XLOOKUP(A1,B:B,C:C)'],
  ['sort (A1:A9)+SUM(A1)', '_xlfn._xlws.sort (A1:A9)+SUM(A1)'],
  ['"IFS("&IFS(A1,"a""IFS(")', '"IFS("&_xlfn.IFS(A1,"a""IFS(")'],
  ["'IFS(1)'!A1+LET(a,1,a)", "'IFS(1)'!A1+_xlfn.LET(_xlpm.a,1,_xlpm.a)"],
  [
    'LET(합계,SUM(B1,2),b,"합계,",합계&b&합계!A1)+b',
    '_xlfn.LET(_xlpm.합계,SUM(B1,2),_xlpm.b,"합계,",_xlpm.합계&_xlpm.b&\'합계\'!A1)+b',
  ],
  [
    'LET(f,LAMBDA(x,y,x*y+MAX(x)),f(2,3))',
    '_xlfn.LET(_xlpm.f,_xlfn.LAMBDA(_xlpm.x,_xlpm.y,_xlpm.x*_xlpm.y+MAX(_xlpm.x)),_xlpm.f(2,3))',
  ],
  ['_xlfn.LET(_xlpm.a,1,_xlpm.a)', '_xlfn.LET(_xlpm.a,1,_xlpm.a)'],
  ['_xlfn.IFS(A1,1)', '_xlfn.IFS(A1,1)'],
  ['합계IFS(1)+NORM.S.DIST(1)', '합계IFS(1)+_xlfn.NORM.S.DIST(1)'],
  ['"IFS(', '"IFS('],
  ["B1!B1+1F!B1*'2 F'!C1+#REF!+2층!#REF!", "'B1'!B1+'1F'!B1*'2 F'!C1+#REF!+'2층'!#REF!"],
  ['IF(B1/Jan!B1=#DIV/0!,SUM(Jan:Dec!B5),1)', "IF(B1/'Jan'!B1=#DIV/0!,SUM('Jan:Dec'!B5),1)"],
  ['SUM(1F!$A$1:1F!B2,A1:1F!B2)', "SUM('1F'!$A$1:'1F'!B2,A1:'1F'!B2)"],
])('formula %s', (formula, written) => {
  expect(excelFormulaText(formula)).toBe(written);
});
