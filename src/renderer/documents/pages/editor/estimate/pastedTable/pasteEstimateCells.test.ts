/*
 * Pastes copied tables into an estimate and checks the resulting rows together with what the paste
 * reports about them. The tests hand lines of cells, often written as text with "|" between them,
 * to `pasteEstimateCells` along with an estimate and the cell where the paste starts. The start
 * field matters as much as the content, since the same numbers can be quantities, prices or
 * amounts. Besides the rows, the result tells which cells and rows were lost, which numbers
 * changed, whether the copied total fits and whether prices include VAT. Many expectations rest on
 * arithmetic within the copied table, so changing one number in a case can change how its columns
 * are read.
 */
import { expect, test } from 'vitest';
import { createEstimateData, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { pasteEstimateCells } from './pasteEstimateCells.ts';

const row = (d: string, q: string, u: string, p: string): EstimateItem => ({ d, q, u, p });

test('keeps article numbers in parentheses, but reads such prices as negative', () => {
  // The same notation means different things by column. "(2121)" is in the specification column
  // and joins the name, while "(5000)" is an amount and becomes -5000. The discount has no unit
  // price, so its amount is used as the price.
  const lines = [
    ['품명', '규격', '수량', '단가', '금액'],
    ['페인트', '(2121)', '2', '50000', '100000'],
    ['할인', '', '', '', '(5000)'],
  ];
  const { data } = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, lines);
  expect(data.items).toEqual([row('페인트 (2121)', '2', '', '50000'), row('할인', '', '', '-5000')]);
});

