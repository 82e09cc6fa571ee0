import {
  ConditionalFormattingRuleModel,
  SetConditionalRuleMutation,
} from '@univerjs/preset-sheets-conditional-formatting';
import {
  COPY_TYPE,
  IDefinedNamesService,
  type ISheetClipboardHook,
  ISheetClipboardService,
  PREDEFINED_HOOK_NAME,
  SetDefinedNameMutation,
  SetStyleCommand,
} from '@univerjs/preset-sheets-core';
import { type ICellData, ICommandService, ObjectMatrix } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../tests/support/seededRandom.ts';
import { whenCalculated } from './calculation.ts';
import type { PasteProblem } from './checkPastedAmounts.ts';
import { indexesFrom, referencesIn } from './formulaReferences.ts';
import { addNewRowsToTotals } from './growingTotals.ts';
import { keepMovedReferences } from './movedReferences.ts';
import { openEditedWorkbook, type Value } from './testWorkbook.ts';

/** Opens a workbook with these tabs and rows. The first tab is shown. */
function openWorkbook(tabs: Record<string, Value[][]>) {
  /** The notice that the user sees. */
  const problems: PasteProblem[] = [];
  const addClipboardHook = vi.fn<(hook: ISheetClipboardHook) => void>();
  const workbook = openEditedWorkbook(tabs, (injector) => {
    injector.add([ISheetClipboardService, { useValue: { addClipboardHook } as never }]);
    injector.add([ConditionalFormattingRuleModel]);
    injector.get(ICommandService).registerCommand(SetConditionalRuleMutation);
    keepMovedReferences(injector);
    addNewRowsToTotals(injector, (problem) => {
      problems.splice(0, 1, ...(problem ? [problem] : []));
    });
  });
  /** Pastes cells of another program, unless they were copied in this one. */
  const paste = (row: number, rows: Value[][], isCopiedHere = false) => {
    const range = { rows: rows.map((_, index) => row + index), cols: [0, 1] };
    const target = { unitId: 'w', subUnitId: Object.keys(tabs)[0] ?? '', range };
    addClipboardHook.mock.lastCall?.[0].onPasteCells?.(
      isCopiedHere ? target : null,
      target,
      new ObjectMatrix<ICellData>(),
      {
        pasteType: PREDEFINED_HOOK_NAME.DEFAULT_PASTE,
        copyType: COPY_TYPE.COPY,
      },
    );
    workbook.write(
      row,
      0,
      rows.map(([name = null, amount = null]) => [name, amount]),
    );
  };
  return { ...workbook, paste, problems };
}

/** Opens a sheet with these cells in column A. */
function openColumn(cells: readonly Value[]) {
  const workbook = openWorkbook({ Kitchen: cells.map((value) => [value]) });
  return {
    ...workbook,
    total: () => workbook.formula(cells.length - 1),
    allFormulas: () =>
      cells
        .map((_, row) => workbook.formula(row))
        .filter(Boolean)
        .join(' '),
    type: (row: number, value: Value) => workbook.write(row, 0, [[value]]),
  };
}

test('adds cells that are filled down to the total below them', async () => {
  const { fillDown, total, undo, redo, close } = openColumn([5, 7, null, '=SUM(A1:A2)']);
  await fillDown(1, 0, 2);
  expect(total()).toBe('=SUM(A1:A3)');
  undo();
  expect(total()).toBe('=SUM(A1:A2)');
  redo();
  expect(total()).toBe('=SUM(A1:A3)');
  close();
});

type EditedWorkbook = ReturnType<typeof openWorkbook>;

test.each<[string, row: number, (workbook: EditedWorkbook) => unknown, expected: (string | null)[]]>([
  ['continues the formulas of a list', 5, ({ write }) => write(5, 0, [[3]]), ['=A6*B6', '=A6*2', '=SUM(C2:C6)']],
  ['keeps a typed amount', 5, ({ write }) => write(5, 0, [[3, 7, 20]]), [null, '=A6*2', '=SUM(C2:C6)']],
  ['adds nothing to a text', 5, ({ write }) => write(5, 0, [['Walls']]), [null, null, '=SUM(C2:C5)']],
  ['adds nothing to a total', 6, ({ write }) => write(6, 0, [[14]]), ['=SUM(C2:C5)', null, '=SUM(C2:C5)']],
  ['continues two items', 10, ({ write }) => write(10, 0, [[3]]), ['=A11*B11', '=A11*2', '=SUM(C2:C5)']],
  ['adds nothing below a single item', 15, ({ write }) => write(15, 0, [[3]]), [null, null, '=SUM(C2:C5)']],
  [
    'continues formulas beside copied cells',
    5,
    ({ fillDown }) => fillDown(4, 0, 5),
    ['=A6*B6', '=A6*2', '=SUM(C2:C6)'],
  ],
  ['adds nothing to cut cells', 5, ({ cut, cell }) => cut(cell(12, 0, 12, 1), cell(5)), [null, null, '=SUM(C2:C5)']],
  [
    'keeps an empty cell that was written',
    5,
    ({ write }) => write(5, 0, [[3, 7, null]]),
    [null, '=A6*2', '=SUM(C2:C5)'],
  ],
  ['adds nothing to a dragged row', 5, ({ dragRows }) => dragRows(12, 5), [null, null, '=SUM(C2:C5)']],
])('%s when a number is added', async (_name, row, edit, expected) => {
  const item = (row: number) => [row, 5, `=A${row}*B${row}`, `=A${row}*2`];
  const list = [['Quantity', 'Price', 'Amount', 'Cost'], ...[2, 3, 4, 5].map(item)];
  const rows = [...list, [], [null, null, '=SUM(C2:C5)'], [], item(9), item(10), [], [], [4, 5], [], item(15)];
  const workbook = openWorkbook({ Kitchen: rows });
  const { formula, undo, close } = workbook;
  const formulas = () => [formula(row, 2), formula(row, 3), formula(6, 2) ?? formula(7, 2)];
  const before = formulas();
  await edit(workbook);
  expect(formulas()).toEqual(expected);
  undo();
  expect(formulas()).toEqual(before);
  close();
});

test('continues all columns in rows that get a number at once, but not beside notes or the name of a total', async () => {
  const formulas = (row: number) => [`=B${row}*2`, `=C${row}*0.1`, `=C${row}+D${row}`];
  const items = [2, 3, 4, 5].map((row) => ['Oak', row, ...formulas(row)]);
  const { write, formula, undo, close } = openWorkbook({
    Kitchen: [['Item', 'Quantity', 'Amount', 'VAT', 'Sum'], ...items],
  });
  const formulasIn = (row: number) => [2, 3, 4].map((column) => formula(row, column));
  await write(5, 1, [['TBD'], [3], ['TBD'], [3]]);
  await write(9, 0, [['합계', 23]]);
  const none = [null, null, null];
  expect([5, 6, 7, 8, 9].map(formulasIn)).toEqual([none, formulas(7), none, formulas(9), none]);
  undo();
  undo();
  expect([6, 8].map(formulasIn)).toEqual([none, none]);
  close();
});

