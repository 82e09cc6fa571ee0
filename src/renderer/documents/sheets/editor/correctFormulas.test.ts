import { RegisterOtherFormulaService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { expect, test } from 'vitest';
import type { CellSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { calculateFormulas } from './calculateFormulas.ts';
import { whenCalculated } from './calculation.ts';
import { correctFormulas } from './correctFormulas.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

const ROWS = [
  ['Chair', 'Seats', 2, 100],
  ['Lamp', null, 3, 40],
  [null, 'Seats', 0, 7],
  ['1200*600', '=""', 4, 5],
  ['1200*1600', 'Desks', 4, 6],
  [`${'a'.repeat(40)}!`],
];

/** The results are those of Excel and LibreOffice. */
test('returns the same results as other spreadsheets', async () => {
  const results = {
    '=TRUNC(-5)': -5,
    '=TRUNC(-1234.567,2)': -1234.56,
    '=TRUNC(4.35*100)': 435,
    // An empty criterion is 0, but an empty text stands for cells without a value.
    '=SUMIF(B1:B5,Z9,D1:D5)': 0,
    '=SUMIF(C1:C5,Z9,D1:D5)': 7,
    '=SUMIFS(D1:D5,B1:B5,Z9)': 0,
    '=COUNTIFS(C1:C5,Z9)': 1,
    '=SUMIF(B1:B5,"",D1:D5)': 45,
    '=SUM(SUMIF(B1:B5,B1:B2,D1:D5))': 107,
    // The range of the sums is shorter than that of the criteria.
    '=SUMIF(B1:B5,"Desks",D1:D2)': 6,
    '=SUM(D1:D2)': 140,
    '=A4="1200*600"': true,
    '=A5="1200*600"': false,
    '=SUMPRODUCT((A1:A5="1200*600")*D1:D5)': 5,
    '=COUNTIF(A1:A5,"1200*")': 2,
    '=COUNTIF(A1:A5,"1200~*6??")': 1,
    '=COUNTIF(A1:A5,"<>*A*")': 3,
    // A regular expression would need years for these.
    [`=COUNTIF(A6,"${'*a'.repeat(20)}b")`]: 0,
    [`=XLOOKUP("${'*A'.repeat(20)}!",A6,A6,"-",2)`]: `${'a'.repeat(40)}!`,
    '=""=Z9': true,
    '=IFERROR(VLOOKUP("",A1:D5,4,FALSE),"-")': '-',
    '=IFERROR(MATCH(Z9&"",A1:A5,0),"-")': '-',
    '=MATCH("",B1:B5,0)': 4,
    '=IFERROR(HLOOKUP(Z9,A3:B5,2,FALSE),"-")': '-',
    '=TEXT(DATE(2026,1,3),"m/d (aaa)")': '1/3 (토)',
    '=TEXT(DATE(2026,1,3),"aaaa, ddd")': '토요일, 토',
    '=TEXT(DATE(2026,1,3),"ddd")': 'Sat',
    '=EDATE("2026-01-31",1)': 46_081,
    '="a ""b"" "&C1*1.10': 'a "b" 2.2',
  };
  const cellOf = (value: string | number | null): CellSnapshot =>
    String(value).startsWith('=') ? { f: String(value) } : { v: value };
  const cellData = Object.fromEntries(
    ROWS.map((row, index) => [index, Object.fromEntries(row.map((value, column) => [column, cellOf(value)]))]),
  );
  for (const [index, f] of Object.keys(results).entries()) cellData[10 + index] = { 5: { f } };
  const sheet = { id: 's', name: 's', rowCount: 99, columnCount: 30, cellData };
  const { sheets } = await calculateFormulas({ id: 'w', sheetOrder: ['s'], sheets: { s: sheet } });
  const calculated = Object.keys(results).map((formula, index) => {
    const { v, t } = sheets.s?.cellData?.[10 + index]?.[5] ?? {};
    return [formula, t === 3 ? v === 1 : v];
  });
  expect(Object.fromEntries(calculated)).toEqual(results);
});

test.each(['=$D2>AVERAGE($D$2:$D$4)', '=$D2=MAX($D$2:$D$4)', '=$D2>$D$5/3'])(
  'calculates amounts and totals in cells that are colored by %s',
  async (formula) => {
    let injector = null as unknown as Injector;
    const workbook = openEditedWorkbook(
      {
        Estimate: [
          ['Item', 'Quantity', 'Price', 'Amount'],
          ['Chair', 1, 100, '=B2*C2'],
          ['Lamp', 2, 100, '=B3*C3'],
          ['Desk', 3, 100, '=B4*C4'],
          [null, null, null, '=SUM(D2:D4)'],
        ],
      },
      (created) => {
        injector = created;
        correctFormulas(injector);
      },
    );
    const rules = injector.get(RegisterOtherFormulaService);
    const id = rules.registerFormulaWithRange('w', 'Estimate', formula, [workbook.cell(1, 0, 3, 3)]);
    const colored = async () => {
      await whenCalculated(injector);
      const { result } = rules.getFormulaValueSync('w', 'Estimate', id) ?? {};
      return [0, 1, 2].map((row) => result?.[row]?.[0]?.[0]?.[0]?.v === 1);
    };
    const amounts = () => [1, 2, 3, 4].map((row) => workbook.value(row, 3));
    expect(await colored()).toEqual([false, false, true]);
    workbook.write(1, 1, [[10]]);
    expect(await colored()).toEqual([true, false, false]);
    expect(amounts()).toEqual([1000, 200, 300, 1500]);
    workbook.close();
  },
);

test('numbers the rows and columns of colored cells like those of the tab', async () => {
  const workbook = openEditedWorkbook({ Estimate: [['Chair', 1]] }, correctFormulas);
  const rules = workbook.injector.get(RegisterOtherFormulaService);
  const ranges = [workbook.cell(3, 2, 4, 3), workbook.cell(8, 2)];
  const id = rules.registerFormulaWithRange('w', 'Estimate', '=ROW()*10+COLUMN()', ranges);
  await whenCalculated(workbook.injector);
  const { result } = rules.getFormulaValueSync('w', 'Estimate', id) ?? {};
  const valueAt = (row: number, column: number) => result?.[row]?.[column]?.[0]?.[0]?.v;
  expect([valueAt(0, 0), valueAt(0, 1), valueAt(1, 0), valueAt(5, 0)]).toEqual([43, 44, 53, 93]);
  workbook.close();
});
