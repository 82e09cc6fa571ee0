import {
  IEditorBridgeService,
  IEditorService,
  IMenuManagerService,
  InsertFunctionCommand,
  InsertFunctionOperation,
  IShortcutService,
  SetCellEditVisibleOperation,
  SetDefinedNameMutation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type IRange } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { whenCalculated } from './calculation.ts';
import { correctInsertedFunctions } from './insertedFunctions.ts';
import { openEditedWorkbook, type Value } from './testWorkbook.ts';

const below: [number, number] = [4, 1];

const PASTED_QUOTE: Value[][] = [
  ['소파', 1_000],
  ['침대', 4_000],
  ['공급가액', 5_000],
  ['부가세', 500],
  ['합계', 5_500],
];

test.each<[string, Value[][], [row: number, column: number], string]>([
  [
    'a year above',
    [
      ['Cost', 2023],
      ['Oak', 100],
      ['Lamp', 110],
      ['Work', 120],
    ],
    below,
    'B2:B4',
  ],
  [
    'a month above',
    [
      ['Cost', 1, 2],
      ['Oak', 100, 5],
      ['Lamp', 110, 5],
      ['Work', 120, 5],
    ],
    below,
    'B2:B4',
  ],
  ...['공종', '평형', '규격', null].map((corner): [string, Value[][], [number, number], string] => [
    `sizes of apartments beside the heading ${corner}`,
    [
      [corner, 24, 34, 45],
      ['철거', 1_500, 1_700, 1_900],
      ['도배', 900, 1_000, 1_100],
    ],
    [3, 1],
    'B2:B3',
  ]),
  ...[true, false].map((hasTitle): [string, Value[][], [number, number], string] => [
    `an amount beside the headings of another list, ${hasTitle ? 'with' : 'without'} a title`,
    [
      ...(hasTitle ? [['주방 가구', null, null, null, '별도 비용', '금액']] : []),
      ['품목', '수량', '금액', null, '운반비', 150_000],
      ['싱크대', 1, 900, null, '설치비', 250_000],
      ['상판', 2, 700, null, '폐기물', 100_000],
    ],
    [hasTitle ? 4 : 3, 5],
    hasTitle ? 'F2:F4' : 'F1:F3',
  ]),
  [
    'years below another table and beside an item of a third one',
    [['Rate', 0.2], [], ['Cost', 2023, 2024, null, '운반비', 150_000], ['Oak', 100, 5]],
    below,
    'B4',
  ],
  [
    'the price of the first item above',
    [
      ['철거', 24, 34],
      ['도배', 9, 10],
    ],
    [2, 1],
    'B1:B2',
  ],
  [
    'the number of a room on the left',
    [
      ['호수', '철거', '도배'],
      [101, 1_500, 900],
      [201, 1_700, 1_000],
    ],
    [2, 3],
    'B3:C3',
  ],
  ['the first amount of a row below a title', [[null, '견적'], [], [100, 200, 300]], [2, 3], 'A3:C3'],
  ['another table above', [['Oak', 7, 7, 7], [], ['Name', 'May', 'June'], ['Kim', 3, 5]], [3, 3], 'B4:C4'],
  ['the total of another column', [['Oak', 7, 9], ['Lamp', 7, 9], [], ['Sum', '=SUM(B1:B2)']], [3, 2], 'C1:C3'],
  ['years below another table', [['Rate', 0.2], [], ['Cost', 2023, 2024], ['Oak', 100, 5]], below, 'B4'],
  [
    'an item whose numbers count up like months',
    [
      ['Days', 'Paint', 'Tiles', 'Lamps'],
      ['Hall', 2, 2, 1],
      ['Bath', 1, 2, 3],
      ['Attic', 4, 1, 1],
    ],
    below,
    'B2:B4',
  ],
  [
    'months below their year',
    [
      ['Plan', 2026, 2026, 2026],
      ['Cost', 1, 2, 3],
      ['Oak', 100, 5, 5],
      ['Lamp', 110, 5, 5],
    ],
    below,
    'B3:B4',
  ],
  [
    'days below their weekdays',
    [
      ['Hours', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri'],
      ['2026', 4, 5, 6, 7, 8],
      ['Kim', 8, 8, 8, 8, 8],
      ['Lee', 8, 8, 8, 8, 8],
    ],
    below,
    'B3:B4',
  ],
  [
    'hours that count up like days',
    [
      ['Hours', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri'],
      ['Kim', 8, 8, 8, 8, 8],
      ['Lee', 1, 2, 3, 4, 5],
      ['Park', 8, 8, 8, 8, 8],
    ],
    below,
    'B2:B4',
  ],
  [
    'no heading, but the price 2000 above',
    [
      ['Oak', 2000],
      ['Lamp', 110],
      ['Work', 120],
      ['Bin', 5],
    ],
    below,
    'B1:B4',
  ],
  [
    'a text above',
    [
      ['Cost', 'Price'],
      ['Oak', 2000],
      ['Lamp', 110],
      ['Work', 120],
    ],
    below,
    'B2:B4',
  ],
  [
    'a year on the left',
    [
      ['Year', 'Oak', 'Lamp'],
      [2023, 100, 200],
      [2024, 110, 210],
    ],
    [1, 3],
    'B2:C2',
  ],
  [
    'a text on the left',
    [
      ['Cost', 'May', 'June'],
      ['Oak', 2000, 2001],
    ],
    [1, 3],
    'B2:C2',
  ],
  [
    'a subtotal above its items',
    [
      ['Tiles', 100],
      ['Paper', 200],
      ['Sum', '=SUM(B1:B2)'],
      ['Floor', 300],
      ['Lamp', 400],
    ],
    [5, 1],
    'B4:B5',
  ],
  [
    'subtotals of sections with titles',
    [
      ['Bath'],
      ['Tiles', 100],
      ['Sum', '=SUM(B2:B2)'],
      ['Hall', 'Price'],
      ['Floor', 300],
      ['Lamp', 400],
      ['Sum', '=B5+B6'],
    ],
    [7, 1],
    'B3,B7',
  ],
  [
    'a total of subtotals and another section above',
    [
      ['A', 1],
      ['Sum', '=SUM(B1)'],
      ['B', 2],
      ['Sum', '=SUM(B3)'],
      ['Both', '=SUM(B2,B4)'],
      ['C', 3],
      ['Sum', '=SUM(B6)'],
    ],
    [7, 1],
    'B5,B7',
  ],
  [
    'a discount on the sum of subtotals above',
    [
      ['Oak', 1000],
      ['Sum', '=SUM(B1)'],
      ['Lamp', 4000],
      ['Sum', '=SUM(B3)'],
      ['Discount', -500],
    ],
    [5, 1],
    'B2,B4:B5',
  ],
  [
    'a tax and a typed discount above',
    [
      ['Oak', 1000],
      ['Lamp', 4000],
      ['Net', '=SUM(B1:B2)'],
      ['VAT', '=B3*10%'],
      ['Discount', -500],
    ],
    [5, 1],
    'B3:B5',
  ],
  [
    'a typed tax on the sum of subtotals above',
    [
      ['Oak', 1000],
      ['소계', '=SUM(B1)'],
      ['Lamp', 4000],
      ['소계', '=SUM(B3)'],
      ['부가세', 500],
    ],
    [5, 1],
    'B2,B4:B5',
  ],
  [
    'subtotals that include the tax',
    [
      ['Oak', 1000],
      ['Sum', '=SUM(B1:B1)*1.1'],
      ['Lamp', 4000],
      ['Sum', '=SUM(B3:B3)*1.1'],
    ],
    below,
    'B2,B4',
  ],
  [
    'surcharges on the sum of subtotals above',
    [
      ['Oak', 1000],
      ['Sum', '=SUM(B1)'],
      ['Lamp', 4000],
      ['Sum', '=SUM(B3)'],
      ['Profit', '=(B2+B4)*5%'],
      ['VAT', '=(B2+B4+B5)*10%'],
    ],
    [6, 1],
    'B2,B4:B6',
  ],
  [
    'a tax on items without a subtotal',
    [
      ['Oak', 1000],
      ['Lamp', 4000],
      ['VAT', '=SUM(B1:B2)*10%'],
    ],
    [3, 1],
    'B1:B3',
  ],
  [
    'costs that rise each year',
    [
      ['2025', 1000],
      ['2026', '=B1*1.03'],
      ['2027', '=B2*1.03'],
    ],
    [3, 1],
    'B1:B3',
  ],
  [
    'an average above',
    [
      ['Oak', 1000],
      ['Lamp', 4000],
      ['Average', '=AVERAGE(B1:B2)'],
    ],
    [3, 1],
    'B1:B2',
  ],
  [
    'the total of another row above',
    [
      ['Year', 'Material', 'Work', 'Sum'],
      [2024, 100, 200, '=SUM(B2:C2)'],
      [2025, 110, 210],
    ],
    [2, 3],
    'B3:C3',
  ],
  [
    'totals of rows above, and the totals of other columns on the left',
    [
      [2024, 100, 200, '=SUM(B1:C1)'],
      [2025, 110, 210, '=SUM(B2:C2)'],
      ['Sum', '=SUM(B1:B2)', '=SUM(C1:C2)'],
    ],
    [2, 3],
    'D1:D2',
  ],
  [
    'items without a price above',
    [
      ['Budget', 9_000],
      ['품명', '금액'],
      ['철거', 1_500],
      ['에어컨', '별도'],
      ['도배', 1_760],
      ['청소'],
      ['필름', 1_020],
    ],
    [7, 1],
    'B3:B7',
  ],
  [
    'items without a price above, but no heading',
    [
      ['철거', 1_500],
      ['에어컨', '별도'],
      ['도배', 1_760],
    ],
    [3, 1],
    'B1:B3',
  ],
  [
    'a rate above the heading',
    [
      ['Rate', null, null, 1_300],
      ['Item', 'Count', 'Price', 'Won'],
      ['Oak', 1, 5, 6_500],
      ['Rug', '1 set', 'TBD', 'TBD'],
      ['Lamp', 3, 5, 19_500],
    ],
    [5, 3],
    'D3:D5',
  ],
  [
    'another list above, and one beside both',
    [
      ['Oak', 5, null, 'Kim'],
      [null, null, null, 'Lee'],
      ['Lamp', 7, null, 'Park'],
    ],
    [3, 1],
    'B3',
  ],
  ['a section above whose subtotal is still missing', [['Oak', 5], ['소계'], ['Lamp', 7], ['Rug']], [4, 1], 'B3:B4'],
  [
    'errors and empty results above',
    [
      ['Item', 'Amount', 'Count', 'Price'],
      ['Oak', '=C2*D2', 2, 1000],
      ['Rug', '=C3*D3', '1 set', 700],
      ['Lamp', '=IF(C4="","",C4*D4)', null, 500],
    ],
    [4, 1],
    'B2:B4',
  ],
  [
    'a text from a formula above',
    [
      ['Cost', '="Price "&2026'],
      ['Oak', 5],
      ['Lamp', 7],
    ],
    [3, 1],
    'B2:B3',
  ],
  [
    'typed subtotals above, of which one is rounded',
    [
      ['천장', 1_200],
      ['벽체', 800],
      ['목공사 소계', 2_000],
      ['벽', 501],
      ['문', 300],
      ['소계', 800],
    ],
    [6, 1],
    'B3,B6',
  ],
  [
    'typed subtotals above, of which one is outdated',
    [
      ['문', 100],
      ['소계', 100],
      ['천장', 1_200],
      ['벽체', 800],
      ['소계', 2_150],
    ],
    [5, 1],
    'B2,B5',
  ],
  [
    'subtotals beside the total of another list',
    [
      ['문', 100, null, '운반비', 30],
      ['소계', '=SUM(B1)', null, '합계', 30],
      ['벽', 500],
      ['소계', '=SUM(B3)'],
      ['합계'],
    ],
    below,
    'B2,B4',
  ],
  [
    'refunds below a title above',
    [['문', 1_000], ['합계', '=SUM(B1)'], [], ['환불'], ['벽', -100], ['조명', -50], ['합계']],
    [6, 1],
    'B5:B6',
  ],
  ...(
    [
      ['할인', -500],
      ['부가세', 500],
    ] as const
  ).map(([name, amount]): [string, Value[][], [number, number], string] => [
    `${name} below an empty row above`,
    [['문', 1_000], ['벽', 4_000], ['소계', '=SUM(B1:B2)'], [], [name, amount], ['합계']],
    [5, 1],
    'B3:B5',
  ]),
  [
    'expenses below an income above',
    [
      ['설계비', 1_000],
      ['감리비', 500],
      ['수입 합계', '=SUM(B1:B2)'],
      [],
      ['자재', -100],
      ['인건비', -200],
      ['고객 환불', -50],
      ['합계'],
    ],
    [7, 1],
    'B5:B7',
  ],
  [
    'a discount and VAT below an empty row above',
    [['문', 1_000], ['합계', '=SUM(B1)'], [], ['할인', -100], ['부가세', 90], ['총액']],
    [5, 1],
    'B2:B5',
  ],
  [
    'a discount with an unusual name and VAT below an empty row above',
    [['문', 1_000], ['합계', '=SUM(B1)'], [], ['특별 혜택', -100], ['부가세', 90], ['총액']],
    [5, 1],
    'B2:B5',
  ],
  [
    'VAT with its rate beside empty cells above',
    [
      ['품명', '규격', '단위', '수량', '단가', '금액'],
      ['문', '900', 'EA', 1, 1_000, 1_000],
      ['벽', '3T', 'M2', 2, 500, 1_000],
      ['소계', null, null, null, null, '=SUM(F2:F3)'],
      ['부가세', null, null, null, '10%', 200],
    ],
    [5, 5],
    'F4:F5',
  ],
  [
    'totals with units below an empty row above',
    [
      ['문', '900', 'EA', 1_000],
      ['벽', '3T', 'M2', 1_000],
      [],
      ['공급가액', null, '원', '=SUM(D1:D2)'],
      ['부가세', null, '10%', 200],
    ],
    [5, 3],
    'D4:D5',
  ],
  [
    'sections and a delivery charge above, and a unit behind an empty column',
    [
      ['문', '900', 'EA', 100],
      ['소계', null, null, '=SUM(D1)'],
      ['벽', '3T', 'M2', 500],
      ['소계', null, null, '=SUM(D3)'],
      ['배송비', null, null, 30],
      ['합계', null, '원'],
    ],
    [5, 3],
    'D2,D4:D5',
  ],
  [
    'a typed total of subtotals and its typed tax above',
    [
      ['천장', 1_200],
      ['소계', 1_200],
      ['벽', 500],
      ['문', 300],
      ['소계', 800],
      ['합계', 2_000],
      ['부가세', 200],
    ],
    [7, 1],
    'B6:B7',
  ],
  ['two pasted quotes with VAT above', [...PASTED_QUOTE, [], ...PASTED_QUOTE, [], ['총합계']], [12, 1], 'B5,B11'],
  [
    'the VAT of a second pasted quote above',
    [...PASTED_QUOTE, [], ...PASTED_QUOTE.slice(0, 4), ['합계']],
    [10, 1],
    'B9:B10',
  ],
  [
    'a pasted quote with VAT and one without it above',
    [...PASTED_QUOTE, [], ['조명', 700], ['합계', 700], ['합계']],
    [8, 1],
    'B5,B8',
  ],
  [
    'pasted quotes with discounts above',
    [
      ['Oak', 1_000],
      ['Subtotal', 1_000],
      ['Discount', -50],
      ['Total', 950],
      ['Lamp', 4_000],
      ['Rug', 3_000],
      ['Subtotal', 7_000],
      ['Discount', -200],
      ['Total', 6_800],
      ['Grand total'],
    ],
    [9, 1],
    'B4,B9',
  ],
  [
    'a pasted quote with a rounded total above',
    [
      ['소파', 1_240],
      ['공급가액', 1_240],
      ['부가세', 124],
      ['총액', 1_360],
    ],
    below,
    'B4',
  ],
  [
    'a typed total above whose name is also used for sections',
    [['문', 100], ['목공 소계', 100], ['벽', 500], ['도장 소계', 500], ['공사비 합계', 600], ['총합계']],
    [5, 1],
    'B5',
  ],
  [
    'overheads above',
    [['철거', 1_000], ['순공사비', '=SUM(B1)'], ['공과잡비', 50], ['이윤', 100], ['합계']],
    below,
    'B2:B4',
  ],
  [
    'a typed summary of sections above',
    [
      ['철거 소계', 100],
      ['목공 소계', 250],
      ['도장 소계', 300],
    ],
    [3, 1],
    'B1:B3',
  ],
  [
    'a fee and typed subtotals above that cost the same',
    [
      ['설계비', 50],
      ['욕실 1 소계', 100],
      ['욕실 2 소계', 100],
    ],
    [3, 1],
    'B1:B3',
  ],
  [
    'names behind an empty column',
    [
      ['품명', null, '금액'],
      ['천장', null, 1_200],
      ['벽체', null, 800],
      ['소계', null, 2_000],
      ['벽', null, 500],
      ['조명', null, null],
      ['문', null, 300],
    ],
    [7, 2],
    'C5:C7',
  ],
  ...['총 합계', '합계', 'Grand total', '소계'].map((name): [string, Value[][], [number, number], string] => [
    `charges below the sections and the name ${name}`,
    [
      ['소파', 3_000_000],
      ['소계', '=SUM(B1)'],
      ['침대', 1_000_000],
      ['소계', '=SUM(B3)'],
      ['배송비', 50_000],
      ['설치비', 100_000],
      [name],
    ],
    [6, 1],
    name === '소계' ? 'B5:B6' : 'B2,B4:B6',
  ]),
  [
    'another offer with the same kind of total above',
    [
      ['소파', 300],
      ['소계', '=SUM(B1)'],
      ['합계', '=SUM(B2)'],
      [],
      ['침대', 100],
      ['소계', '=SUM(B5)'],
      ['배송비', 50],
      ['합계'],
    ],
    [7, 1],
    'B6:B7',
  ],
  ['quarters on the left', [['Oak', 1, 1, '=SUM(B1:C1)', 3, 4, '=SUM(E1:F1)']], [0, 7], 'D1,G1'],
  ['a price and its tax on the left', [['Oak', 2, 100, '=B1*C1', '=D1*10%']], [0, 5], 'D1:E1'],
])('finds the amounts of a new total with %s', async (_name, rows, [row, column], range) => {
  const workbook = await openWorkbook(rows);
  // Two empty cells get their formulas at once. For one, the editor would open the cell.
  await workbook.insertSum(workbook.cell(row, column), workbook.cell(row, column));
  expect(workbook.formula(row, column)).toBe(`=SUM(${range})`);
  workbook.close();
});

const COSTS: Value[][] = [
  ['항목', '비율', '금액'],
  ['철거', null, 3_000_000],
  ['목공', null, 7_000_000],
  ['합계', null, '=SUM(C2:C3)'],
];

test.each<[string, Value[][], sum: number]>([
  ['a cost list', COSTS.slice(0, 3), 10_000_000],
  ['a cost list without headings', COSTS.slice(1, 3), 10_000_000],
  ['a cost list with a surcharge', [...COSTS, ['부가세', '10%', '=C4*10%']], 11_000_000],
  ['a cost list with a surcharge below an empty row', [...COSTS, [], ['부가세', '10%', '=C4*10%']], 11_000_000],
  [
    'a cost list with surcharges below a title',
    [...COSTS, ['제경비'], ['공과잡비', '5%', '=C4*5%'], ['이윤', '10%', '=C4*10%']],
    11_500_000,
  ],
  ...(
    [
      ['an empty row', [[]]],
      ['two empty rows', [[], []]],
      ['no empty row', []],
    ] as const
  ).map(([gap, rows]): [string, Value[][], number] => [
    `a payment schedule below a cost list and ${gap}`,
    [
      ...COSTS,
      ...rows.map(() => []),
      ['지급 조건', '비율', '금액'],
      ['계약금', 0.3, '=C4*30%'],
      ['중도금', 0.4, '=C4*40%'],
      ['잔금', 0.3, '=C4*30%'],
    ],
    10_000_000,
  ]),
  [
    'a payment schedule that ends with the remainder',
    [
      ...COSTS,
      [],
      ['지급 조건'],
      ['계약금', 0.3, '=$C$4*B7'],
      ['중도금', 0.4, '=$C$4*B8'],
      ['잔금', null, '=C4-C7-C8'],
    ],
    10_000_000,
  ],
  [
    'a payment schedule with its own tax',
    [
      ...COSTS,
      [],
      ['지급 조건', '비율', '금액'],
      ['계약금', 0.3, '=C4*30%'],
      ['잔금', 0.7, '=C4*70%'],
      ['소계', null, '=SUM(C7:C8)'],
      ['부가세', null, '=C9*10%'],
    ],
    11_000_000,
  ],
  [
    'payments to companies',
    [...COSTS, [], ['업체', '지급일', '지급액'], ['한솔', '5월', '=C2'], ['대림', '6월', '=C3']],
    10_000_000,
  ],
  [
    'design fees',
    [...COSTS, [], ['설계비', '비율', '금액'], ['기본 설계', '10%', '=C4*10%'], ['3D', null, 800_000]],
    1_800_000,
  ],
  [
    'a summary of sections',
    [
      ...COSTS,
      [],
      ['항목', null, '금액'],
      ['조명', null, 500_000],
      ['소계', null, '=SUM(C7)'],
      [],
      ['요약', null, '금액'],
      ['공사', null, '=SUM(C2:C3)'],
      ['가구', null, '=C8'],
    ],
    10_500_000,
  ],
  [
    'prices below their exchange rate',
    [['환율', null, 1_300], [], ['품명', '달러', '금액'], ['조명', 10, '=B4*C1'], ['거울', 20, '=B5*C1']],
    39_000,
  ],
  [
    'a total of two lists and its tax',
    [
      ...COSTS,
      [],
      ['가구', null, '금액'],
      ['소파', null, 1_000_000],
      ['소계', null, '=SUM(C7)'],
      ['공급가액', null, '=C4+C8'],
      ['부가세', null, '=C9*10%'],
    ],
    12_100_000,
  ],
])('adds up %s', async (_name, rows, sum) => {
  const workbook = await openWorkbook(rows);
  await workbook.insertSum(workbook.cell(rows.length, 2), workbook.cell(rows.length, 2));
  await whenCalculated(workbook.injector);
  expect([workbook.formula(rows.length, 2), workbook.value(rows.length, 2)]).toEqual([expect.any(String), sum]);
  workbook.close();
});

test.each<[string, Value[][], selected: [number, number, number, number], formulas: Record<string, string>]>([
  [
    'cells that only have a format below',
    [
      [1, 5],
      [2, 5],
      ['', ''],
    ],
    [0, 0, 1, 1],
    { '2,0': 'A1:A2', '2,1': 'B1:B2' },
  ],
  [
    'a filled cell below one column',
    [
      ['a', 5, 1],
      ['b', 5, 1],
      ['Sum', '', 7],
    ],
    [0, 0, 1, 2],
    { '3,1': 'B1:B2', '3,2': 'C1:C2' },
  ],
  ['a subtotal', [[1], [2], ['=SUM(A1:A2)'], [4]], [0, 0, 4, 0], { '4,0': 'A3:A4' }],
  ['a subtotal of named cells', [[1], [2], ['=SUM(Pair)'], [4]], [0, 0, 4, 0], { '4,0': 'A3:A4' }],
  ['an empty cell beside the row', [[1, 2, '']], [0, 0, 0, 1], { '0,2': 'A1:B1' }],
  ['a whole column', [[1], [2]], [0, 0, 199, 0], { '2,0': 'A1:A2' }],
  [
    'an empty last column',
    [
      [1, 5],
      [2, 5],
    ],
    [0, 0, 1, 2],
    { '0,2': 'A1:B1', '1,2': 'A2:B2' },
  ],
  [
    'an empty last column and row',
    [
      [1, 5],
      [2, 5],
    ],
    [0, 0, 2, 2],
    { '0,2': 'A1:B1', '1,2': 'A2:B2', '2,0': 'A1:A2', '2,1': 'B1:B2', '2,2': 'C1:C2' },
  ],
])('adds up selected amounts with %s', async (_name, rows, selected, formulas) => {
  const workbook = await openWorkbook(rows);
  await workbook.insertSum(workbook.cell(...selected));
  const places = [0, 1, 2, 3, 4].flatMap((row) => [0, 1, 2, 3].map((column) => [row, column] as const));
  const inserted = places.flatMap(([row, column]) => {
    const formula = workbook.formula(row, column);
    return formula && formula !== rows[row]?.[column] ? [[`${row},${column}`, formula]] : [];
  });
  expect(Object.fromEntries(inserted)).toEqual(
    Object.fromEntries(Object.entries(formulas).map(([place, range]) => [place, `=SUM(${range})`])),
  );
  workbook.close();
});

test('opens the cell for a sum without any amounts', async () => {
  const workbook = await openWorkbook([['Oak']]);
  await workbook.insertSum(workbook.cell(2, 1, 2, 3));
  expect(workbook.replaceText).toHaveBeenCalledWith('=SUM(');
  workbook.close();
});

async function openWorkbook(rows: Value[][]) {
  const replaceText = vi.fn();
  const workbook = openEditedWorkbook({ Costs: rows }, (injector) => {
    injector.add([IEditorService, { useValue: { getEditor: () => ({ replaceText }) } as never }]);
    injector.add([IEditorBridgeService, { useValue: {} as never }]);
    injector.add([IShortcutService, { useValue: { registerShortcut: () => {} } as never }]);
    injector.add([IMenuManagerService, { useValue: { mergeMenu: () => {} } as never }]);
    correctInsertedFunctions(injector);
  });
  const commands = workbook.injector.get(ICommandService);
  const name = { unitId: 'w', id: 'n', name: 'Pair', formulaOrRefString: 'Costs!$A$1:$A$2' };
  commands.syncExecuteCommand(SetDefinedNameMutation.id, name);
  await whenCalculated(workbook.injector);
  for (const command of [
    InsertFunctionCommand,
    InsertFunctionOperation,
    { ...SetCellEditVisibleOperation, handler: () => true },
  ])
    if (!commands.hasCommand(command.id)) commands.registerCommand(command);
  const insertSum = (...ranges: IRange[]) => {
    const selections = ranges.map((range) => ({ range, primary: null, style: null }));
    workbook.injector.get(SheetsSelectionsService).setSelections(selections);
    return commands.executeCommand(InsertFunctionOperation.id, { value: 'SUM' });
  };
  return { ...workbook, insertSum, replaceText };
}