test('pastes cells of a spreadsheet into rows, and counts what does not fit', () => {
  // Prices are whole won, so 9,500.50 is cut to 9500 and 18 × 9500 no longer gives the copied
  // 171,009, which is the one changed amount. The sign of a quantity moves to the price: -2.00049
  // × 30,000.50 becomes 2 × -30000, and (1) × -7000 becomes 1 × 7000 because two negatives cancel
  // out.
  const lines = [
    ['Skirting', '18.00', 'm', '9,500.50', '171,009'],
    ['Discount', '', '', '△50,000'],
    ['Door', 'two', 'ea', '350000'],
    ['Insurance', '3.545%', '', '1000000'],
    ['Screw', '100', 'ea', '12,5'],
    ['Returned', '-2.00049', 'ea', '₩30,000.50'],
    ['Credit', '(1)', 'ea', '-7000'],
  ];
  const { data, ...skipped } = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, lines);
  expect(data.items).toEqual([
    row('Skirting', '18.00', 'm', '9500'),
    row('Discount', '', '', '-50000'),
    row('Door', '0', 'ea', '350000'),
    row('Insurance', '0', '', '1000000'),
    row('Screw', '100', 'ea', ''),
    row('Returned', '2', 'ea', '-30000'),
    row('Credit', '1', 'ea', '7000'),
  ]);
  // The skipped cells are "two", "3.545%" and "12,5", whose comma doesn't separate thousands. The
  // shortened numbers are both prices with decimals and the quantity -2.00049.
  expect(skipped).toMatchObject({
    skippedCells: 3,
    shortenedNumbers: 3,
    changedAmounts: 1,
    skippedRows: 0,
    differentTotal: null,
  });

  // An unreadable quantity leaves an existing one alone, but an empty one becomes 0. The pastes
  // below all start from the same `data`, so their expectations also fail if a paste modifies the
  // estimate that it gets.
  const quantities = pasteEstimateCells(data, { row: 0, field: 'q' }, [['two'], ['two']]).data.items;
  expect(quantities.slice(0, 2)).toEqual([row('Skirting', '18.00', 'm', '9500'), row('Discount', '0', '', '-50000')]);

  // The price is the last field, so there is no place for a name and a price side by side. The
  // estimate stays as it was, and the loss is counted as one cell.
  const names = pasteEstimateCells(data, { row: 0, field: 'p' }, [['Door', '350000']]);
  expect(names).toMatchObject({ data, skippedCells: 1 });

  // A line with nothing but a name is a section title. It must clear the quantity, unit and price
  // of Skirting, or the title would still count as 18 × 9500.
  const section = pasteEstimateCells(data, { row: 0, field: 'd' }, [['Walls'], ['Paint', '2', 'L', '5000']]).data.items;
  expect(section.slice(0, 2), 'title without the old price').toEqual([
    row('Walls', '', '', ''),
    row('Paint', '2', 'L', '5000'),
  ]);

  const numbers = (field: 'q' | 'u', ...lines: string[][]) =>
    pasteEstimateCells(data, { row: 0, field }, lines).data.items.slice(0, 2);
  // The names and units are only there to fill the rows; the comparison below uses just the
  // quantity and the price.
  const priced = [row('Skirting', '1', 'm', '9000'), row('Discount', '2', '', '7000')];
  // 1 and 2 would look like row numbers at the start of a table, but the paste starts in the
  // quantity. The second column skips the unit and becomes the price, because 9000 and 7000 are
  // numbers.
  expect(numbers('q', ['1', '9000'], ['2', '7000']), 'quantities like row numbers').toMatchObject(
    priced.map(({ q, p }) => ({ q, p })),
  );
  // A single column of numbers can't be units, so it moves on to the price. The units and the
  // quantities of the existing rows stay.
  expect(numbers('u', ['9000'], ['7000']), 'prices in the unit').toEqual([
    row('Skirting', '18.00', 'm', '9000'),
    row('Discount', '', '', '7000'),
  ]);

  // "LS" is in the place of the price but isn't a number, so the price comes from the amount:
  // 500000 / 1.
  const lumpSum = pasteEstimateCells(data, { row: 0, field: 'q' }, [['1', 'set', 'LS', '500000']]).data.items;
  expect(lumpSum[0]).toEqual(row('Skirting', '1', 'set', '500000'));

  // 1000000 / 3 isn't a whole price. The amount is kept as a lump sum, and the quantity and the
  // unit are cleared, since 3 × 1000000 would triple it.
  const amounts = pasteEstimateCells(data, { row: 0, field: 'q' }, [['3', 'set', '', '1000000']]).data.items;
  expect(amounts[0]).toEqual(row('Skirting', '', '', '1000000'));

  // Starting at the second row, 99 of the 101 prices fit into 100 rows and two are counted as
  // skipped. The paste adds the rows missing at the end, and the first price, 0, is a real price
  // rather than an empty cell.
  const prices = Array.from({ length: 101 }, (_, index) => [String(index)]);
  const full = pasteEstimateCells(data, { row: 1, field: 'p' }, prices);
  expect(full.data.items).toHaveLength(100);
  expect(full.data.items[1]).toEqual(row('Discount', '', '', '0'));
  expect(full).toMatchObject({ skippedCells: 0, skippedRows: 2 });

  // These are 104 copied lines, but the 52 subtotals need no rows. The limit of 100 has to apply
  // after totals are left out, or the last sections would be cut off although they fit.
  const sections = Array.from({ length: 52 }, () => [DOOR_CELLS, ['Subtotal', '', '', '', '700000']]).flat();
  const withoutTotals = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, sections);
  expect(withoutTotals.data.items).toHaveLength(52);
  expect(withoutTotals.skippedRows).toBe(0);

  // Identical rows are not merged: 100 are kept, and the other 199,900 are counted as skipped. The
  // size also makes any step that compares each row with all others very slow.
  const database = Array.from({ length: 200_000 }, () => DOOR_CELLS);
  const first = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, database);
  expect([first.data.items.length, first.skippedRows]).toEqual([100, 199_900]);
});

test('leaves out the empty rows at the end of a whole sheet', () => {
  // Only row 0 has content. The 999 empty rows below it neither become items nor count as rows
  // that don't fit.
  const sheet = Array.from({ length: 1_000 }, (_, row) => (row ? ['', '', '', '', ''] : DOOR_CELLS));
  const { data, skippedRows } = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, sheet);
  expect([data.items, skippedRows]).toEqual([[DOOR], 0]);
});

test('keeps the rows below an empty row that the user pastes into', () => {
  const names = (items: readonly EstimateItem[]) => items.map(({ d }) => d);
  const pasteBefore = (below: readonly string[]) => {
    // An empty name also gets an empty price, so that the row is really empty and may be filled.
    const items = ['floor', '', ...below].map((name) => row(name, '', '', name && '1000'));
    const lines = ['wiring', 'lamps', 'sockets'].map((name) => [name, '2', 'ea', '5000']);
    return pasteEstimateCells({ ...createEstimateData(), items }, { row: 1, field: 'd' }, lines);
  };
  // Three rows are pasted where two are empty. Wiring and lamps fill these, and sockets is
  // inserted above walls instead of replacing it.
  expect(names(pasteBefore(['', 'walls', 'doors']).data.items)).toEqual([
    'floor',
    'wiring',
    'lamps',
    'sockets',
    'walls',
    'doors',
  ]);
  // With floor, one empty row and 97 others, the estimate has 99 rows. Wiring takes the empty row
  // and lamps is inserted as the 100th; sockets is skipped, because the rows below take
  // precedence. The report lists only the two items that were pasted.
  const many = Array.from({ length: 97 }, (_, index) => `paint ${index}`);
  const full = pasteBefore(many);
  expect(names(full.data.items)).toEqual(['floor', 'wiring', 'lamps', ...many]);
  expect(full).toMatchObject({ skippedRows: 1, report: { items: { length: 2 } } });
});