test.each([1, 2, 3, 4, 5])('continues the formulas of a list in an inserted row (%i)', async (row) => {
  const items = [2, 3, 4, 5].map((item) => ['Oak', item, `=B${item}*2`, `=C${item}*0.1`]);
  const { insertRow, write, formula, close } = openWorkbook({
    Kitchen: [['Rooms'], ['Item', 'Quantity', 'Amount', 'VAT'], ...items.slice(1), ['Sum', null, '=SUM(C3:C5)']],
  });
  await insertRow(row);
  write(row, 0, [['Elm', 7]]);
  const isInList = row > 1;
  expect([2, 3].map((column) => formula(row, column))).toEqual(
    isInList ? [`=B${row + 1}*2`, `=C${row + 1}*0.1`] : [null, null],
  );
  expect(formula(6, 2)).toBe(isInList ? '=SUM(C3:C6)' : '=SUM(C4:C6)');
  close();
});

test('continues the formulas of a section in a row that is inserted below its title', async () => {
  const items = [2, 3].map((row) => ['조명', row, 5, `=B${row}*C${row}`]);
  const { insertRow, write, formula, close } = openWorkbook({
    Kitchen: [['거실'], ...items, ['소계', null, null, '=SUM(D2:D3)']],
  });
  await insertRow(1);
  write(1, 0, [['소파', 1, 300]]);
  expect([formula(1, 3), formula(4, 3)]).toEqual(['=B2*C2', '=SUM(D2:D4)']);
  close();
});

test.each<[string, payment: Value[], amount: string]>([
  ['a typed formula', [0.1, '=C4*10%'], '=C4*10%'],
  ['a continued formula', [0.1], '=$C$4*B10'],
])('adds a payment with %s to the total of its schedule', async (_name, payment, amount) => {
  const payments = [7, 8, 9].map((row) => ['Payment', 0.3, `=$C$4*B${row}`]);
  const { insertRow, write, formula, close } = openWorkbook({
    Kitchen: [
      ['Item', 'Share', 'Amount'],
      ...[
        ['Oak', null, 300],
        ['Elm', null, 700],
        ['Total', null, '=SUM(C2:C3)'],
      ],
      [],
      ['Terms', 'Share', 'Amount'],
      ...payments,
      ['Total', null, '=SUM(C7:C9)'],
    ],
  });
  await insertRow(9);
  write(9, 1, [payment]);
  expect([3, 9, 10].map((row) => formula(row, 2))).toEqual(['=SUM(C2:C3)', amount, '=SUM(C7:C10)']);
  close();
});

test.each<[string, (workbook: EditedWorkbook) => unknown]>([
  ['typed', ({ write }) => write(6, 0, [[9]])],
  ['filled down', ({ fillDown }) => fillDown(5, 0, 6)],
  ['cut from another list', ({ cut, cell }) => cut(cell(1), cell(6))],
  ['cut from the same list', ({ cut, cell }) => cut(cell(4), cell(6))],
  ['cut from another column', ({ cut, cell }) => cut(cell(1, 1), cell(6))],
  ['cut from another tab', ({ cut, cell }) => cut(cell(1), cell(6), 'Ideas')],
  ['dragged with its row', ({ dragRows }) => dragRows(9, 6)],
])('adds an amount to the total that is %s into an empty cell with a format', async (_name, addAmount) => {
  const prices = [[1, 2], [4, 8], ['=SUM(A2:A3)'], [16], [32], [], ['=SUM(A5:A6)'], ['=A4+A8'], [64]];
  const workbook = openWorkbook({ Kitchen: [['Floor'], ...prices], Ideas: [[128], [256]] });
  const { makeBold, cell, formula, undo, redo, close } = workbook;
  makeBold(cell(6));
  const subtotal = () => formula(7) ?? formula(8);
  await addAmount(workbook);
  expect(subtotal()).toBe('=SUM(A5:A7)');
  undo();
  expect(subtotal()).toBe('=SUM(A5:A6)');
  redo();
  expect(subtotal()).toBe('=SUM(A5:A7)');
  close();
});

test.each<[string, Value[], [row: number, value: Value][], string]>([
  ['one new last row', [5, 7, null, '=SUM(A1:A2)'], [[2, 8]], '=SUM(A1:A3)'],
  ['an item with a formula', [5, 7, null, '=SUM(A1:A2)'], [[2, '=B3*2']], '=SUM(A1:A3)'],
  [
    'new last rows from top to bottom',
    [5, null, null, null, '=SUM(A1:A1)'],
    [
      [1, 8],
      [2, 9],
      [3, 1],
    ],
    '=SUM(A1:A4)',
  ],
  [
    'new last rows from bottom to top',
    [5, null, null, '=SUM(A1:A1)'],
    [
      [2, 8],
      [1, 9],
    ],
    '=SUM(A1:A3)',
  ],
  ['a row below a price without a number', [5, 'TBD', null, '=SUM(A1:A1)'], [[2, 8]], '=SUM(A1:A3)'],
  ['a new first item below the heading', ['Price', null, 5, '=SUM(A3:A3)'], [[1, 8]], '=SUM(A2:A3)'],
  ['no amount between two lists', [5, null, 5, '=SUM(A3:A3)'], [[1, 8]], '=SUM(A3:A3)'],
  ['no year that replaces the heading', [null, 'Price', 5, '=SUM(A3:A3)'], [[1, 2025]], '=SUM(A3:A3)'],
  ['a first price that could be a year', ['Price', null, 'TBD', 5, '=SUM(A4:A4)'], [[2, 2000]], '=SUM(A3:A4)'],
  ['no discount', [5, null, '=SUM(A1:A1)-A2'], [[1, 1]], '=SUM(A1:A1)-A2'],
  ['no subtotal', [5, null, null, '=SUM(A1:A1)'], [[2, '=A1*0.1']], '=SUM(A1:A1)'],
  ['no row below an amount that was left out', [5, 3, null, '=SUM(A1:A1)'], [[2, 8]], '=SUM(A1:A1)'],
])('adds to the total: %s', (_name, cells, entries, expected) => {
  const { total, type, undo, close } = openColumn(cells);
  for (const [row, value] of entries) type(row, value);
  expect(total()).toBe(expected);
  for (const _entry of entries) undo();
  expect(total()).toBe(cells.at(-1));
  close();
});

