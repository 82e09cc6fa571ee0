import { IDefinedNamesService, SetDefinedNameMutation, SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import {
  BooleanNumber,
  type FUniver,
  type ICellData,
  ICommandService,
  type IWorksheetData,
  RANGE_TYPE,
  UndoCommand,
} from '@univerjs/presets';
import { expect, test } from 'vitest';
import { keepSortedReferences } from './sortedReferences.ts';
import { keepsResults } from './sortedResults.ts';
import { addSortMenu, sortedRows, sortTable } from './sortRows.ts';
import { openEditedWorkbook, openTestWorkbook, type Value } from './testWorkbook.ts';

const CONDITIONS = { isEditable: () => true, keepsResults };

const TABLE: (string | number | ICellData)[][] = [
  ['Estimate'],
  ['Item', 'Price', 'With tax'],
  ['Tile', 30, '=B3*2'],
  ['Lamp', 10, '=B4*2'],
  ['Hidden', 5, '=B5*2'],
  ['Chair', 20, '=B6*2'],
  ['Total', '=SUM(B3:B6)'],
];

function toCell(value: string | number | ICellData): ICellData {
  if (typeof value === 'object') return value;
  return typeof value === 'string' && value.startsWith('=') ? { f: value } : { v: value };
}

/** Sorts by the second column, and returns its values or formulas. */
async function sorted(mergeData: IWorksheetData['mergeData'], table = TABLE) {
  const cellData = Object.fromEntries(table.map((row, index) => [index, { ...row.map(toCell) }]));
  const { workbook, injector, close } = openTestWorkbook({ s: { cellData, mergeData, rowData: { 4: { hd: 1 } } } });
  const range = { startRow: 3, endRow: 3, startColumn: 1, endColumn: 1 };
  injector.get(SheetsSelectionsService).setSelections([{ range, primary: null, style: null }]);
  keepSortedReferences(injector);
  const problem = await sortTable(injector, false, CONDITIONS);
  const cells = workbook.getSheetBySheetId('s')?.getCellMatrix();
  const shown = table.map((_, row) =>
    [0, 1, 2].map((column) => cells?.getValue(row, column)?.f ?? cells?.getValue(row, column)?.v),
  );
  close();
  return { problem, items: shown.slice(2, 7) };
}

test('sorts the items with their formulas, but no headings, totals and hidden rows', async () => {
  const { problem, items } = await sorted([{ startRow: 0, endRow: 0, startColumn: 0, endColumn: 2 }]);
  expect(problem).toBeNull();
  expect(items).toEqual([
    ['Lamp', 10, '=B3*2'],
    ['Chair', 20, '=B4*2'],
    ['Hidden', 5, '=B5*2'],
    ['Tile', 30, '=B6*2'],
    ['Total', '=SUM(B3:B6)', undefined],
  ]);
});

test('sorts the last items although they use an exchange rate or a price list', async () => {
  const items = [
    ['Tile', 30, '=B3*$E$3'],
    ['Lamp', 10, '=B4*$E$3'],
    ['Hidden', 5, '=B5*$E$3'],
    ['Chair', 20, '=VLOOKUP(A6,$E$3:$F$5,2,0)'],
  ];
  const { items: rows } = await sorted([], [['Estimate'], ['Item', 'Price', 'In won'], ...items]);
  expect(rows.map(([name]) => name)).toEqual(['Lamp', 'Chair', 'Hidden', 'Tile']);
});

test('keeps references to a rate above the items and to the total below', async () => {
  const table = [
    ['Rate', 1_300],
    ['Item', 'Price', 'In won'],
    ['Tile', 30, '=B3*B1'],
    ['Lamp', 10, '=B4/B7'],
    ['Hidden', 5, '=B5*B1'],
    ['Chair', 20, '=B6*B1'],
    ['Total', '=SUM(B3:B6)'],
  ];
  const { items } = await sorted([], table);
  expect(items.map(([name, , formula]) => [name, formula])).toEqual([
    ['Lamp', '=B3/B7'],
    ['Chair', '=B4*B1'],
    ['Hidden', '=B5*B1'],
    ['Tile', '=B6*B1'],
    ['Total', undefined],
  ]);
});

test('sorts items with running totals', async () => {
  const items = [
    ['Tile', 30, '=SUM(B$3:B3)'],
    ['Lamp', 10, '=SUM(B$3:B4)'],
    ['Hidden', 5, '=SUM(B$3:B5)'],
    ['Chair', 20, '=SUM(B$3:B6)'],
  ];
  const { items: rows } = await sorted([], [['Estimate'], ['Item', 'Price', 'So far'], ...items]);
  expect(rows.map(([name]) => name)).toEqual(['Lamp', 'Chair', 'Hidden', 'Tile']);
  expect(rows.map(([, , total]) => total)).toEqual(items.map(([, , total]) => total));
});

test('keeps running totals in place if the first one has another formula', async () => {
  const items = [
    ['Tile', 30, '=B3'],
    ['Lamp', 10, '=C3+B4'],
    ['Hidden', 5, '=C4+B5'],
    ['Chair', 20, '=C5+B6'],
    ['Sum', '=SUM(B3:B6)'],
  ];
  const { items: rows } = await sorted([], [['Estimate'], ['Item', 'Price', 'So far'], ...items]);
  expect(rows.map(([name]) => name)).toEqual(['Lamp', 'Chair', 'Hidden', 'Tile', 'Sum']);
  expect(rows.map(([, , total]) => total)).toEqual(items.map(([, , total]) => total));
});

test('keeps running totals in place beside other columns, and a balance that was carried over in the first row', async () => {
  const items = [
    ['Carried over', '', 100, 'May'],
    ['Lamp', 10, '=C3+B4', 'hall'],
    ['Hidden', 5, '=C4+B5', 'hall'],
    ['Chair', 2, '=C5+B6', 'hall'],
  ];
  const { items: rows } = await sorted([], [['Estimate'], ['Item', 'Price', 'So far', 'Note'], ...items]);
  expect(rows.map(([name]) => name)).toEqual(['Carried over', 'Chair', 'Hidden', 'Lamp']);
  expect(rows.map(([, , total]) => total)).toEqual(items.map(([, , total]) => total));
});

/**
 * Sorts by the first column if there is no other, and returns the values or formulas of the same number of rows. `last` is the
 * last selected cell if there are several.
 */
async function sortedList(rows: Value[][], column = 0, last: readonly [row: number, column: number] = [1, column]) {
  const { cell, value, formula, injector, undo, close } = openEditedWorkbook({ s: rows }, keepSortedReferences);
  injector
    .get(SheetsSelectionsService)
    .setSelections([{ range: cell(1, column, ...last), primary: null, style: null }]);
  const shown = () => rows.map((cells, row) => cells.map((_, index) => formula(row, index) ?? value(row, index)));
  const problem = await sortTable(injector, false, CONDITIONS);
  const sorted = shown();
  if (!problem) undo();
  expect(shown()).toEqual(rows);
  close();
  return problem ?? sorted.slice(1);
}

test.each<
  [string, heading: Value[], items: Value[][], expected: Value[][] | string, column?: number, last?: [number, number]]
>([
  [
    'keeps the price of an item that has the same price as another one',
    ['Item', 'Qty', 'Price', 'Amount'],
    [
      ['Tile', 30, 42_000, '=B2*C2'],
      ['Grout', 10, 8_000, '=B3*C3'],
      ['Moulding', 5, '=$C$3*2', '=B4*C4'],
      ['Border tile', 12, '=C2', '=B5*C5'],
      ['Total', null, null, '=SUM(D2:D5)'],
      ['VAT', null, null, '=D6*0.1'],
    ],
    [
      ['Border tile', 12, '=C5', '=B2*C2'],
      ['Grout', 10, 8_000, '=B3*C3'],
      ['Moulding', 5, '=$C$3*2', '=B4*C4'],
      ['Tile', 30, 42_000, '=B5*C5'],
      ['Total', null, null, '=SUM(D2:D5)'],
      ['VAT', null, null, '=D6*0.1'],
    ],
  ],
  [
    'keeps the share of an item, and a total of single cells',
    ['Item', 'Price', 'Share'],
    [
      ['Tile', 30, '=B2/SUM(B2:B4)'],
      ['Lamp', 10, '=B3/SUM(B2:B4)'],
      ['Chair', 20, '=B4/SUM(B2:B4)'],
      ['Total', '=B2+B3+B4', null],
    ],
    [
      ['Chair', 20, '=B2/SUM(B2:B4)'],
      ['Lamp', 10, '=B3/SUM(B2:B4)'],
      ['Tile', 30, '=B4/SUM(B2:B4)'],
      ['Total', '=B4+B3+B2', null],
    ],
  ],
  [
    'closes the gap that an inserted row has left in a running balance',
    ['Day', 'In', 'Balance'],
    [
      [4, 100, '=B2'],
      [3, 200, '=C2+B3'],
      [1, 400, '=C3+B4'],
      [2, 800, '=C3+B5'],
      [5, 1_600, '=C5+B6'],
      ['Now', null, '=C6'],
    ],
    [
      [1, 400, '=B2'],
      [2, 800, '=C2+B3'],
      [3, 200, '=C3+B4'],
      [4, 100, '=C4+B5'],
      [5, 1_600, '=C5+B6'],
      ['Now', null, '=C6'],
    ],
  ],
  [
    'continues a running balance in a new row that has none yet',
    ['Day', 'In', 'Balance'],
    [
      [1, 100, '=B2'],
      [3, 200, '=C2+B3'],
      [4, 400, '=C3+B4'],
      [2, 800, null],
    ],
    [
      [1, 100, '=B2'],
      [2, 800, '=C2+B3'],
      [3, 200, '=C3+B4'],
      [4, 400, '=C4+B5'],
    ],
  ],
  [
    'begins a running balance with a new first row',
    ['Day', 'In', 'Balance'],
    [
      [3, 800, null],
      [2, 100, '=B3'],
      [1, 200, '=C3+B4'],
      [4, 400, '=C4+B5'],
    ],
    [
      [1, 200, '=B2'],
      [2, 100, '=C2+B3'],
      [3, 800, '=C3+B4'],
      [4, 400, '=C4+B5'],
    ],
  ],
  [
    'moves payments with their formulas below an opening balance',
    ['Day', 'Amount', 'Balance'],
    [
      [0, null, 1_000],
      [3, 200, '=C2+B3'],
      [1, 400, '=C3-B4'],
      [2, 800, '=C4+B5'],
    ],
    [
      [0, null, 1_000],
      [1, 400, '=C2-B3'],
      [2, 800, '=C3+B4'],
      [3, 200, '=C4+B5'],
    ],
  ],
  [
    'refuses to exchange the first row of a balance with different formulas',
    ['Day', 'Amount', 'Balance'],
    [
      [3, 200, '=B2'],
      [1, 400, '=C2-B3'],
      [2, 800, '=C3+B4'],
    ],
    'dependsOnOrder',
  ],
  [
    'refuses to overwrite a typed balance',
    ['Day', 'Amount', 'Balance'],
    [
      [3, 200, '=B2'],
      [1, 400, '=C2+B3'],
      [2, 800, '=C3+B4'],
      [5, 100, 5_000],
      [4, 100, '=C5+B6'],
    ],
    'dependsOnOrder',
  ],
  [
    'refuses to sort averages of the last items',
    ['Day', 'Amount', 'Average'],
    [
      [3, 200, null],
      [1, 400, '=AVERAGE(B2:B3)'],
      [2, 800, '=AVERAGE(B3:B4)'],
    ],
    'dependsOnOrder',
  ],
  [
    'refuses to sort by a running balance',
    ['Day', 'Amount', 'Balance'],
    [
      [3, 200, '=B2'],
      [1, -400, '=C2+B3'],
      [2, 800, '=C3+B4'],
    ],
    'byBalance',
    2,
  ],
  [
    'keeps the dates of tasks that begin after another one',
    ['Task', 'Days', 'Start', 'End'],
    [
      ['Tiles', 3, 46_000, '=C2+B2-1'],
      ['Paint', 2, '=D2+1', '=C3+B3-1'],
      ['Floor', 4, '=D3+1', '=C4+B4-1'],
    ],
    [
      ['Floor', 4, '=D3+1', '=C2+B2-1'],
      ['Paint', 2, '=D4+1', '=C3+B3-1'],
      ['Tiles', 3, 46_000, '=C4+B4-1'],
    ],
  ],
  [
    'begins a running balance with the budget above the heading',
    ['Budget', null, 10_000],
    [
      ['Day', 'Out', 'Rest'],
      [3, 300, '=C1-B3'],
      [1, 500, '=C3-B4'],
      [2, 200, '=C4-B5'],
    ],
    [
      ['Day', 'Out', 'Rest'],
      [1, 500, '=C1-B3'],
      [2, 200, '=C3-B4'],
      [3, 300, '=C4-B5'],
    ],
  ],
  [
    'refuses to sort a balance that begins with two typed amounts',
    ['Day', 'In', 'Balance'],
    [
      [0, null, 1_000],
      [4, 300, 1_300],
      [1, 500, '=C3+B4'],
      [2, 200, '=C4+B5'],
    ],
    'dependsOnOrder',
  ],
  [
    'keeps the current balance beside the list, and the warning beside each balance',
    ['Day', 'In', 'Balance', 'Warning', null, '=C4'],
    [
      [3, -300, '=B2', '=C2<0', null, null],
      [1, 500, '=C2+B3', '=C3<0', null, null],
      [2, -100, '=C3+B4', '=C4<0', null, null],
    ],
    [
      [1, 500, '=B2', '=C2<0', null, null],
      [2, -100, '=C2+B3', '=C3<0', null, null],
      [3, -300, '=C3+B4', '=C4<0', null, null],
    ],
  ],
  [
    'moves the costs and margins beside an estimate with its items',
    ['Item', 'Price', null, 'Cost', 'Margin'],
    [
      ['Tile', 400, null, 300, '=B2-D2'],
      ['Lamp', 350, null, 200, '=B3-D3'],
      ['Chair', 600, null, 500, '=B4-D4'],
    ],
    [
      ['Lamp', 350, null, 200, '=B2-D2'],
      ['Tile', 400, null, 300, '=B3-D3'],
      ['Chair', 600, null, 500, '=B4-D4'],
    ],
    3,
  ],
  [
    'recognizes balances and margins that contain the name of their own tab',
    ['Day', 'In', 'Balance', null, 'Fee', 'Rest', 'Warning'],
    [
      [3, -300, '=s!B2', null, 5, '=s!B2-s!E2', '=s!C2<0'],
      [1, 500, '=s!C2+B3', null, 7, '=s!B3-s!E3', '=s!C3<0'],
      [2, -100, '=s!C3+s!B4', null, 9, '=s!B4-s!E4', '=s!C4<0'],
    ],
    [
      [1, 500, '=B2', null, 7, '=s!B2-s!E2', '=s!C2<0'],
      [2, -100, '=C2+B3', null, 9, '=s!B3-s!E3', '=s!C3<0'],
      [3, -300, '=C3+B4', null, 5, '=s!B4-s!E4', '=s!C4<0'],
    ],
  ],
  [
    'refuses to sort selected cells without the quantities on their left',
    ['Item', 'Quantity', 'Price', 'Amount'],
    [
      ['Tile', 3, 400, '=B2*C2'],
      ['Lamp', 2, 350, '=B3*C3'],
      ['Chair', 5, 600, '=B4*C4'],
    ],
    'dependsOnOrder',
    2,
    [3, 3],
  ],
  [
    'keeps an exchange rate that is beside the first item',
    ['Item', 'Dollars', 'Won', null, 'Rate'],
    [
      ['Tile', 3, '=B2*E2', null, 1_300],
      ['Lamp', 2, '=B3*E2', null, null],
      ['Chair', 5, '=B4*E2', null, null],
    ],
    [
      ['Chair', 5, '=B2*E2', null, 1_300],
      ['Lamp', 2, '=B3*E2', null, null],
      ['Tile', 3, '=B4*E2', null, null],
    ],
  ],
  [
    'refuses to move an item away from its margin beside the list',
    ['Item', 'Price', null, 'Cost', 'Margin'],
    [
      ['Tile', 400, null, 300, '=B2-D2'],
      ['Lamp', 350, null, null, null],
      ['Chair', 600, null, null, null],
    ],
    'besideGap',
  ],
  [
    'refuses to sort items whose prices are found with the numbers of their rows',
    ['No.', 'Item', 'Price', null, 'Prices'],
    [
      ['=ROW()-1', 'Tile', '=INDEX(E$2:E$4,A2)', null, 300],
      ['=ROW()-1', 'Lamp', '=INDEX(E$2:E$4,A3)', null, 200],
      ['=ROW()-1', 'Chair', '=INDEX(E$2:E$4,A4)', null, 500],
    ],
    'dependsOnOrder',
    1,
  ],
  [
    'refuses to change the result of a lookup above the list',
    ['Item', 'Price', null, '=OFFSET(B1,1,0)'],
    [
      ['Tile', 300],
      ['Lamp', 250],
    ],
    'dependsOnOrder',
  ],
  [
    'keeps a second heading row with units in place',
    ['Item', 'Qty', 'Price', 'Amount'],
    [
      [null, '(m²)', '(won/m²)', '(won)'],
      ['Tile', 30, 42_000, '=B3*C3'],
      ['Lamp', 10, 8_000, '=B4*C4'],
      ['Total', null, null, '=SUM(D3:D4)'],
    ],
    [
      [null, '(m²)', '(won/m²)', '(won)'],
      ['Lamp', 10, 8_000, '=B3*C3'],
      ['Tile', 30, 42_000, '=B4*C4'],
      ['Total', null, null, '=SUM(D3:D4)'],
    ],
    1,
  ],
  [
    'keeps years above a heading in place',
    ['Work', 2026, 2026, 2027],
    [
      ['Room', 'Budget', 'Cost', 'Budget'],
      ['Kitchen', 30, 28, 5],
      ['Bath', 10, 12, 4],
    ],
    [
      ['Room', 'Budget', 'Cost', 'Budget'],
      ['Bath', 10, 12, 4],
      ['Kitchen', 30, 28, 5],
    ],
  ],
  [
    'recognizes what a total leaves out as a heading',
    ['Item', 'Price'],
    [
      ['(name)', '(won)'],
      ['Tile', 300],
      ['Lamp', 250],
      ['Total', '=SUM(B3:B4)'],
    ],
    [
      ['(name)', '(won)'],
      ['Lamp', 250],
      ['Tile', 300],
      ['Total', '=SUM(B3:B4)'],
    ],
  ],
  [
    'keeps the heading above an item whose price is unknown',
    ['Item', 'Price'],
    [
      ['Tile', 'TBD'],
      ['Lamp', 250],
      ['Chair', 70],
    ],
    [
      ['Chair', 70],
      ['Lamp', 250],
      ['Tile', 'TBD'],
    ],
  ],
  [
    'refuses to mix items that two totals add up',
    ['Item', 'Price'],
    [
      ['Tile', 300],
      ['Sink', 250],
      ['Chair', 70],
      ['Lamp', 10],
      ['Bath', '=SUM(B2:B3)'],
      ['Hall', '=SUM(B4:B5)'],
    ],
    'dependsOnOrder',
  ],
  [
    'keeps numbers that are calculated with the row',
    ['No.', 'Item'],
    [
      ['=ROW(A1)', 'Tile'],
      ['=ROW(A2)', 'Lamp'],
      ['=ROW(A3)', 'Chair'],
    ],
    [
      ['=ROW(A1)', 'Chair'],
      ['=ROW(A2)', 'Lamp'],
      ['=ROW(A3)', 'Tile'],
    ],
    1,
  ],
  [
    'keeps subtotals of single cells in place',
    ['Item', 'Price'],
    [
      ['Tile', 300],
      ['Lamp', 250],
      ['Subtotal', '=B2+B3'],
      ['Rounding', -50],
      ['Total', '=B4+B5'],
    ],
    [
      ['Lamp', 250],
      ['Tile', 300],
      ['Subtotal', '=B3+B2'],
      ['Rounding', -50],
      ['Total', '=B4+B5'],
    ],
  ],
  [
    'keeps subtotals in place that were copied as plain amounts, also rounded ones',
    ['Item', 'Price'],
    [
      ['Tile', 300],
      ['Lamp', 250],
      ['소계', 550],
      ['Door', 70],
      ['Chair', 10],
      ['가구 소계', 81],
      ['합계', 630],
    ],
    [
      ['Lamp', 250],
      ['Tile', 300],
      ['소계', 550],
      ['Door', 70],
      ['Chair', 10],
      ['가구 소계', 81],
      ['합계', 630],
    ],
  ],
  [
    'moves the amounts behind an empty column with their items',
    ['Item', 'Vendor', null, 'Amount'],
    [
      ['Tile', 'Kim', null, 300],
      ['Lamp', 'Lee', null, 250],
      ['Door', 'Park', null, null],
      ['Chair', 'Choi', null, 70],
      ['합계', null, null, 620],
    ],
    [
      ['Chair', 'Choi', null, 70],
      ['Lamp', 'Lee', null, 250],
      ['Tile', 'Kim', null, 300],
      ['Door', 'Park', null, null],
      ['합계', null, null, 620],
    ],
    3,
  ],
  [
    'moves the names before an empty column with the vendors and amounts of a common total',
    ['Item', null, 'Vendor', 'Amount', null, 'Paid'],
    [
      ['Tile', null, 'Kim', 300, null, 100],
      ['Chair', null, 'Choi', 70, null, 70],
      ['합계', null, null, '=SUM(D2:D3)', null, null],
    ],
    [
      ['Chair', null, 'Choi', 70, null, 70],
      ['Tile', null, 'Kim', 300, null, 100],
      ['합계', null, null, '=SUM(D2:D3)', null, null],
    ],
  ],
  [
    'moves the amounts behind an empty column if all cells before it are selected',
    [],
    [
      ['Tile', 'Kim', null, 300],
      ['Chair', 'Choi', null, 70],
    ],
    [
      ['Chair', 'Choi', null, 70],
      ['Tile', 'Kim', null, 300],
    ],
    0,
    [2, 1],
  ],
  [
    'sorts one of two tables with the same heading',
    ['품명', '금액', null, '품명', '금액'],
    [
      ['Tile', 300, null, 'Sofa', 20],
      ['Chair', 70, null, 'Bed', 10],
    ],
    [
      ['Chair', 70, null, 'Sofa', 20],
      ['Tile', 300, null, 'Bed', 10],
    ],
  ],
  [
    'sorts a table beside one that begins in another row',
    ['Item', 'Amount'],
    [
      ['Tile', 300, null, 'Supplier', 'Paid'],
      ['Chair', 70, null, 'Kim', 20],
      ['Door', 90, null, 'Choi', 10],
    ],
    [
      ['Chair', 70, null, 'Supplier', 'Paid'],
      ['Door', 90, null, 'Kim', 20],
      ['Tile', 300, null, 'Choi', 10],
    ],
  ],
  [
    'refuses to sort cells that may belong to those behind an empty column',
    ['Item', 'Count', null, 'Vendor', 'Amount'],
    [
      ['Tile', 3, null, 'Kim', 300],
      ['Chair', 2, null, 'Choi', 70],
    ],
    'besideGap',
  ],
  [
    'sorts selected items without cells that may belong to them',
    ['Item', 'Count', null, 'Vendor', 'Amount'],
    [
      ['Tile', 3, null, 'Kim', 300],
      ['Chair', 2, null, 'Choi', 70],
    ],
    [
      ['Chair', 2, null, 'Kim', 300],
      ['Tile', 3, null, 'Choi', 70],
    ],
    0,
    [2, 1],
  ],
  [
    'keeps a heading below the total of the whole table in place',
    ['Total', '=SUM(B3:B5)'],
    [
      ['Item', 'Price'],
      ['Tile', 300],
      ['Lamp', 250],
      ['Chair', 70],
    ],
    [
      ['Item', 'Price'],
      ['Chair', 70],
      ['Lamp', 250],
      ['Tile', 300],
    ],
  ],
])('%s', async (_name, heading, items, expected, column, last) => {
  expect(await sortedList([heading, ...items], column, last)).toEqual(expected);
});

test('shows a new running balance in the format of the others', async () => {
  const amount = (f: string): ICellData => ({ f, s: { n: { pattern: '#,##0' } } });
  const items = [
    [1, 2_000, amount('=B4')],
    [3, 4_000, amount('=C4+B5')],
    [4, 5_000, amount('=C5+B6')],
    [2, 3_000],
  ];
  const cellData = Object.fromEntries(
    [['Day', 'In', 'Balance'], ...items].map((row, index) => [index + 2, { ...row.map(toCell) }]),
  );
  const { workbook, injector, commands, close } = openTestWorkbook({ s: { cellData } });
  keepSortedReferences(injector);
  const range = { startRow: 3, endRow: 3, startColumn: 0, endColumn: 0 };
  injector.get(SheetsSelectionsService).setSelections([{ range, primary: null, style: null }]);
  const patterns = () =>
    [3, 4, 5, 6].map((row) => workbook.getSheetBySheetId('s')?.getComposedCellStyle(row, 2).n?.pattern ?? null);
  const before = patterns();
  await sortTable(injector, false, CONDITIONS);
  expect(patterns()).toEqual(['#,##0', '#,##0', '#,##0', '#,##0']);
  commands.syncExecuteCommand(UndoCommand.id);
  expect(patterns()).toEqual(before);
  close();
});

test('keeps formulas in other places on the item that they read', async () => {
  const tabs = {
    s: [
      ['Item', 'Price', null, '=B2'],
      ['Tile', 30, null, '=B3'],
      ['Lamp', 10, null, '=B2+B3'],
    ],
    Summary: [['=s!B2', '=SUM(s!B2:B3)', '=Tile', '=SUM(s!B2:C2)']],
  };
  const { cell, formula, injector, undo, close } = openEditedWorkbook(tabs, keepSortedReferences);
  const name = { unitId: 'w', id: 'n', name: 'Tile', formulaOrRefString: 's!$B$2' };
  injector.get(ICommandService).syncExecuteCommand(SetDefinedNameMutation.id, name);
  const tile = () => injector.get(IDefinedNamesService).getValueById('w', 'n')?.formulaOrRefString;
  injector.get(SheetsSelectionsService).setSelections([{ range: cell(1), primary: null, style: null }]);
  await sortTable(injector, false, CONDITIONS);
  const summary = () => [0, 1, 3].map((column) => formula(0, column, 'Summary'));
  expect([formula(0, 3), ...summary(), tile()]).toEqual(['=B3', '=s!B3', '=SUM(s!B2:B3)', '=SUM(s!B3:C3)', 's!$B$3']);
  undo();
  expect([formula(0, 3), formula(0, 0, 'Summary'), tile()]).toEqual(['=B2', '=s!B2', 's!$B$2']);
  close();
});

test('keeps the numbers of the rows in place', async () => {
  const table = [
    ['No.', 'Item'],
    [{ f: '=COUNTA(B$4:B4)', v: 1 }, 'Tile'],
    ['=A4+1', 'Hidden'],
    ['=IF(B6="","",A5+1)', 'Lamp'],
    ['=MAX(A$4:A6)+1', 'Chair'],
  ];
  const { items } = await sorted([], [['Estimate'], [], ...table]);
  expect(items.map(([number, name]) => [number, name])).toEqual([
    ['No.', 'Item'],
    ['=COUNTA(B$4:B4)', 'Chair'],
    ['=A4+1', 'Hidden'],
    ['=IF(B6="","",A5+1)', 'Lamp'],
    ['=MAX(A$4:A6)+1', 'Tile'],
  ]);
});

test('sorts cells with several lines by their text', async () => {
  const lines = { p: { id: 'd', documentStyle: {}, body: { dataStream: 'Matte\rwhite\r\n' } } };
  const table = [
    ['Item', 'Finish', 'Price'],
    ['Tile', 'Oiled', 1],
    ['Hidden'],
    ['Lamp', lines, 2],
    ['Chair', 'Brass', 3],
  ];
  const { items } = await sorted([], [['Estimate'], [], ...table]);
  expect(items.map(([name]) => name)).toEqual(['Item', 'Chair', 'Hidden', 'Lamp', 'Tile']);
});

test('keeps a title and a heading above an item without a price', async () => {
  const table = [['Estimate'], ['Kim'], ['Item', 'Price'], ['Tile'], ['Hidden', 5], ['Lamp', 10], ['Chair', 7]];
  const { items } = await sorted([], table);
  expect(items.map(([name]) => name)).toEqual(['Item', 'Chair', 'Hidden', 'Lamp', 'Tile']);
});

test('keeps the heading of a list without numbers in place', async () => {
  const table = [
    ['Name', 'City'],
    ['Park', 'Seoul'],
    ['Hong', 'Ulsan'],
    ['Hidden'],
    ['Choi', 'Jeju'],
    ['Kim', 'Busan'],
  ];
  const { items } = await sorted([], [['Contacts'], ...table]);
  expect(items.map(([name]) => name)).toEqual(['Kim', 'Choi', 'Hidden', 'Park', 'Hong']);
});

const dateCell = (v: number): ICellData => ({ v, s: { n: { pattern: 'yyyy-mm-dd' } } });

test.each([
  ['keeps a heading with years in place', ['Item', 2026, 2027], ['Item', 'Chair', 'Hidden', 'Lamp', 'Tile']],
  ['keeps a heading with months in place', ['Item', 1, 2, 3], ['Item', 'Chair', 'Hidden', 'Lamp', 'Tile']],
  [
    'keeps a heading with dates in place',
    ['Item', dateCell(46_023), dateCell(46_054)],
    ['Item', 'Chair', 'Hidden', 'Lamp', 'Tile'],
  ],
  ['sorts an item with two quantities', ['Desk', 11, 12], ['Chair', 'Desk', 'Hidden', 'Lamp', 'Tile']],
  ['sorts an item with two prices', ['Desk', 2000, 2500], ['Chair', 'Lamp', 'Hidden', 'Tile', 'Desk']],
])('%s', async (_name, first, expected) => {
  const table = [first, ['Tile', 30, 40], ['Hidden', 5, 6], ['Lamp', 20, 30], ['Chair', 10, 20]];
  const { items } = await sorted([], [['Estimate'], [], ...table]);
  expect(items.map(([name]) => name)).toEqual(expected);
});

test('keeps two bold heading rows in place', async () => {
  const bold = (v: string): ICellData => ({ v, s: { bl: BooleanNumber.TRUE } });
  const headings = [
    [bold('Item'), bold('Price')],
    [bold('and room'), bold('in won')],
  ];
  const items = [
    ['Tile', 30],
    ['Lamp', 10],
    ['Hidden', 5],
    ['Chair', 20],
  ];
  const { items: shown } = await sorted([], [...headings, ...items]);
  expect(shown.map(([name]) => name)).toEqual(['Lamp', 'Chair', 'Hidden', 'Tile']);
});

test('keeps days below their weekdays in place', async () => {
  const table = [
    ['Hours', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri'],
    ['Day', 4, 5, 6, 7, 8],
    ['Park', 9, 8, 8, 8, 8],
    ['Hidden', 1, 1, 1, 1, 1],
    ['Kim', 2, 8, 8, 8, 8],
    ['Choi', 3, 8, 8, 8, 8],
  ];
  const { items } = await sorted([], [['Estimate'], ...table]);
  expect(items.map(([name]) => name)).toEqual(['Day', 'Kim', 'Hidden', 'Choi', 'Park']);
});

test('sorts a task with dates, but without costs', async () => {
  const tasks = [
    ['Paint', dateCell(46_050), dateCell(46_060)],
    ['Tile', dateCell(46_040), dateCell(46_045), 30],
    ['Hidden', dateCell(46_000), dateCell(46_001), 5],
    ['Floor', dateCell(46_030), dateCell(46_035), 20],
  ];
  const { items } = await sorted([], [['Schedule'], [], ...tasks]);
  expect(items.map(([name]) => name)).toEqual(['Floor', 'Tile', 'Hidden', 'Paint']);
});

test.each([
  '=SUM(B2:B2)',
  // The editor writes this after other items were deleted.
  '=SUM(B2)',
])('sorts only the section of the selected cell in a table with the subtotal %s', async (subtotal) => {
  const first = [
    ['Item', 'Price'],
    ['Tile', 30],
    ['Sum', subtotal],
  ];
  const second = [
    ['Lamp', 20],
    ['Hidden', 5],
    ['Chair', 7],
    ['Sum', '=SUM(B4:B6)'],
    ['Total', '=B3+B7'],
  ];
  const { items } = await sorted([], [...first, ...second]);
  expect(items.map(([name]) => name)).toEqual(['Sum', 'Chair', 'Hidden', 'Lamp', 'Sum']);
});

test.each([
  [
    ['합 계', 7],
    ['Lamp', 'Tile', 'Hidden', '합 계'],
  ],
  [
    ['소계', 7, 'VAT (10%)', 0.7, '합계', 7.7],
    ['Lamp', 'Tile', 'Hidden', '소계', 'VAT (10%)'],
  ],
  [
    ['VAT', 0.7, 'Total', 7.7],
    ['Lamp', 'Tile', 'Hidden', 'VAT', 'Total'],
  ],
  // This tax is an item like the others.
  [
    ['Tax', 8],
    ['Lamp', 'Tax', 'Hidden', 'Tile'],
  ],
])('keeps totals in place that were copied as plain amounts: %j', async (totals, expected) => {
  const rows = totals.flatMap((name, index) => (index % 2 === 0 ? [[name, totals[index + 1] ?? '']] : []));
  const items = [
    ['Tile', 30],
    ['Lamp', -28],
    ['Hidden', 5],
  ];
  const { items: shown } = await sorted([], [['Estimate'], ['Item', 'Price'], ...items, ...rows]);
  expect(shown.map(([name]) => name)).toEqual(expected);
});

test('sorts the section below the selected subtotal if subtotals are above their items', async () => {
  const table = [
    ['Item', 'Price'],
    ['Bath', '=SUM(B3:B3)'],
    ['Sink', 10],
    ['Kitchen', '=SUM(B5:B8)'],
    ['Hidden', 5],
    ['Tile', 30],
    ['Lamp', 20],
    ['Chair', 7],
  ];
  const { items } = await sorted([], table);
  expect(items.map(([name]) => name)).toEqual(['Sink', 'Kitchen', 'Hidden', 'Chair', 'Lamp']);
});

test('sorts a first item with fewer cells than the next one if there is no heading', async () => {
  const table = [
    ['Tile', 30],
    ['Lamp', 10, 'Brass'],
    ['Sofa', 25, 'Grey'],
    ['Chair', 20, 'Oak'],
    ['Hidden', 5],
  ];
  const { items } = await sorted([], [...table, ['Desk', 15, 'Oak']]);
  expect(items.map(([name]) => name)).toEqual(['Chair', 'Sofa', 'Hidden', 'Tile']);
});

test('keeps the title of a section in place although it contains the area of the room', async () => {
  const table = [
    ['Item', 'Count', 'Price'],
    ['Sink', 1, 10],
    ['Sum', '', '=SUM(C2:C2)'],
    ['Bedroom', 12.5],
    ['Hidden', 1, 5],
    ['Table', 3, 50],
    ['Bed', 2, 40],
    ['Sum', '', '=SUM(C5:C7)'],
  ];
  const { items } = await sorted([], table);
  expect(items.map(([name]) => name)).toEqual(['Sum', 'Bedroom', 'Hidden', 'Bed', 'Table']);
});

test('accepts a section with a single item', async () => {
  const table = [
    ['Item', 'Price'],
    ['Tile', 30],
    ['Sum', '=SUM(B2:B2)'],
    ['Lamp', 20],
    ['Sum', '=SUM(B4:B4)'],
  ];
  expect((await sorted([], table)).problem).toBeNull();
});

test('refuses to sort merged cells', async () => {
  expect((await sorted([{ startRow: 2, endRow: 3, startColumn: 0, endColumn: 0 }])).problem).toBe('mergedCells');
});

test('sorts numbers before texts, with empty cells last in both directions', () => {
  const values = ['A-10', null, 30, 'A-9', 4, '', '가구'];
  const valuesIn = (isDescending: boolean) =>
    sortedRows([...values.keys()], (row) => values[row], isDescending).map((row) => values[row]);
  expect(valuesIn(false)).toEqual([4, 30, '가구', 'A-9', 'A-10', null, '']);
  expect(valuesIn(true)).toEqual(['A-10', 'A-9', '가구', 30, 4, null, '']);
});

test('selects the sorted section of a column, so that users see that the next one is unsorted', async () => {
  const rows = [
    ['Chair', 30],
    ['Lamp', 10],
    [null, null],
    ['Tile', 20],
    ['Door', 5],
  ];
  const { cell, value, close, injector } = openEditedWorkbook({ s: rows }, () => {});
  const range = { ...cell(0, 1, 199, 1), rangeType: RANGE_TYPE.COLUMN };
  const selections = injector.get(SheetsSelectionsService);
  selections.setSelections([{ range, primary: null, style: null }]);
  await sortTable(injector, false, CONDITIONS);
  expect([0, 1, 3, 4].map((row) => value(row, 1))).toEqual([10, 30, 20, 5]);
  expect(selections.getCurrentLastSelection()).toMatchObject({ range: cell(0, 0, 1, 1), primary: { actualColumn: 1 } });
  close();
});

test('sorts whole rows by the header of a column behind an empty one', async () => {
  const rows = [
    ['Item', 'Price', null, 'Cost', 'Margin'],
    ['Tile', 400, null, 300, '=B2-D2'],
    ['Lamp', 350, null, 200, '=B3-D3'],
  ];
  const { cell, value, close, injector } = openEditedWorkbook({ s: rows }, () => {});
  const range = { ...cell(0, 3, 199, 3), rangeType: RANGE_TYPE.COLUMN };
  injector.get(SheetsSelectionsService).setSelections([{ range, primary: null, style: null }]);
  await sortTable(injector, false, CONDITIONS);
  expect([value(1, 0), value(1, 3)]).toEqual(['Lamp', 200]);
  close();
});

test('sorts a selected table by the clicked column, without the total of a named list', async () => {
  const rows = [
    ['Item', 'Price'],
    ['Chair', 30],
    ['Tile', -20],
    ['Lamp', 10],
    ['All', '=SUM(Prices)'],
  ];
  const { cell, value, formula, close, injector } = openEditedWorkbook({ s: rows }, () => {});
  const name = { unitId: 'w', id: 'n', name: 'Prices', formulaOrRefString: 's!$B$2:$B$4' };
  injector.get(ICommandService).syncExecuteCommand(SetDefinedNameMutation.id, name);
  const selected = { range: cell(0, 0, 4, 1), primary: null, style: null };
  injector.get(SheetsSelectionsService).setSelections([selected]);
  await sortTable(injector, true, CONDITIONS, { row: 2, column: 1 });
  expect([0, 1, 2, 3].map((row) => value(row))).toEqual(['Item', 'Chair', 'Lamp', 'Tile']);
  expect(formula(4, 1)).toBe('=SUM(Prices)');
  close();
});

test.each([
  ['notCalculated', false],
  ['closed', true],
])('names the reason if the results could not be checked: %s', async (problem, isLeaving) => {
  const rows = [
    ['Item', 'Price'],
    ['Tile', 30],
    ['Lamp', '=2*5'],
  ];
  const { cell, close, injector } = openEditedWorkbook({ s: rows }, () => {});
  injector.get(SheetsSelectionsService).setSelections([{ range: cell(1, 1), primary: null, style: null }]);
  const keepsResults = async () => {
    if (isLeaving) close();
    return null;
  };
  expect(await sortTable(injector, false, { isEditable: () => true, keepsResults })).toBe(problem);
  close();
});

test('exports can wait for a sorting that is still being checked', async () => {
  const rows = [
    ['Item', 'Price', 'With tax'],
    ['Tile', 30, '=B2*1.1'],
    ['Lamp', 10, '=B3*1.1'],
  ];
  const { cell, value, close, injector } = openEditedWorkbook({ s: rows }, () => {});
  injector.get(SheetsSelectionsService).setSelections([{ range: cell(1, 1), primary: null, style: null }]);
  const actions: (() => void)[] = [];
  const createMenu = ({ action }: { action: () => void }) => {
    actions.push(action);
    return { appendTo() {} };
  };
  const { promise: isKept, resolve: endCheck } = Promise.withResolvers<boolean>();
  const whenSorted = addSortMenu({ Event: {}, addEvent() {}, createMenu } as unknown as FUniver, injector, {
    texts: { ascending: '', descending: '', running: '' },
    isEditable: () => true,
    keepsResults: () => isKept,
    onRefused() {},
  });
  actions[0]?.();
  const exported = whenSorted().then(() => value(1));
  endCheck(true);
  expect(await exported).toBe('Lamp');
  close();
});