test('does not keep the price of an earlier item below a new name', () => {
  const items = [row('Lamp', '3', 'ea', '9000')];
  // Consultation replaces Lamp, and "free" is no number. Its price has to become empty, since
  // keeping 9000 would charge for a free item. The word is in both the price and the amount, but
  // it counts as one skipped cell.
  const lines = ['Item|Qty|Price|Amount', 'Consultation||free|free', 'Paint|2|5,000|10,000'].map((line) =>
    line.split('|'),
  );
  const { data, skippedCells } = pasteEstimateCells({ ...createEstimateData(), items }, { row: 0, field: 'd' }, lines);
  expect(data.items).toEqual([row('Consultation', '', '', ''), row('Paint', '2', '', '5000')]);
  expect(skippedCells).toBe(1);
});

test('does not overwrite rows with totals, which are left out', () => {
  const items = ['Paint', 'Floor', 'Walls', 'Lamps'].map((name) => row(name, '', '', '1000'));
  // Four copied lines only need two rows. If the subtotal and the total used up rows as well,
  // Walls and Lamps would be overwritten. `replaced` names the rows that were overwritten, even if
  // the new name is the same.
  const lines = ['Paint|5000', 'Subtotal|5000', 'Floor|7000', 'Total|12000'].map((line) => line.split('|'));
  const { data, replaced } = pasteEstimateCells({ ...createEstimateData(), items }, { row: 0, field: 'd' }, lines);
  expect(data.items.map(({ d, p }) => d + p)).toEqual(['Paint5000', 'Floor7000', 'Walls1000', 'Lamps1000']);
  expect(replaced).toEqual(['Paint', 'Floor']);

  // Without names, only the arithmetic shows the total: 2 × 500 + 3 × 700 = 3100. The report has
  // no name for the line and uses its amount instead, and Walls keeps its values.
  const numbers = ['2|m|500|1000', '3|m|700|2100', '|||3100'].map((line) => line.split('|'));
  const withoutNames = pasteEstimateCells(data, { row: 0, field: 'q' }, numbers);
  expect(withoutNames.data.items.slice(1, 3)).toEqual([row('Floor', '3', 'm', '700'), row('Walls', '', '', '1000')]);
  expect(withoutNames.report).toMatchObject({ leftOut: ['3100'], takenForSums: [] });

  const priced = { ...data, items: [row('Paint', '2', 'm', '500'), row('Walls', '80', 'm', '1000')] };
  // The paste starts in the price, so the second column holds amounts: 2 × 600 = 1200. The last
  // line repeats this sum beside Walls, whose quantity is 80, and as a price it would count as
  // 96000.
  const withTotal = pasteEstimateCells(priced, { row: 0, field: 'p' }, [
    ['600', '1200'],
    ['', '1200'],
  ]);
  expect(withTotal.data.items[1], 'total not multiplied by a quantity').toEqual(row('Walls', '80', 'm', ''));
});

test('reports a sum that differs from the copied total', () => {
  // Joinery is exactly the sum of the door and the handle, 700000 + 36000, but it has its own
  // quantity, unit and price, so it remains an item. The items then add up to 1472000, which fits
  // only the second of the two totals below. The titles Doors and Handles add nothing.
  const lines = [
    ['Doors'],
    DOOR_CELLS,
    ['Handles'],
    ['Handle', '4', 'ea', '9000', '36000'],
    ['Joinery', '1', 'lot', '736000', '736000'],
  ];
  const paste = (end: string[][]) =>
    pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, [...lines, ...end]);
  expect(paste([['Total', '', '', '', '736000']]).differentTotal).toEqual({ sum: 1472000, total: 736000 });
  expect(paste([['Total', '', '', '', '1472000']]).differentTotal).toBeNull();
});