test.each<[string, Value[], from: number, to: number, string, string | null]>([
  // The last two columns are the totals after dragging a row, and after cutting and pasting its cells.
  ['the first item to the last place', ['Price', 5, 7, 9, null, '=SUM(A2:A4)'], 1, 4, '=SUM(A2:A4)', '=SUM(A2:A5)'],
  ['the last item to the first place', ['Price', null, 5, 7, 9, '=SUM(A3:A5)'], 4, 1, '=SUM(A2:A5)', '=SUM(A2:A5)'],
  ['the first item into the table', ['Price', 5, 7, null, 9, '=SUM(A2:A5)'], 1, 3, '=SUM(A2:A5)', '=SUM(A2:A5)'],
  ['the last item below an empty row', [5, 7, 9, null, null, '=SUM(A1:A3)'], 2, 4, '=SUM(A1:A4)', '=SUM(A1:A5)'],
  ['an item into another table', [5, 7, '=SUM(A1:A2)', 4, 3, '=SUM(A4:A5)'], 1, 4, '=SUM(A1:A1) =SUM(A3:A5)', null],
  [
    'an item to the first place of another table',
    [5, 7, '=SUM(A1:A2)', 'Walls', null, 4, '=SUM(A6:A6)'],
    1,
    4,
    '=SUM(A1:A1) =SUM(A4:A6)',
    '=SUM(A1:A2) =SUM(A5:A6)',
  ],
  ['an item back up', [5, 7, '=SUM(A1:A2)', 4, 3, '=SUM(A4:A5)'], 3, 1, '=SUM(A1:A3) =SUM(A5:A5)', null],
  [
    'the only item into another table',
    [5, 7, null, '=SUM(A1:A2)', 'Walls', 3, '=SUM(A6:A6)'],
    5,
    2,
    '=SUM(A1:A3) =SUM(A6:A6)',
    '=SUM(A1:A3) =SUM(A6)',
  ],
  [
    'an item that has its own sum',
    ['Price', 5, 7, 9, null, '=SUM(A2:A4)', '=SUM(A2:A2)'],
    1,
    4,
    '=SUM(A2:A4) =SUM(A4:A4)',
    '=SUM(A2:A5) =SUM(A5)',
  ],
  [
    'an item with its own sum into another table',
    ['Price', 5, 'Walls', 7, 9, '=SUM(A4:A5)', '=SUM(A2:A2)'],
    1,
    4,
    '=SUM(A3:A5) =SUM(A4:A4)',
    null,
  ],
  ['an item above the heading', [1, 'Price', 5, 7, 9, '=SUM(A3:A5)'], 2, 0, '=SUM(A4:A5)', null],
])('keeps totals complete after moving %s', async (_name, cells, from, to, afterDrag, afterCut) => {
  for (const [isDragged, expected] of [
    [true, afterDrag],
    [false, afterCut],
  ] as const) {
    if (expected === null) continue;
    const { dragRows, cut, cell, allFormulas, undo, close } = openColumn(cells);
    const before = allFormulas();
    await (isDragged ? dragRows(from, to) : cut(cell(from), cell(to)));
    expect(allFormulas()).toBe(expected);
    undo();
    expect(allFormulas()).toBe(before);
    close();
  }
});

/** A list whose total is 4,000,000, with empty rows for the pasted ones. */
const listFor = (rows: Value[][], above: Value[][] = []) => [
  ['품명', '금액'],
  ...above,
  ['소파', 3_000_000],
  ['식탁', 1_000_000],
  ...rows.map(() => []),
  ['합계', '=SUM(B2:B3)'],
];
const QUOTE: Value[][] = [
  ['싱크대', 1_500_000],
  ['상판', 913_500],
  ['수전', 500_000],
];

test.each<[string, Value[][], total: string, problem?: [kind: string, amounts: number[]]]>([
  [
    'equal items',
    [
      ['Oak', 500],
      ['Ash', 500],
    ],
    '=SUM(B2:B5)',
  ],
  ['a rounded total', [...QUOTE, ['합계', 2_910_000]], '=SUM(B2:B6)'],
  ['a total with a remark', [...QUOTE, ['총액(만원 미만 절사)', 2_910_000]], '=SUM(B2:B6)'],
  ['an exact subtotal', [...QUOTE, ['소계', 2_913_500]], '=SUM(B2:B6)'],
  ['a total and its tax', [...QUOTE, ['공급가액', 2_913_500], ['부가세', 291_350], ['합계', 3_204_850]], '=SUM(B2:B6)'],
  ['a total without a name', [...QUOTE, [null, 2_913_500]], '=SUM(B2:B6)'],
  [
    'VAT and a total without a name',
    [...QUOTE, ['공급가액', 2_913_500], ['부가세', 291_350], [null, 3_204_850]],
    '=SUM(B2:B6)',
  ],
  [
    'totals of rooms and their sum without a name',
    [
      ['주방 합계', 700],
      ['욕실 합계', 300],
      [null, 1_000],
    ],
    '=SUM(B2:B5)',
  ],
  [
    'amounts without names, of which two are the sum of those above them',
    [100, 200, 300, 600].map((amount) => [null, amount]),
    '=SUM(B2:B7)',
    ['double', [300, 600]],
  ],
  [
    'dated expenses of which one is the sum of the others',
    [
      [45_002, 100_000],
      [45_003, 200_000],
      [45_004, 300_000],
    ],
    '=SUM(B2:B6)',
  ],
  ['dated formulas without a result yet', [2, 3, 4, 5].map((row) => [45_000 + row, `=A${row}*2`]), '=SUM(B2:B7)'],
  [
    'quantities that add up to the next one',
    [
      ['문', 1],
      ['창', 1],
      ['벽', 2],
    ],
    '=SUM(B2:B6)',
  ],
  ['one total alone', [['합계', 2_910_000]], '=SUM(B2:B4)'],
  [
    'an item that costs as much as those above it',
    [
      ['문', 250_000],
      ['창', 350_000],
      ['벽', 600_000],
    ],
    '=SUM(B2:B6)',
    ['double', [600_000]],
  ],
  [
    'sections, of which the first has a single item',
    [['거실'], ['조명', 500_000], ['소계', 500_000], ['주방'], ...QUOTE, ['소계', 2_913_500], ['합계', 3_413_500]],
    '=SUM(B2:B3)',
    ['missing', [500_000, 1_500_000, 913_500, 500_000]],
  ],
])('adds pasted rows to the total of the list: %s', (_name, rows, expected, problem) => {
  const { paste, problems, formula, undo, close } = openWorkbook({ Kitchen: listFor(rows) });
  paste(3, rows);
  expect(formula(rows.length + 3, 1)).toBe(expected);
  expect(problems).toEqual(problem ? [{ kind: problem[0], total: `B${rows.length + 4}`, amounts: problem[1] }] : []);
  undo();
  expect([formula(rows.length + 3, 1), problems]).toEqual(['=SUM(B2:B3)', []]);
  close();
});