// The two items add up to 60 × 9900 + 2 × 50000 = 694000. If that is the total with VAT, or the
// tax is contained in it (630909 + 63091), the prices include VAT. If the tax comes on top, as in
// 694000 + 69400 = 763400, they don't, even when the total is rounded to 763000 or 760000. A note
// decides only if no total or other note contradicts it, and a remark on one item applies just to
// items, not to the whole table.
test.each([
  ['a total with VAT', '합계 (부가세 포함)|||694000', 'totals'],
  ['an English total with VAT', 'Total incl. VAT|||694000', 'totals'],
  ['the tax in the total', '공급가액|||630909\n부가세|||63091\n합계|||694000', 'totals'],
  ['a total above its VAT', '공급가액|||694000\n부가세|||69400\n합계 (부가세 포함)|||763400', undefined],
  ['a rounded total above its VAT', '합계 (부가세 포함)|||763000', undefined],
  ['a total without VAT', '합계 (부가세 별도)|||694000', undefined],
  ['a note', '부가세 포함 가격입니다', 'remark'],
  ['a note with a rounded total', '총 76만원입니다 (부가세 포함)', undefined],
  ['notes for and against it', '설치비, 부가세 포함\n추가 공사는 부가세 별도', undefined],
  ['a remark on one item', '운반 (부가세 포함)|1|50000|50000', 'items'],
])('tells from %s whether prices include VAT', (_name, end, reason) => {
  const cells = ['품목|수량|단가|금액', '도배|60|9900|594000', '조명|2|50000|100000', ...end.split('\n')];
  const lines = cells.map((line) => line.split('|'));
  const { vatInPrices } = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, lines);
  expect(vatInPrices?.reason).toBe(reason);
});

test('names the copied rows and columns that are not in the sum', () => {
  const report = (...lines: string[]) =>
    pasteEstimateCells(
      createEstimateData(),
      { row: 0, field: 'd' },
      lines.map((line) => line.split('|')),
    ).report;
  // The sum of the prices, 250000 + 200000, already equals the total, so M/D can't be a quantity:
  // 10 × 250000 alone would be larger. Its numbers are kept in the names, and the column is
  // reported as unused. The VAT column is recognized as tax and isn't listed.
  expect(
    report('No|공종|M/D|단가|부가세', '1|목공|10|250000|25000', '2|도장|3|200000|20000', '3|합계||450000|45000'),
  ).toEqual({
    items: [row('목공 10', '', '', '250000'), row('도장 3', '', '', '200000')],
    sum: 450000,
    leftOut: [],
    takenForSums: [],
    possibleSums: [],
    subtracted: [],
    possibleDiscounts: [],
    isConfirmed: true,
    unusedColumns: ['M/D'],
    isPlain: false,
  });
  expect(report('Client|Kim|||', 'Item|Qty|Unit|Price|Amount', 'Door|2|ea|350000|700000').leftOut).toEqual(['Client']);
  // C, Sum A and the VAT all have the amount 1000, so the total 11000 doesn't show which of them
  // belong to it. The paste counts 4000 + 5000 + 1000 + 1000 and reports C and Sum A as possible
  // sums, which `choicesOf` offers to the user as chosen items.
  const withEqualTax = [
    'A|4000',
    'B|5000',
    'Sum|9000',
    'C|1000',
    'Sum A|1000',
    'Subtotal|10000',
    'VAT|1000',
    'Total|11000',
  ];
  expect(report('Item|Price', ...withEqualTax)).toMatchObject({
    sum: 11000,
    possibleSums: [{ d: 'C' }, { d: 'Sum A' }],
  });
  // An amount in dollars must not be taken for won, so the lamp adds nothing to the sum and is
  // named as left out.
  expect(report('Lamp|2|ea|$1,200|$2,400')).toMatchObject({ sum: 0, leftOut: ['Lamp'] });
  // The price within the text of a name isn't added to the sum either. The line is reported, so
  // that the user notices the missing 1,500,000.
  expect(report('철거 150만원 정도', '도배|1440000')).toMatchObject({ sum: 1440000, leftOut: ['철거 150만원 정도'] });
  // These cells are already in the order of the estimate, with at most an amount behind the price,
  // so the paste is plain. The table with M/D above isn't.
  expect(report('Door|2', 'Handle|4')).toMatchObject({ leftOut: [], isPlain: true });
  expect(report('Door|2|ea|350000|700000', 'Fee|||500000')).toMatchObject({ leftOut: [], isPlain: true });
});

/**
 * Tests above use this too, which works because their callbacks run after the whole module is
 * loaded. The table of `test.each` is built at once, so these constants have to stay above it.
 */