test.each<[string, Value[][], row: number, total: string, problem: PasteProblem]>([
  [
    'the middle of a list',
    [['소파', 3], [], [], [], [], ['식탁', 1], ['합계', '=SUM(B1:B6)']],
    1,
    '=SUM(B1:B6)',
    { kind: 'double', total: 'B7', amounts: [2_910_000] },
  ],
  [
    'the end of a list whose total is above it',
    [
      ['합계', '=SUM(B2:B2)'],
      ['소파', 3],
    ],
    2,
    '=SUM(B2:B2)',
    { kind: 'missing', total: 'B1', amounts: [1_500_000, 913_500, 500_000] },
  ],
  [
    'a list that is added up by SUBTOTAL',
    [['소파', 3], [], [], [], [], ['식탁', 1], ['합계', '=SUBTOTAL(9,B1:B6)']],
    1,
    '=SUBTOTAL(9,B1:B6)',
    { kind: 'double', total: 'B7', amounts: [2_910_000] },
  ],
  [
    'the rows between two sections',
    [
      ['소파', 3],
      ['소계', '=SUM(B1:B1)'],
      [],
      [],
      [],
      [],
      ['침실'],
      ['침대', 1],
      ['소계', '=SUM(B8)'],
      ['합계', '=B2+B9'],
    ],
    2,
    '=B2+B9',
    { kind: 'missing', total: 'B10', amounts: [1_500_000, 913_500, 500_000] },
  ],
])('tells the user when a quote is pasted into %s', (_name, list, row, total, problem) => {
  const { paste, problems, formula, write, undo, redo, close } = openWorkbook({ Kitchen: list });
  paste(row, [...QUOTE, ['합계', 2_910_000]]);
  expect(list.map((_, index) => formula(index, 1))).toContain(total);
  write(20, 0, [['Note']]);
  undo();
  expect(problems).toEqual([problem]);
  undo();
  expect(problems).toEqual([]);
  redo();
  expect(problems).toEqual([problem]);
  close();
});

test.each([
  ['=SUM(', [{ kind: 'double', total: 'B6', amounts: [24] }]],
  // It leaves out other SUBTOTAL formulas.
  ['=SUBTOTAL(9,', []],
])('checks pasted formulas when they have results: %s', async (sum, expected) => {
  const list = [[5, '=A1*2'], [], [], [], [7, '=A5*2'], [null, `${sum}B1:B5)`]];
  const { paste, problems, injector, close } = openWorkbook({ Kitchen: list });
  paste(1, [
    [5, '=A2*2'],
    [7, '=A3*2'],
    ['소계', `${sum}B2:B3)`],
  ]);
  await whenCalculated(injector);
  expect(problems).toEqual(expected);
  close();
});

test('accepts a total that leaves out a copied subtotal without a name', async () => {
  const list = [[5, '=A1*2'], [], [], [], [null, '=SUM(B1:B3)']];
  const { paste, problems, injector, close } = openWorkbook({ Kitchen: list });
  const section = [
    [5, '=A2*2'],
    [7, '=A3*2'],
    [null, '=SUM(B2:B3)'],
  ];
  paste(1, section, true);
  await whenCalculated(injector);
  expect(problems).toEqual([]);
  close();
});

test.each<[string, Value[][]]>([
  ['typed totals', [...QUOTE, ['합계', 2_910_000]]],
  ['calculated totals', [...QUOTE, ['공급가액', '=SUM(B4:B6)'], ['부가세', '=ROUND(B7/10,0)'], ['합계', '=B7+B8']]],
])('adds items to both totals after pasting a quote with %s', async (_name, rows) => {
  const { paste, problems, insertRow, write, formula, close } = openWorkbook({ Kitchen: listFor(rows) });
  paste(3, rows);
  await insertRow(6);
  write(6, 0, [['배수구', 70_000]]);
  expect([formula(rows.length + 4, 1), problems]).toEqual(['=SUM(B2:B7)', []]);
  expect(formula(7, 1)).toBe(rows.length > 4 ? '=SUM(B4:B7)' : null);
  close();
});

test.each([
  ['=SUM($E$2:$E$9)*1.1', '=C10*D10', '=SUM($E$2:$E$10)*1.1'],
  ['=SUMIFS(E2:E9,$B$2:$B$9,"E2:E9")', 5, '=SUMIFS(E2:E10,$B$2:$B$10,"E2:E9")'],
  ['=SUMPRODUCT(D2:D9,E2:E9)', 5, '=SUMPRODUCT(D2:D10,E2:E10)'],
  ['=SUM(E2:E9)', '=C10*$H$1', '=SUM(E2:E10)'],
  ['=SUM(E2:E9)', "=거실!E20+SUM('Bath 2'!E2:E9)", '=SUM(E2:E10)'],
  ['=SUM(E2:E9)', '=IF(C10="A4",D10,D10*LOG10(100))', '=SUM(E2:E10)'],
  // These are no items of the table, or not the range above.
  ['=SUM(E2:E9)', '=SUM(E2:E9)*0.1', '=SUM(E2:E9)'],
  ['=SUM(E2:E9)', '=$D$8*0.1', '=SUM(E2:E9)'],
  ['=SUM(E2:E90)', 5, '=SUM(E2:E90)'],
  ['=SUM(AE2:AE9)', 5, '=SUM(AE2:AE9)'],
  ['=SUM(Sheet2!E2:E9)', 5, '=SUM(Sheet2!E2:E9)'],
])('changes the total %s to fit %s in the row above', (total, entry, expected) => {
  const items = Array.from({ length: 8 }, () => [null, null, null, null, 1]);
  const { write, formula, close } = openWorkbook({
    Kitchen: [[], ...items, [null, null, null, 2], [null, null, null, null, total]],
  });
  write(9, 4, [[entry]]);
  expect(formula(10, 4)).toBe(expected);
  close();
});

test.each([
  ['=SUM(prices)', 'Kitchen!$A$2:$A$4', '=SUM(prices)'],
  ['=SUM(A2:A3)', 'Kitchen!$A$2:$A$4', '=SUM(A2:A4)'],
  ['=SUM(Prices)+A4', 'Kitchen!$A$2:$A$3', '=SUM(Prices)+A4'],
  // A subtotal of the last item.
  ['=SUM(A3:A3)', 'Kitchen!$A$2:$A$4', '=SUM(A3:A4)'],
])('adds a new item to the named list above %s', (total, expected, totalAfter) => {
  const { injector, type, total: shownTotal, undo, redo, close } = openColumn(['Price', 5, 7, null, total]);
  const commands = injector.get(ICommandService);
  const name = { unitId: 'w', id: 'n', name: 'Prices', formulaOrRefString: 'Kitchen!$A$2:$A$3' };
  commands.syncExecuteCommand(SetDefinedNameMutation.id, name);
  const cells = () => injector.get(IDefinedNamesService).getValueById('w', 'n')?.formulaOrRefString;
  type(3, 9);
  expect([cells(), shownTotal()]).toEqual([expected, totalAfter]);
  undo();
  expect([cells(), shownTotal()]).toEqual([name.formulaOrRefString, total]);
  redo();
  expect([cells(), shownTotal()]).toEqual([expected, totalAfter]);
  close();
});

test('changes only totals below the list with the same range', async () => {
  const { write, formula, dragRows, undo, close } = openWorkbook({
    Kitchen: [
      ['Price', null, '=SUM(A2:A4)*1.1'],
      [5, '=SUM(A$2:A2)', '=A2/SUM(A$2:A$4)'],
      [7, '=SUM(A$2:A3)', '=SUM(A2:A3)'],
      [9, '=SUM(A$2:A4)', '=A4/SUM(A$2:A$4)'],
      [],
      ['=SUM(A2:A4)'],
      ['=SUM(A2:A4)*0.1'],
      ['=SUM(A3:A4)'],
    ],
    Summary: [['=SUM(Kitchen!A2:A4)'], ['=SUM(A2:A4)']],
  });
  const shown = () => [
    ...[5, 6, 7].map((row) => formula(row)),
    ...[1, 2, 3].map((row) => formula(row, 1)),
    ...[0, 1, 2, 3].map((row) => formula(row, 2)),
    ...[0, 1].map((row) => formula(row, 0, 'Summary')),
  ];
  const before = shown();
  write(4, 0, [[1]]);
  expect(shown()).toEqual([...['=SUM(A2:A5)', '=SUM(A2:A5)*0.1', '=SUM(A3:A4)'], ...before.slice(3)]);
  undo();
  expect(shown()).toEqual(before);
  // The first item becomes the last one.
  await dragRows(1, 4);
  expect(shown()).toEqual([
    ...['=SUM(A2:A4)', '=SUM(A2:A4)*0.1', '=SUM(A2:A3)'],
    ...['=SUM(A$2:A2)', '=SUM(A$2:A3)', '=SUM(A$2:A4)'],
    ...['=SUM(A2:A4)*1.1', '=SUM(A2:A2)', '=A3/SUM(A$2:A$4)', '=A4/SUM(A$2:A$4)'],
    ...['=SUM(Kitchen!A2:A4)', '=SUM(A2:A4)'],
  ]);
  undo();
  expect(shown()).toEqual(before);
  close();
});

test('adds new items to summaries of the whole list, wherever they are', () => {
  const running = '=SUMIF(A$2:A3,A3,B$2:B3)';
  const { write, formula, undo, close } = openWorkbook({
    Kitchen: [
      ['Group', 'Price', '=SUMIF(A2:A3,"Floor",B2:B3)'],
      ['Floor', 5, '=SUMIFS($B$2:$B$3,$A$2:$A$3,"Floor")'],
      ['Walls', 7, running],
      [],
      ['Total', '=SUM(B2:B3)', '=SUMIF(A2:A2,"Floor",B2:B2)'],
    ],
    Summary: [['=SUMIF(Kitchen!A2:A3,"Floor",Kitchen!B2:B3)'], ['=SUMIF(A2:A3,"Floor",B2:B3)']],
  });
  const shown = () => [
    ...[0, 1, 2, 4].map((row) => formula(row, 2)),
    ...[0, 1].map((row) => formula(row, 0, 'Summary')),
  ];
  const before = shown();
  write(3, 0, [['Floor', 9]]);
  expect(shown()).toEqual([
    '=SUMIF(A2:A4,"Floor",B2:B4)',
    '=SUMIFS($B$2:$B$4,$A$2:$A$4,"Floor")',
    running,
    '=SUMIF(A2:A2,"Floor",B2:B2)',
    '=SUMIF(Kitchen!A2:A4,"Floor",Kitchen!B2:B4)',
    '=SUMIF(A2:A3,"Floor",B2:B3)',
  ]);
  undo();
  expect(shown()).toEqual(before);
  close();
});

test('keeps the total of a list beside the new item out of the sum of both lists', () => {
  const { write, formula, close } = openWorkbook({
    Kitchen: [[5, 4], [7, 8], [null, '=SUM(B1:B2)'], ['=SUM(A1:A2)'], ['=SUM(A1:A2)+SUM(B1:B2)']],
  });
  write(2, 0, [[9]]);
  expect([formula(3), formula(4)]).toEqual(['=SUM(A1:A3)', '=SUM(A1:A3)+SUM(B1:B2)']);
  close();
});

test('adds pasted rows to the total if they begin in its empty rows', () => {
  const { write, formula, undo, close } = openWorkbook({ Kitchen: [['Price'], [], [], [], [], [], ['=SUM(A2:A3)']] });
  write(1, 0, [[5], [7], ['TBD'], [9], [1]]);
  expect(formula(6)).toBe('=SUM(A2:A6)');
  undo();
  expect(formula(6)).toBe('=SUM(A2:A3)');
  close();
});

test('adds a new column to the row totals on its right', async () => {
  const { insertColumn, formula, undo, close } = openWorkbook({
    Kitchen: [
      ['Door', 5, 7, '=SUM(B1:C1)', '=AVERAGE(B1:C1)', '=SUM(C1:C1)'],
      ['Sink', 1, 2, '=SUM(B2:C2)', '=SUM(B2:C2)/SUM(B$3:C$3)'],
      [null, '=SUM(B1:B2)', '=SUM(C1:C2)', '=SUM(B1:C2)', '=AVERAGE(B1:C2)'],
      [null, null, null, null, '=SUM(B1:C1)'],
    ],
    Summary: [['=SUM(Kitchen!B1:C2)']],
  });
  const totals = (first: number) =>
    [0, 1, 2, 3].map((row) =>
      [0, 1, 2]
        .map((column) => formula(row, first + column) ?? '')
        .join(' ')
        .trim(),
    );
  const before = totals(3);
  await insertColumn(3);
  expect(totals(4)).toEqual([
    '=SUM(B1:D1) =AVERAGE(B1:D1) =SUM(C1)',
    '=SUM(B2:D2) =SUM(B2:D2)/SUM(B$3:D$3)',
    '=SUM(B1:D2) =AVERAGE(B1:D2)',
    '=SUM(B1:C1)',
  ]);
  expect([formula(2, 2), formula(0, 0, 'Summary')]).toEqual(['=SUM(C1:C2)', '=SUM(Kitchen!B1:C2)']);
  undo();
  expect(totals(3)).toEqual(before);
  close();
});

test('adds a new column to the named cells of a row total', async () => {
  const { insertColumn, formula, injector, undo, close } = openWorkbook({
    Kitchen: [['Door', 100, 200, 300, '=SUM(Months)', '=SUM(Pair)']],
  });
  const names = { Months: 'Kitchen!$B$1:$D$1', Pair: 'Kitchen!$B$1:$C$1' };
  for (const [name, formulaOrRefString] of Object.entries(names))
    injector
      .get(ICommandService)
      .syncExecuteCommand(SetDefinedNameMutation.id, { unitId: 'w', id: name, name, formulaOrRefString });
  const cellsOf = (name: string) => injector.get(IDefinedNamesService).getValueByName('w', name)?.formulaOrRefString;
  await insertColumn(4);
  expect([formula(0, 5), cellsOf('Months'), cellsOf('Pair')]).toEqual([
    '=SUM(Months)',
    'Kitchen!$B$1:$E$1',
    names.Pair,
  ]);
  undo();
  expect(cellsOf('Months')).toBe(names.Months);
  close();
});

test('adjusts row totals and whole columns when a column is dragged', async () => {
  const { dragColumn, formula, undo, close } = openWorkbook({
    Kitchen: [['Door', 5, 7, 9, 1, '=SUM(B1:D1)', '=SUM(B1:B9)/SUM(E:E)']],
  });
  const totals = () => [formula(0, 5), formula(0, 6)];
  await dragColumn(1, 4);
  expect(totals()).toEqual(['=SUM(B1:D1)', '=SUM(D1:D9)/SUM(E:E)']);
  undo();
  await dragColumn(4, 1);
  expect(totals()).toEqual(['=SUM(C1:E1)', '=SUM(C1:C9)/SUM(B:B)']);
  close();
});