const DOOR_CELLS = ['Door', '2', 'ea', '350000', '700000'];
const BOARDS = row('합판 12T', '10', '장', '45000');
const DOOR = row('Door', '2', 'ea', '350000');
// Each case has a name, the copied lines, the expected rows and, if it isn't 0, the number of
// changed amounts. Where names of columns are missing or unknown, products and totals decide: in
// "합판 12T|45,000|10|장|450,000" the price comes before the quantity. Several quantities are
// multiplied, so 3 people for 2 days at 250000 become 6 × 250000 = 1500000. Costs for the same
// item are added up, as in 2 × (100000 + 150000) = 500000 with a price of 250000.
test.each<[string, string[], EstimateItem[], number?]>([
  [
    'specifications',
    ['합판|12T|장|10|45,000|450,000', '타일|600x600|㎡|18.6|45,000|837,000'],
    [BOARDS, row('타일 600x600', '18.6', '㎡', '45000')],
  ],
  ['no amounts', ['합판|12T|장|10|45000'], [BOARDS]],
  ['no units and amounts', ['Door|2|350000'], [row('Door', '2', '', '350000')]],
  [
    'names and prices only',
    ['공종|금액', '철거|1,500,000', '할인|-500', '합계|1,499,500'],
    [row('철거', '', '', '1500000'), row('할인', '', '', '-500')],
  ],
  ['names and quantities only', ['Door|2', 'Handle|4'], [row('Door', '2', 'ea', '9000'), row('Handle', '4', '', '')]],
  ['row numbers and VAT', ['1|합판|12T|10|장|45000|450000|45000', '2|Door||2|ea|350000|700000|70000'], [BOARDS, DOOR]],
  ['material and labor', ['합판|12T|장|10|30000|300000|15000|150000|45000|450000'], [BOARDS]],
  [
    'two heading rows',
    ['품명|규격|단위|수량|재료비||합계|', '||||단가|금액|단가|금액', '합판|12T|장|10|30000|300000|45000|450000'],
    [BOARDS],
  ],
  ['the cost of the studio', ['Item|Cost|Unit price|Unit|Qty', 'Door|200,000|350,000|ea|2'], [DOOR]],
  [
    'the cost of the studio beside a price with an unknown name',
    ['Item|Our cost|Unit|Qty|Selling price|Amount', 'Door|200,000|ea|2|350,000|700,000'],
    [DOOR],
  ],
  [
    'a wholesale price with an unknown name',
    ['품목|도매가|수량|단위|단가|금액', 'Door|200,000|2|ea|350,000|700,000', '합판 12T|9,000|10|장|45,000|450,000'],
    [DOOR, BOARDS],
  ],
  ['a header', ['품명|규격|단위|수 량|단가(원)|공급가액|합계', '합판|12T|장|10|45000|450000|495000'], [BOARDS]],
  ...['일당', '평당단가', '㎡당 단가', '렌탈료(월)'].map((price): [string, string[], ReturnType<typeof row>[]] => [
    `the price "${price}" before the quantity`,
    [`직종|${price}|인원|금액`, '목수|300,000|4|1,200,000'],
    [row('목수', '4', '', '300000')],
  ]),
  [
    'wages beside the cost of materials',
    ['품명|수량|재료비|노임|합계', '목공|2|100000|150000|500000'],
    [row('목공', '2', '', '250000')],
  ],
  [
    'wages before the cost of materials',
    ['품명|노임|재료비|합계', '목공|150000|100000|250000'],
    [row('목공', '', '', '250000')],
  ],
  [
    'the order of the estimate',
    ['Door|2|ea|350000|700000', 'Fee|||500000|500000'],
    [DOOR, row('Fee', '', '', '500000')],
  ],
  [
    'a discount without a price',
    ['Door|2|ea|350000|700000', 'Discount||||-20000', 'Total||||680000'],
    [DOOR, row('Discount', '', '', '-20000')],
  ],
  [
    'discounts without a sign',
    ['철거|1,500,000', '특별 할인|42,000', '합계|1,458,000'],
    [row('철거', '', '', '1500000'), row('특별 할인', '', '', '-42000')],
  ],
  [
    'lump sums without a price',
    ['품명|수량|단위|단가|금액', 'Door|2|ea|350000|700000', '청소|1|식||90000', '이윤 10%||||79000', '합계||||869000'],
    [DOOR, row('청소', '1', '식', '90000'), row('이윤 10%', '', '', '79000')],
  ],
  [
    'units in the quantities',
    ['품명|수량|단가|금액', 'Door|2개|350000|700000', '|3개|10000|30000', '청소|1식||90000', '합계|||820000'],
    [row('Door', '2', '', '350000'), row('', '3', '', '10000'), row('청소', '1', '', '90000')],
  ],
  [
    'section sums',
    [
      '목공|1|식||1150000',
      'Door|2|ea|350000|700000',
      '합판 12T|10|장|45000|450000',
      '합계|||1150000|',
      '부가세||||115000',
    ],
    [row('목공', '', '', ''), DOOR, BOARDS],
  ],
  [
    'a lump sum that is as large as the next price',
    ['Waste|1|lot||700000', 'Door|2|ea|350000|700000', '합판 12T|10|장|45000|450000', 'Total||||1850000'],
    [row('Waste', '1', 'lot', '700000'), DOOR, BOARDS],
  ],
  [
    'a total in the column of the prices',
    ['품명|수량|단위|단가|금액', 'Door|2|ea|350000|700000', '기업이윤||||70000', '합계|||770000|'],
    [DOOR, row('기업이윤', '', '', '70000')],
  ],
  [
    'lump sums and titles that only the total tells apart',
    ['Item|Qty|Unit price|Amount', 'Waste fee|||700000', 'Door|2|350000|700000', '||Delivery|80000', '||Total|780000'],
    [row('Waste fee', '', '', ''), row('Door', '2', '', '350000'), row('Delivery', '', '', '80000')],
  ],
  [
    'a section with a lump sum',
    [
      ...['Item|Qty|Price|Amount', 'Joinery|||780000', 'Door|2|350000|700000', 'Delivery|||80000'],
      ...['Paint|||700000', 'Wall|7|100000|700000', 'Total|||1480000'],
    ],
    [
      ...[row('Joinery', '', '', ''), row('Door', '2', '', '350000'), row('Delivery', '', '', '80000')],
      ...[row('Paint', '', '', ''), row('Wall', '7', '', '100000')],
    ],
  ],
  [
    'a lump sum that is as large as the next item',
    ['Item|Qty|Price|Amount', 'Delivery|||700000', 'Door|2|350000|700000', 'Total|||1400000'],
    [row('Delivery', '', '', '700000'), row('Door', '2', '', '350000')],
  ],
  [
    'percentages and missing prices',
    ['합판|10|장|45000|450000', '페인트|5|L||50000', '일반관리비|7|%||35000', '합계||||535000'],
    [row('합판', '10', '장', '45000'), row('페인트', '5', 'L', '10000'), row('일반관리비 7%', '', '', '35000')],
  ],
  [
    'section sums in a price list',
    ['목공|1,150,000', '문|700,000', '합판|450,000', '도장|500,000', '합계|1,650,000'],
    [
      row('목공', '', '', ''),
      row('문', '', '', '700000'),
      row('합판', '', '', '450000'),
      row('도장', '', '', '500000'),
    ],
  ],
  [
    'two rooms with the same total',
    [
      '문|2|개|250000|500000',
      '벽|3|㎡|100000|300000',
      '합계||||800000',
      '창|1|개|200000|200000',
      '타일|3|㎡|100000|300000',
      '등|3|개|100000|300000',
      '합계||||800000',
    ],
    [
      ...[row('문', '2', '개', '250000'), row('벽', '3', '㎡', '100000'), row('창', '1', '개', '200000')],
      ...[row('타일', '3', '㎡', '100000'), row('등', '3', '개', '100000')],
    ],
  ],
  [
    'an item that is named like a total',
    ['Work|Price', 'Demolition|1,500,000', 'Total painting|150,000', 'Sum|1,650,000'],
    [row('Demolition', '', '', '1500000'), row('Total painting', '', '', '150000')],
  ],
  [
    'a name that would take minutes with a slow expression',
    [`Total ${'incl'.repeat(40)}한|1500`, 'Paint|2000'],
    [row(`Total ${'incl'.repeat(40)}한`, '', '', '1500'), row('Paint', '', '', '2000')],
  ],
  [
    'discounts',
    ['Item|Qty|Price|Discount|Total', 'Sofa|1|2,000,000|10%|1,800,000', 'Chair|6|250,000|150,000|1,350,000'],
    [row('Sofa', '1', '', '1800000'), row('Chair', '6', '', '225000')],
  ],
  [
    'a sale price behind the usual one',
    ['Item|Qty|Price|Sale price|Total', 'Sofa|2|2,000,000|1,800,000|3,600,000', 'Lamp|3|90,000|90,000|270,000'],
    [row('Sofa', '2', '', '1800000'), row('Lamp', '3', '', '90000')],
  ],
  [
    'the prices of two offers',
    ['Item|Offer A|Offer B', 'Sofa|1,500,000|2,300,000', 'Lamp|600,000|900,000', 'Total|2,100,000|3,200,000'],
    [row('Sofa', '', '', '2300000'), row('Lamp', '', '', '900000')],
  ],
  [
    'the VAT and the price with VAT behind each price',
    ['Sofa|1,000,000|100,000|1,100,000', 'Lamp|500,000|50,000|550,000'],
    [row('Sofa', '', '', '1000000'), row('Lamp', '', '', '500000')],
  ],
  [
    'free items above the first price',
    ['품목|금액', '현장 조사|무료', 'Paint|5,000'],
    [row('현장 조사 (무료)', '', '', ''), row('Paint', '', '', '5000')],
  ],
  [
    'a total with the sums of all columns',
    ['Item|Qty|Price|Amount', 'Door|2|350,000|700,000', 'Paint|3|50,000|150,000', 'Total|5|400,000|850,000'],
    [row('Door', '2', '', '350000'), row('Paint', '3', '', '50000')],
  ],
  [
    'a summary above the details',
    [
      ...['목공|1|식|800000|800000', '도장|1|식|500000|500000', '합계||||1300000', '이윤||||130000', '총계||||1430000'],
      ...['목공||||', '문|2|개|350000|700000', '합판|2|장|50000|100000', '도장||||', '벽|50|㎡|10000|500000'],
    ],
    [
      row('이윤', '', '', '130000'),
      ...[row('목공', '', '', ''), row('문', '2', '개', '350000'), row('합판', '2', '장', '50000')],
      ...[row('도장', '', '', ''), row('벽', '50', '㎡', '10000')],
    ],
  ],
  [
    'amounts without unit prices',
    ['품목|수량|단위|금액', '합판|10|장|450000', '문|3|개|1000000'],
    [row('합판', '10', '장', '45000'), row('문 3개', '', '', '1000000')],
  ],
  [
    'amounts that only the total tells from prices',
    ['합판|10|450000', '합계||450000'],
    [row('합판', '10', '', '45000')],
  ],
  [
    'hours, taxes and payments',
    ['Item|Hours|Rate|Total', 'Design|60|9000|540000', 'Tax|||54000', 'Total|||594000', 'Deposit|||100000'],
    [row('Design', '60', '', '9000'), row('Deposit', '', '', '')],
  ],
  [
    'prices in units of 10,000 won',
    ['공종|금액(만원)', '철거|150', '할인|-2.5'],
    [row('철거', '', '', '1500000'), row('할인', '', '', '-25000')],
  ],
  [
    'a loss rate',
    ['자재|면적|로스율|단가|금액', '강마루|30|10%|45,000|1,485,000', '타일|12.55|7%|38,111|511,772'],
    [row('강마루', '33', '', '45000'), row('타일 12.55', '', '', '511772')],
  ],
  [
    'costs without their sum',
    ['공종|자재비|인건비', '도배|1,200,000|800,000', '합계|1,200,000|800,000'],
    [row('도배', '', '', '2000000')],
  ],
  [
    'costs of one piece',
    ['공종|수량|자재비|인건비', '문|2|100,000|50,000', '벽|3|20,000|10,000', '합계||260,000|130,000'],
    [row('문', '2', '', '150000'), row('벽', '3', '', '30000')],
  ],
  ['the price before the quantity', ['Item|Price|Qty|Total', 'Door|350000|2|700000'], [row('Door', '2', '', '350000')]],
  [
    'the price before the quantity and its unit, but no header',
    ['합판 12T|45,000|10|장|450,000', 'Door|350,000|2|ea|700,000', 'Fee|50,000|||50,000', '합계||||1,200,000'],
    [BOARDS, DOOR, row('Fee', '', '', '50000')],
  ],
  [
    'people and days below unknown names',
    ['Task|Staff|Days|Day rate|Cost', 'Demolition|3|2|230000|1380000', 'Carpentry|2|5|300000|3000000'],
    [row('Demolition', '6', '', '230000'), row('Carpentry', '10', '', '300000')],
  ],
  [
    'units without quantities',
    ['품목|단위|단가', '합판|장|45000', '문|개|100000'],
    [row('합판', '', '장', '45000'), row('문', '', '개', '100000')],
  ],
  [
    'payments without other items',
    ['총액|1000000', '계약금|300000', '잔금|700000'],
    [row('계약금', '', '', '300000'), row('잔금', '', '', '700000')],
  ],
  [
    'only the subtotal and the VAT',
    ['공급가액|1000000', '부가세|100000'],
    [row('공급가액', '', '', ''), row('부가세', '', '', '')],
  ],
  [
    'units that contain a number',
    ['타일|10|3.3㎡|50000|500000', '나사|5|100개|2000|10000'],
    [row('타일', '10', '3.3㎡', '50000'), row('나사', '5', '100개', '2000')],
  ],
  [
    'people and days with their units',
    ['목수|2명|3일|250000|1500000', '청소|1명|1일|150000|150000'],
    [row('목수', '6', '', '250000'), row('청소', '1', '', '150000')],
  ],
  [
    'a cost that is 10% of the others',
    ['노무비|1000000', '재료비|2000000', '경비|300000', '합계|3300000'],
    [row('노무비', '', '', '1000000'), row('재료비', '', '', '2000000'), row('경비', '', '', '300000')],
  ],
  [
    'remarks in place of a price',
    ['구분|금액', '조명|1500000', '가전|별도'],
    [row('조명', '', '', '1500000'), row('가전 (별도)', '', '', '')],
  ],
  [
    'people and days',
    ['품명|인원|일수|단가|금액', '목수|3|2|250000|1500000', '청소|2|1|150000|300000'],
    [row('목수', '6', '', '250000'), row('청소', '2', '', '150000')],
  ],
  [
    'a total that includes a missing amount',
    ['Door|2|ea|350000|700000', 'Sign||||80000', 'Total||||790000'],
    [DOOR, row('Sign', '', '', '80000'), row('Total', '', '', '')],
  ],
  [
    'a title, other columns and a repeated header',
    ['가구 견적', 'No|공간|품명|수량|단가', '1|거실|소파|1|1500000', 'No|공간|품명|수량|단가', '2|침실|침대|2|900000'],
    [row('가구 견적', '', '', ''), row('거실 소파', '1', '', '1500000'), row('침실 침대', '2', '', '900000')],
  ],
  [
    'totals and taxes with unknown names',
    [
      'Posten|Menge|Preis',
      'Door|2|350000',
      'Wall|3|100000',
      'Zwischensumme||1000000',
      'MwSt.||100000',
      'Gesamt||1100000',
    ],
    [row('Door', '2', '', '350000'), row('Wall', '3', '', '100000')],
  ],
  ['a wrong amount', ['Door|2|ea|350000|900000'], [DOOR], 1],
  [
    'separate prices for material and labor',
    ['합판|12T|장|10|30000|300000|15000|150000|450000', 'Door||ea|2|350000|700000|||700000'],
    [BOARDS, DOOR],
  ],
  [
    'a product of unrelated numbers in one row',
    ['Door|2|ea|350000|3|7', 'Screw|100|ea|50|2|100'],
    [DOOR, row('Screw', '100', 'ea', '50')],
    2,
  ],
])('recognizes the columns of a copied table with %s', (_name, lines, items, changedAmounts = 0) => {
  const cells = lines.map((line) => line.split('|'));
  // The existing lamp shows what a paste leaves behind. With only names and quantities, the first
  // row keeps its unit "ea" and its price 9000. In tables with prices these must disappear, so a
  // unit that wasn't copied ends up empty.
  const data = { ...createEstimateData(), items: [row('Lamp', '3', 'ea', '9000')] };
  // Where an amount and a quantity don't lead to the copied price, the amount wins. Six chairs at
  // 250,000 less 150,000 cost 1,350,000, which gives a price of 225000. A loss rate of 10% turns
  // 30 into 33, because 33 × 45,000 = 1,485,000. Where no whole price fits, as for 3 doors at
  // 1000000, the row becomes a lump sum and the quantity moves into the name.
  const result = pasteEstimateCells(data, { row: 0, field: 'd' }, cells);
  // The items must match in number and order, so a total that slips in as a row fails the case.
  // Remarks such as "무료" are kept in the name and therefore aren't skipped cells. A changed amount
  // is one that the row no longer gives: 2 × 350000 is 700000, not the copied 900000.
  expect(result).toMatchObject({ data: { items }, skippedCells: 0, changedAmounts });
});