test.each<[string, Value[][], row: number, entry: Value[]]>([
  [
    'the sums of rooms in another tab',
    [
      ['Room', 'Item', 'Price'],
      ['Living room', 'Sofa', 5],
      ['Living room', 'Table', 7],
    ],
    3,
    ['Bedroom', 'Bed', 9],
  ],
  [
    'the sums of quarters beside their months',
    [
      ['January', null, 5],
      ['February', null, 7],
      ['March', null, 9, '=SUM(C2:C3)'],
    ],
    3,
    ['April', null, 4],
  ],
  [
    'a sum above its list when a deposit is typed below',
    [
      ['Total', null, '=SUM(C2:C3)'],
      ['Sofa', null, 5],
      ['Table', null, 7],
    ],
    3,
    ['Deposit', null, 2],
  ],
  [
    'the sum of the first quarter beside a list with a total',
    [['Month'], ['January', null, 5], ['March', null, 7, '=SUM(C2:C3)'], [], ['Total', null, '=SUM(C2:C3)']],
    3,
    ['April', null, 4],
  ],
])('keeps %s', (_name, rows, row, entry) => {
  const { write, formula, close } = openWorkbook({ Kitchen: rows, Summary: [['=SUM(Kitchen!C2:C3)']] });
  const sums = () => [formula(0, 2), formula(2, 3), formula(0, 0, 'Summary')];
  const before = sums();
  write(row, 0, [entry]);
  expect(sums()).toEqual(before);
  close();
});

test('adds a new item to the total and the sums of rooms above its list', () => {
  const { write, formula, undo, close } = openWorkbook({
    Kitchen: [
      ['Total', null, null, '=SUM(D3:D5)', 'Bath', '=SUMIF(A3:A5,E1,D3:D5)', '=AVERAGE(D3:D90)'],
      ['Room', 'Count', 'Price', 'Amount'],
      ['Bath', 1, 5, '=B3*C3'],
      ['Bath', 2, 7, '=B4*C4'],
      ['Hall', 2, 9, '=B5*C5'],
    ],
  });
  write(5, 0, [['Bath', 3, 4]]);
  expect([formula(5, 3), formula(0, 3), formula(0, 5)]).toEqual(['=B6*C6', '=SUM(D3:D6)', '=SUMIF(A3:A6,E1,D3:D6)']);
  undo();
  expect(formula(0, 3)).toBe('=SUM(D3:D5)');
  close();
});

test.each<[string, Value[][]]>([
  [
    'of the first quarter when the next one begins',
    [
      ['Q1', null, null, '=SUM(D4:D5)'],
      ['Q2', null, null, '=SUM(D6:D7)'],
    ],
  ],
  [
    'of the first room when another one follows',
    [
      ['Bath', null, null, '=SUM(D4:D5)'],
      ['All', null, null, '=SUM(D4:D90)'],
    ],
  ],
  [
    'when a discount is typed below',
    [
      ['Total', null, null, '=SUM(D4:D5)'],
      ['To pay', null, null, '=D1-D6'],
    ],
  ],
])('keeps the total above a list %s', (_name, totals) => {
  const { write, formula, close } = openWorkbook({
    Kitchen: [...totals, ['Item', 'Count', 'Price', 'Amount'], ['Sink', 1, 5, '=B4*C4'], ['Tub', 2, 7, '=B5*C5']],
  });
  write(5, 0, [['Lamp', 3, 4]]);
  expect([formula(5, 3), formula(0, 3)]).toEqual(['=B6*C6', '=SUM(D4:D5)']);
  close();
});

test('adds all amounts without names that were copied within the program', () => {
  const { paste, formula, close } = openWorkbook({ Kitchen: [['Sink', 5], [], [], [], ['Total', '=SUM(B1:B1)']] });
  paste(
    1,
    [10, 7, 17].map((amount) => [null, amount]),
    true,
  );
  expect(formula(4, 1)).toBe('=SUM(B1:B4)');
  close();
});

const ROOMS: Value[][] = [
  ['Item', 'Count', 'Price'],
  [1, 'Bath'],
  ['Sink', 1, 5],
  ['Bath total', null, '=SUM(C3:C3)'],
  ['Bedroom'],
  ['Bed', 1, 7],
  ['Bedroom total', null, '=SUM(C6:C6)'],
];

test.each<[string, row: number, entries: Value[][], string]>([
  ['a first item below the title', 5, [['Lamp', 1, 9]], '=SUM(C3) =SUM(C6:C7)'],
  ['a first item below a title with a number', 2, [['Tub', 1, 9]], '=SUM(C3:C4) =SUM(C7)'],
  [
    'two first items',
    5,
    [
      ['Lamp', 1],
      ['Desk', 1, 9],
    ],
    '=SUM(C3) =SUM(C6:C8)',
  ],
  ['no item above the title', 4, [['Delivery', 1, 9]], '=SUM(C3) =SUM(C7)'],
  ['no item of a new section above', 4, [['Kitchen'], ['Oven', 1, 9]], '=SUM(C3) =SUM(C8)'],
  ['no item between the heading and the first title', 1, [['Plan', 1, 9]], '=SUM(C4) =SUM(C7)'],
])('adds to the totals of sections: %s', async (_name, row, entries, expected) => {
  const { insertRow, write, formula, close } = openWorkbook({ Kitchen: ROOMS });
  await insertRow(row, row + entries.length - 1);
  for (const [index, values] of entries.entries()) write(row + index, 0, [values]);
  const formulas = Array.from({ length: 12 }, (_, index) => formula(index, 2));
  expect(formulas.filter(Boolean).join(' ')).toBe(expected);
  close();
});

test.each<[string, Value[][], row: number, string]>([
  [
    'the total below them',
    [
      ['Item', 'Price'],
      ['Oak', 5],
      ['Total', '=SUM(B2:B2)'],
    ],
    1,
    '=SUM(B2:B5)',
  ],
  [
    'no total of the next section',
    [
      ['Oak', 5],
      ['Total', '=SUM(B1:B1)'],
      ['Tile', 7],
      ['Total', '=SUM(B3:B3)'],
    ],
    2,
    '=SUM(B6)',
  ],
])('adds three new first items whose names are typed before the prices to %s', async (_name, rows, row, expected) => {
  const { insertRow, write, formula, undo, close } = openWorkbook({ Kitchen: rows });
  await insertRow(row, row + 2);
  write(row, 0, [['Elm'], ['Fir'], ['Pine']]);
  for (const [index, price] of [1, 2, 3].entries()) write(row + index, 1, [[price]]);
  expect(formula(rows.length + 2, 1)).toBe(expected);
  for (let step = 0; step < 5; step += 1) undo();
  expect(formula(rows.length - 1, 1)).toBe(rows.at(-1)?.[1]);
  close();
});

test.each<Value[][]>([[['Bedroom', 12.5]], [['Bedroom', null, null, null, null, 3]]])(
  'adds a first item to the subtotal below a title that contains a number: %j',
  async (title) => {
    const { insertRow, write, formula, close } = openWorkbook({ Kitchen: ROOMS.with(4, title) });
    await insertRow(5);
    write(5, 0, [['Lamp', 1, 9]]);
    expect([formula(3, 2), formula(7, 2)]).toEqual(['=SUM(C3)', '=SUM(C6:C7)']);
    close();
  },
);

test.each<[string, headings: Value[], pattern: string, expected: string]>([
  ['years', ['Cost', 2025, 2026], '', '=SUM(B2:B4) =SUM(C2:C4)'],
  ['months', ['Cost', 7, 8], '', '=SUM(B2:B4) =SUM(C2:C4)'],
  ['dates', ['Cost', 46_023, 46_054], 'yyyy-mm', '=SUM(B2:B4) =SUM(C2:C4)'],
  ['sizes of apartments', ['Item', 59, 84], '', '=SUM(B2:B4) =SUM(C2:C4)'],
  ['no amounts that were left out', ['Pine', 500, 900], '', '=SUM(B3:B4) =SUM(C3:C4)'],
])('adds a first item to the totals below these headings: %s', async (_name, headings, pattern, expected) => {
  const rows = [headings, ['Oak', 5, 6], ['Ash', 7, 8], ['Total', '=SUM(B2:B3)', '=SUM(C2:C3)']];
  const { insertRow, write, formula, cell, injector, close } = openWorkbook({ Kitchen: rows });
  const style = { type: 'n', value: { pattern } };
  const format = { unitId: 'w', subUnitId: 'Kitchen', range: cell(0, 1, 0, 2), style };
  if (pattern) injector.get(ICommandService).syncExecuteCommand(SetStyleCommand.id, format);
  await insertRow(1);
  write(1, 0, [['Elm', 1000, 2000]]);
  expect([formula(4, 1), formula(4, 2)].join(' ')).toBe(expected);
  close();
});

test.each([
  ['first', 1, { startRow: 1, endRow: 2 }, '=$B2>6'],
  ['last', 3, { startRow: 2, endRow: 3 }, '=$B3>6'],
])('colors a new %s item like the others of its list', (_name, row, rows, value) => {
  const cells: Value[][] = [['Item', 'Price'], [], ['Oak', 5, null, 'Hall'], [], ['Total', '=SUM(B3:B3)']];
  const { write, cell, injector, undo, close } = openWorkbook({ Kitchen: cells });
  const model = injector.get(ConditionalFormattingRuleModel);
  const rule = { type: 'highlightCell', subType: 'formula', value: '=$B3>6', style: {} } as never;
  const otherList = cell(2, 3);
  const format = { cfId: 'a', ranges: [cell(2, 0, 2, 1), otherList], stopIfTrue: false, rule };
  // The editor changes the rule itself.
  model.addRule('w', 'Kitchen', structuredClone(format));
  write(row, 0, [['Elm', 8]]);
  expect(model.getRule('w', 'Kitchen', 'a')).toMatchObject({ ranges: [rows, otherList], rule: { value } });
  undo();
  expect(model.getRule('w', 'Kitchen', 'a')).toMatchObject(format);
  close();
});

test.each<[string, pattern: string, isBold: boolean, old: string | null, expected: string]>([
  ['a bold year replaces a heading below other content', '', true, 'Last year', '=SUM(B4:B5)'],
  ['a date replaces a heading below other content', 'yyyy-mm', false, 'Last year', '=SUM(B4:B5)'],
  ['a date is the first heading', 'yyyy-mm', false, null, '=SUM(B4:B5)'],
  ['a price replaces a text', '', false, 'TBD', '=SUM(B3:B5)'],
])('adds only prices to the total: %s', (_name, pattern, isBold, old, expected) => {
  const rows = [['Client', 'Kim'], [], ['Cost', old], ['Oak', 5], ['Ash', 7], ['Total', '=SUM(B4:B5)']];
  const { write, makeBold, formula, cell, injector, close } = openWorkbook({ Kitchen: rows });
  if (isBold) makeBold(cell(2, 0, 2, 1));
  const style = { type: 'n', value: { pattern } };
  const format = { unitId: 'w', subUnitId: 'Kitchen', range: cell(2, 1), style };
  if (pattern) injector.get(ICommandService).syncExecuteCommand(SetStyleCommand.id, format);
  write(2, 1, [[2025]]);
  expect(formula(5, 1)).toBe(expected);
  close();
});

test('adds new hours to the total', () => {
  const { write, formula, cell, injector, close } = openWorkbook({ Hours: [[0.25], [0.125], [], ['=SUM(A1:A2)']] });
  const format = {
    unitId: 'w',
    subUnitId: 'Hours',
    range: cell(0, 0, 2),
    style: { type: 'n', value: { pattern: 'h:mm' } },
  };
  injector.get(ICommandService).syncExecuteCommand(SetStyleCommand.id, format);
  write(2, 0, [[0.5]]);
  expect(formula(3)).toBe('=SUM(A1:A3)');
  close();
});

test('counts a new section above a list only once after it got its own subtotal', async () => {
  const { insertRow, write, formula, undo, close } = openWorkbook({
    Kitchen: [
      ['Item', 'Price'],
      ['Oak', 5],
      ['Ash', 7],
      ['Total', '=SUM(B2:B3)'],
      ['With VAT', '=SUM(B2:B3)*1.1'],
    ],
  });
  await insertRow(1, 4);
  write(1, 0, [['Walls']]);
  write(2, 0, [
    ['Paint', 8],
    ['Paper', 9],
  ]);
  const totals = () => [formula(7, 1), formula(8, 1)];
  expect(totals()).toEqual(['=SUM(B2:B7)', '=SUM(B2:B7)*1.1']);
  write(4, 0, [['Walls total', '=SUM(B3:B4)']]);
  expect(totals()).toEqual(['=SUM(B6:B7)', '=SUM(B6:B7)*1.1']);
  undo();
  expect(totals()).toEqual(['=SUM(B2:B7)', '=SUM(B2:B7)*1.1']);
  close();
});

const SECTIONS: Value[][] = [
  ['Item', 'Price'],
  ['Floor'],
  ['Oak', 1],
  ['Ash', 2],
  ['Elm', 4],
  ['Floor total', '=SUM(B3:B5)'],
  ['Walls'],
  ['Paint', 8],
  ['Paper', 16],
  ['Walls total', '=SUM(B8:B9)'],
  ['With VAT', '=SUM(B3:B5)*1.1+SUM(B8:B9)*1.1'],
];

test.each(Array.from({ length: 24 }, (_, seed) => seed))(
  'keeps all totals right after random edits (%i)',
  async (seed) => {
    const workbook = openWorkbook({
      Kitchen: SECTIONS,
      Ideas: Array.from({ length: 40 }, (_, row) => ['Idea', 1000 + row]),
    });
    const { value, formula, cell } = workbook;
    let state = seed + 1;
    /** Returns a whole number below `limit`. */
    const random = (limit: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % limit;
    };
    const rowOf = (text: string) =>
      Array.from({ length: 150 }, (_, row) => row).find((row) => value(row) === text) ?? 0;
    const totalOf = (title: string) => formula(rowOf(`${title} total`), 1);
    /** The first and the last row of each section, without its title. */
    const sections = () => ['Floor', 'Walls'].map((title) => [rowOf(title) + 1, rowOf(`${title} total`) - 1] as const);
    const rowsOf = ([first, last]: readonly [number, number]) =>
      Array.from({ length: last - first + 1 }, (_, index) => first + index);
    const amountAt = (row: number) => Number(value(row, 1) ?? 0);
    const sumOf = (text: string | null) =>
      referencesIn(text ?? '').reduce(
        (sum, { rows }) => sum + rowsOf(rows).reduce((result, row) => result + amountAt(row), 0),
        0,
      );
    const shown = () =>
      JSON.stringify(Array.from({ length: 60 }, (_, row) => [value(row), formula(row, 1) ?? value(row, 1)]));
    const log: string[] = [];
    for (let step = 0; step < 40; step += 1) {
      // Empty cells often have a format.
      if (seed % 2 > 0) workbook.makeBold(cell(0, 0, 60, 1));
      const from = sections()[random(2)] ?? [0, 0];
      const to = sections()[random(2)] ?? from;
      const items = rowsOf(from).filter((row) => amountAt(row) > 0);
      const gaps = rowsOf(to).filter((row) => amountAt(row) === 0);
      const item = items[random(items.length)] ?? 0;
      const gap = gaps[random(gaps.length || 1)];
      const place = to[0] + random(to[1] - to[0] + 2);
      const isPair = items.length > 2 && items.includes(item + 1);
      const before = shown();
      const action = random(10);
      const price = 2 ** (5 + step);
      log.push(JSON.stringify({ action, item, gap, place, from, to, totals: ['Floor', 'Walls'].map(totalOf) }));
      if (action === 0) await workbook.insertRow(place);
      else if (action === 1 && gap) workbook.write(gap, 0, [['New', price]]);
      else if (action === 2 && gaps.includes(item + 1)) await workbook.fillDown(item, 1, item + 1);
      else if (action === 3 && gap && items.length > 0)
        await workbook.cut(cell(item, 0, item, 1), cell(gap, 0, gap, 1));
      else if (action === 4 && items.length > 0) await workbook.dragRows(item, place);
      else if (action === 5 && items.length > 1) await workbook.removeRow(item);
      else if (action === 6) {
        const rows = rowsOf([items[0] ?? 0, items.at(-1) ?? 0]);
        const order = Object.fromEntries(rows.map((row, index) => [row, rows.at(-1 - index) ?? row]));
        await workbook.reorder(cell(rows[0] ?? 0, 0, rows.at(-1), 1), order);
      } else if (action === 7 && gap) await workbook.cut(cell(step, 0, step, 1), cell(gap, 0, gap, 1), 'Ideas');
      else if (action === 8 && isPair && place !== item + 1) await workbook.dragRows(item, place, item + 1);
      else if (action === 9 && isPair && gaps.includes(item + 2))
        await workbook.cut(cell(item, 0, item + 1, 1), cell(item + 1, 0, item + 2, 1));
      else continue;
      const after = shown();
      const sums = sections().map((rows) => rowsOf(rows).reduce((sum, row) => sum + amountAt(row), 0));
      const subtotals = ['Floor', 'Walls'].map((title) => sumOf(totalOf(title)));
      const all = sumOf(formula(rowOf('With VAT'), 1));
      expect({ subtotals, all }, log.slice(-3).join('\n')).toEqual({
        subtotals: sums,
        all: (sums[0] ?? 0) + (sums[1] ?? 0),
      });
      if (after === before) continue;
      workbook.undo();
      expect(shown(), log.slice(-3).join('\n')).toBe(before);
      workbook.redo();
      expect(shown(), log.slice(-3).join('\n')).toBe(after);
    }
    workbook.close();
  },
);

const upTo = (random: () => number, max: number) => 1 + Math.floor(random() * max);

const SUBTOTALS: [string, ...string[]] = [
  '소계',
  '계',
  '합계',
  '목공사 소계',
  '소 계 (VAT 별도)',
  'Subtotal',
  '목공사 계',
];
const TOTALS: [string, ...string[]] = ['합계', '총액(만원 미만 절사)', '견적금액', '총 합계', '총 결제액', 'Total'];

/** Returns the rows of a supplier's quote, and what its items cost together. */
function randomQuote(random: () => number) {
  const rows: Value[][] = [];
  let cost = 0;
  const round = (amount: number) => (random() < 0.5 ? Math.floor(amount / 10_000) * 10_000 : amount);
  const sections = pickFrom([1, 1, 2, 3], random);
  const hasSubtotals = random() < 0.5;
  for (let section = 0; section < sections; section += 1) {
    if (sections > 1 && random() < 0.7) rows.push([`공간 ${section}`]);
    let sum = 0;
    for (let count = upTo(random, 4); count > 0; count -= 1) {
      const isCoincidence = sum > 0 && random() < 0.1;
      const amount = isCoincidence ? sum : upTo(random, 5_000) * pickFrom([500, 1_000, 10_000], random);
      rows.push([pickFrom(['조명', '문', '타일', '철거'], random), amount]);
      sum += amount;
    }
    if (hasSubtotals) rows.push([pickFrom(SUBTOTALS, random), round(sum)]);
    cost += sum;
  }
  if (random() < 0.2) {
    rows.push(['특별 할인', -50_000]);
    cost -= 50_000;
  }
  const net = round(cost);
  const hasTax = random() < 0.3;
  if (hasTax) rows.push(['공급가액', net], ['부가세', Math.round(net / 10)]);
  if (hasTax || random() < 0.6) rows.push([pickFrom(TOTALS, random), hasTax ? Math.round(net * 1.1) : net]);
  return { rows, cost };
}

test('adds all items of random quotes to the total once, or tells the user', () => {
  const wrong: unknown[] = [];
  for (let seed = 1; seed <= 100; seed += 1) {
    const random = seededRandom(`pasted quote ${seed}`);
    const { rows, cost } = randomQuote(random);
    const old = Array.from({ length: upTo(random, 3) }, (): Value[] => ['소파', upTo(random, 900) * 10_000]);
    const position = upTo(random, old.length + 1) - 1;
    const last = old.length + rows.length + 1;
    const isFirst = position === 0;
    const isLast = position === old.length;
    const range = `B${isFirst ? rows.length + 2 : 2}:B${isLast ? old.length + 1 : last}`;
    const { paste, problems, formula, value, close } = openWorkbook({
      Kitchen: [
        ['품명', '금액'],
        ...old.slice(0, position),
        ...rows.map(() => []),
        ...old.slice(position),
        ['합계', `=SUM(${range})`],
      ],
    });
    paste(position + 1, rows);
    const read = referencesIn(formula(last, 1) ?? '').flatMap((reference) => indexesFrom(...reference.rows));
    const sum = read.reduce((total, row) => total + Number(value(row, 1)), 0);
    const expected = old.reduce((total, [, amount]) => total + Number(amount), cost);
    if (sum !== expected && problems.length === 0) wrong.push({ seed, rows, formula: formula(last, 1), sum, expected });
    close();
  }
  expect(wrong).toEqual([]);
});
