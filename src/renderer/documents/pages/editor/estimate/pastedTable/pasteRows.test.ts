import { expect, test } from 'vitest';
import { createEstimateData, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { hasPrice } from './copiedNumbers.ts';
import { listAddedSigns, listLeftOutValues } from './leftOutValues.ts';
import { pasteAtOnce, pasteRows, sumOf, vatRounding, withoutVat } from './pasteRows.ts';
import { readPastedItems, readPastedTable } from './readPastedTable.ts';

const row = (d: string, q: string, u: string, p: string): EstimateItem => ({ d, q, u, p });
const DOOR_CELLS = ['Door', '2', 'ea', '350000', '700000'];
const BOARDS = row('합판 12T', '10', '장', '45000');
const DOOR = row('Door', '2', 'ea', '350000');
const names = (items: readonly EstimateItem[]) => items.map(({ d }) => d);

function paste(
  lines: readonly (readonly string[])[],
  items: EstimateItem[] = [row('', '', '', '')],
  start = 0,
  field: EstimateItemField = 'd',
  amounts?: string,
) {
  const table = readPastedTable(lines, field);
  const { rows } = table.choices.find(({ name }) => name === amounts) ?? table;
  expect(table.choices.length > 1, 'asks for the column with the amounts').toBe(amounts !== undefined);
  const chosen = rows.flatMap(({ kind, item }) => (kind === 'item' ? item : []));
  const result = pasteRows({ ...createEstimateData(), items }, start, chosen, table.fields);
  return { ...result, items: result.data.items, table };
}

test.each<[string, EstimateItemField, string[], EstimateItem[]]>([
  ['prices', 'p', ['9000', '7,000원'], [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')]],
  [
    'prices below a heading',
    'p',
    ['단가', '9000', '7000'],
    [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')],
  ],
  [
    'prices beside the unit',
    'u',
    ['9000', '7000'],
    [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')],
  ],
  ['quantities like row numbers', 'q', ['1', '2'], [row('Skirting', '1', 'm', '100'), row('Lamp', '2', 'ea', '200')]],
  ['units', 'u', ['m', '단위'], [row('Skirting', '18', 'm', '100'), row('Lamp', '2', '단위', '200')]],
  ['names', 'd', ['Door 2 ea', 'Lamp'], [row('Door 2 ea', '18', 'm', '100'), row('Lamp', '2', 'ea', '200')]],
  [
    'quantities, units and prices',
    'q',
    ['1|lot|500', '3|ea|700|2100'],
    [row('Skirting', '1', 'lot', '500'), row('Lamp', '3', 'ea', '700')],
  ],
  [
    'quantities, units, prices and amounts below headings',
    'q',
    ['수량|단위|단가|금액', '2|lot|5,000|10,000', '3|ea|7,000|21,000'],
    [row('Skirting', '2', 'lot', '5000'), row('Lamp', '3', 'ea', '7000')],
  ],
])('pastes %s into their own columns', (_name, field, lines, expected) => {
  const items = [row('Skirting', '18', 'm', '100'), row('Lamp', '2', 'ea', '200')];
  const result = paste(
    lines.map((line) => line.split('|')),
    items,
    0,
    field,
  );
  expect(result.items).toEqual(expected);
});

test.each<[string, EstimateItemField, string[], EstimateItem[]]>([
  ['prices without units', 'q', ['2|5,000', '3|7,000'], [row('', '2', '', '5000'), row('', '3', '', '7000')]],
  [
    'prices in units of 10,000 won',
    'p',
    ['단가(만원)', '9', '7'],
    [row('', '', '', '90000'), row('', '', '', '70000')],
  ],
  ['prices with VAT', 'p', ['단가(VAT포함)', '900', '700'], [row('', '', '', '900'), row('', '', '', '700')]],
  ['amounts', 'p', ['금액', '900', '700'], [row('', '', '', '900'), row('', '', '', '700')]],
  ['prices with decimals', 'p', ['9.5', '700'], [row('', '', '', '10'), row('', '', '', '700')]],
  [
    'numbers among units',
    'u',
    ['ea', '5 m', '700'],
    [row('', '', 'ea', ''), row('', '', '5 m', ''), row('', '', '700', '')],
  ],
  ['long units', 'u', ['ea', 'm'.repeat(41)], [row('', '', 'ea', ''), row('', '', 'm'.repeat(41), '')]],
  ...['-', '별도', '서비스'].map((text): [string, EstimateItemField, string[], EstimateItem[]] => [
    `"${text}" in place of the first price`,
    'p',
    [text, '700'],
    [row('', '', '', ''), row('', '', '', '700')],
  ]),
  [
    'prices below a heading, one of them open',
    'p',
    ['단가', '협의', '700'],
    [row('', '', '', ''), row('', '', '', '700')],
  ],
  ['a first price with a remark', 'p', ['900원 (VAT 별도)', '700'], [row('', '', '', '900'), row('', '', '', '700')]],
  ['a first quantity with a unit', 'q', ['2개', '3'], [row('', '2', '', ''), row('', '3', '', '')]],
  ['a total without a name', 'p', ['900', '700', '1,600'], [row('', '', '', '900'), row('', '', '', '700')]],
])('reads %s', (_name, field, lines, expected) => {
  const table = readPastedTable(
    lines.map((line) => line.split('|')),
    field,
    ['Sofa', 'Lamp'],
  );
  expect(table.rows.flatMap(({ kind, item }) => (kind === 'item' ? item : []))).toEqual(expected);
});

test.each([
  ['d', '철거|80만\n도배|120만원'],
  ['d', '(단위: 만원)||\n품목|수량|단가\n도배|60|6.62\n장판|42|10'],
  ['p', '80만\n120만원'],
  ['d', '타일|12.345|10,000|123,450\n마루|1,234.500|10,000|12,345,000'],
  ['q', '12.345\n1,234.500'],
] as const)('lists no converted numbers as left out, pasted into "%s": %s', (field, lines) => {
  const table = readPastedTable(
    lines.split('\n').map((line) => line.split('|')),
    field,
  );
  expect(table.rows.flatMap(({ leftOut }) => leftOut)).toEqual([]);
});

test.each([
  ['품목|수량|단가\n도배|2|협의\n타일|3|$200\n조명|4|15K\n마루|5|1,000', ['협의', '$200', '15K']],
  ['공종|재료비|노무비\n도배|500,000|1.5M\n마루|900,000|600,000', ['1.5M']],
])('lists prices that could not be read: %s', (text, expected) => {
  const { rows, choices } = readPastedTable(
    text.split('\n').map((line) => line.split('|')),
    'd',
  );
  expect((choices.at(-1)?.rows ?? rows).flatMap(({ leftOut }) => leftOut)).toEqual(expected);
});

test.each([
  ['블라인드 350,000원', true],
  ['목공은 300만 원입니다', true],
  ['도배 150만', true],
  ['합계 3,000,000 (VAT 별도)', true],
  ['D900 원형 테이블', false],
  ['거실 2 원목마루', false],
  ['붙박이장 2,400 x 600', false],
])('finds out whether a line of a message has a price: %s', (line, expected) => {
  expect(hasPrice(line)).toBe(expected);
});

test.each([
  '원목마루 3,200,000원\n\n총 금액은 450만원입니다\n목공은 300만원 입니다',
  '부가세 포함 견적입니다\n소파 220만원\n할인 10만원\n합계 210만원',
  '[김반장] [오후 3:12] 타일공 560,000원\n블라인드 165,000원 x 4개',
  '1,200,000원\n450,000원',
])('pastes the lines of a message as names without prices: %s', (text) => {
  const lines = text.split('\n').map((line) => [line]);
  const table = readPastedTable(lines, 'd');
  const items = pasteAtOnce(createEstimateData(), 0, table)?.items;
  expect(items).toEqual(text.split(/\n+/).map((line) => row(line, '', '', '')));
});

test('leaves out a copied total beside the name of a total', () => {
  const prices = [['2000000'], ['1000000'], ['3000000']];
  const kindsBeside = (last: string) =>
    readPastedTable(prices, 'p', ['소파', '의자', last]).rows.map(({ kind }) => kind);
  expect(kindsBeside('합계')).toEqual(['item', 'item', 'sum']);
  expect(kindsBeside('침대')).toEqual(['item', 'item', 'item']);
});

test('lists what is left out or subtracted, sums first', () => {
  const lines = [
    ['품목|수량|단가|금액|비고', '목공|||1500000|', '소파|1|1000000|1000000|전시품', '의자|2|250000|500000|'],
    ['소계|||1500000|', '특별 할인|||100000|', '합계|||1400000|'],
  ];
  const table = readPastedTable(
    lines.flat().map((line) => line.split('|')),
    'd',
  );
  const names = table.rows.map(({ item }) => item.d);
  const selected = table.rows.map(({ kind }) => kind === 'item');
  expect(listLeftOutValues(table.rows, selected, names)).toEqual([
    '목공 1,500,000',
    '소계 1,500,000',
    '합계 1,400,000',
    '소파 전시품',
  ]);
  expect(listAddedSigns(table.rows, selected)).toEqual(['특별 할인 -100,000']);
});

test.each<[string, EstimateItemField, string, boolean]>([
  ['names', 'd', '1. 철거\n도배 9.5T\n합계', true],
  ['names and sizes', 'd', '도배|실크\n바닥|강마루', true],
  ['units', 'u', 'ea\nm', true],
  ['a total without its amount', 'd', '도배|실크\n합계|', false],
  ['an amount in a name', 'd', '도배\n철거 150만원 정도', true],
  ['a clear table', 'd', '도배|60|㎡|9,000|540,000', false],
  ['a quantity', 'd', '의자|2개\n소파|1개', false],
  ['a discount in percent', 'd', '소파|\n할인|10%', true],
  ['prices', 'p', '9000\n7000', false],
  ['a text in place of a price', 'p', '9000\nto be agreed', false],
  ['more names than an estimate can have', 'd', '도배\n'.repeat(300), false],
])('pastes %s at once only without amounts', (_name, field, lines, isAtOnce) => {
  const table = readPastedTable(
    lines.split('\n').map((line) => line.split('|')),
    field,
  );
  expect(pasteAtOnce(createEstimateData(), 0, table) !== null).toBe(isAtOnce);
});

test('leaves out what does not fit, but no rows of the estimate', () => {
  const pasteBefore = (below: readonly string[]) => {
    const items = ['floor', '', ...below].map((name) => row(name, '', '', name && '1000'));
    return paste(
      ['wiring', 'lamps', 'sockets'].map((name) => [name, '2', 'ea', '5000']),
      items,
      1,
    );
  };
  expect(names(pasteBefore(['', 'walls', 'doors']).items)).toEqual([
    'floor',
    'wiring',
    'lamps',
    'sockets',
    'walls',
    'doors',
  ]);
  const many = Array.from({ length: 97 }, (_, index) => `paint ${index}`);
  const full = pasteBefore(many);
  expect(names(full.items)).toEqual(['floor', 'wiring', 'lamps', ...many]);
  expect(full.skippedRows).toBe(1);

  const sections = Array.from({ length: 52 }, () => [DOOR_CELLS, ['Subtotal', '', '', '', '700000']]).flat();
  expect(paste(sections)).toMatchObject({ items: { length: 52 }, skippedRows: 0, table: { skippedLines: 0 } });
  const database = paste(Array.from({ length: 200_000 }, () => DOOR_CELLS));
  expect([database.items.length, database.skippedRows + database.table.skippedLines]).toEqual([100, 199_900]);
  const sheet = Array.from({ length: 1_000 }, (_, line) => (line ? ['', '', '', '', ''] : DOOR_CELLS));
  expect(paste(sheet)).toMatchObject({ items: [DOOR] });
});

test('keeps the rows below an empty one if the items of another estimate are pasted there', () => {
  const items = [row('', '', '', ''), row('Walls', '80', 'm', '1000')];
  const table = readPastedItems([DOOR_CELLS, ['Lamp', '1', 'ea', '5000']]);
  const pasted = pasteAtOnce({ ...createEstimateData(), items }, 0, table);
  expect(names(pasted?.items ?? [])).toEqual(['Door', 'Lamp', 'Walls']);
});

test('names the overwritten rows, without those that only the totals would need', () => {
  const items = ['Paint', 'Floor', 'Walls', 'Lamps'].map((name) => row(name, '80', 'm', '1000'));
  const lines = ['Paint|50000', 'Subtotal|50000', 'Floor|', 'Total|50000'].map((line) => line.split('|'));
  const { replaced, ...result } = paste(lines, items);
  expect(result.items).toEqual([row('Paint', '', '', '50000'), row('Floor', '', '', ''), ...items.slice(2)]);
  expect(replaced).toEqual(['Paint', 'Floor']);
});

test.each([
  ['a total with VAT', '합계 (부가세 포함)|||694000', true],
  ['an English total with VAT', 'Total incl. VAT|||694000', true],
  ['the tax in the total', '공급가액|||630909\n부가세|||63091\n합계|||694000', true],
  ['a total above its VAT', '공급가액|||694000\n부가세|||69400\n합계 (부가세 포함)|||763400', false],
  ['a rounded total with VAT', '합계 (부가세 포함)|||763000', false],
  ['a total without VAT', '합계 (부가세 별도)|||694000', false],
  ['a total of which some prices were added by hand', '합계 (부가세 포함)|||900000', null],
  ['a note', '부가세 포함 가격입니다', null],
  ['a note about something else', '합계|||694000\n추가 공사는 부가세 포함 견적을 따로 드립니다', null],
  ['a remark on one item', '운반 (부가세 포함)|1|50000|50000', null],
  ['a total that does not mention VAT', '합계|||694000', undefined],
  ['a tax invoice', '세금계산서 발행 가능', undefined],
])('only copied totals prove whether prices include VAT: %s', (_name, end, isIncluded) => {
  const cells = ['품목|수량|단가|금액', '도배|60|9900|594000', '조명|2|50000|100000', ...end.split('\n')];
  const { vat } = readPastedTable(
    cells.map((line) => line.split('|')),
    'd',
  );
  expect(vat?.isIncluded).toBe(isIncluded);
});

test.each([
  ['단가(VAT포함)\n900\n700', null],
  ['900원 (VAT 포함)\n700원 (VAT 포함)', null],
  ['단가\n900\n700', undefined],
])('asks whether a column of prices includes VAT: %s', (lines, isIncluded) => {
  const table = readPastedTable(
    lines.split('\n').map((text) => [text]),
    'p',
  );
  expect(table.vat?.isIncluded).toBe(isIncluded);
  expect(table.rows.map(({ item }) => item.p)).toEqual(['900', '700']);
});

test('removes the VAT from prices that need rounding', () => {
  const items = [row('Paint', '30', '', '15000'), row('Door', '1', '', '70000')];
  const reduced = items.map(withoutVat);
  expect(sumOf(reduced) + vatRounding(items, reduced)).toBe(472_727);
});

// The user must choose if there are several columns.
test.each([
  ['품목|수량|단가|금액\n소파|1|2,000,000|2,000,000\n의자|4|250,000|1,000,000', '금액: 3,000,000'],
  [
    '구분|변경 전|변경 후\n도배|1,200,000|1,500,000\n마루|2,500,000|2,500,000',
    '변경 전: 3,700,000, 변경 후: 4,000,000, 변경 전 + 변경 후: 7,700,000',
  ],
  [
    '공종|재료비|노무비\n도배|500,000|700,000\n마루|900,000|600,000',
    '재료비: 1,400,000, 노무비: 1,300,000, 재료비 + 노무비: 2,700,000',
  ],
  [
    '구분|1차 견적|2차 견적\n도배|1,200,000|1,500,000',
    '1차 견적: 1,200,000, 2차 견적: 1,500,000, 1차 견적 + 2차 견적: 2,700,000',
  ],
  ['품명|수량|재료비|노무비|합계\n도배|10|20,000|30,000|500,000', '재료비: 20,000, 노무비: 30,000, 합계: 500,000'],
  ['공종|재료비|노무비|계\n도배|500,000|700,000|1,200,000', '재료비: 500,000, 노무비: 700,000, 계: 1,200,000'],
  [
    '품목|수량|정가|판매가\n1. 거실|||\n의자|4|200,000|150,000',
    '정가 × 수량: 800,000, 정가: 200,000, 판매가 × 수량: 600,000, 판매가: 150,000, 정가 + 판매가: 350,000',
  ],
  ['품목|판매가|원가\n의자|220,000|200,000', '판매가: 220,000, 원가: 200,000, 판매가 + 원가: 420,000'],
  ['품목|수량|가격\n의자|4|200,000', '가격 × 수량: 800,000, 가격: 200,000'],
  [
    '품목|정가|할인율(%)|할인금액|판매금액\n소파|1,500,000|10|150,000|1,350,000',
    '정가: 1,500,000, 할인금액: 150,000, 판매금액: 1,350,000',
  ],
  [
    '품명|수량|단가|금액|할인금액|결제금액\n소파|1|1,500,000|1,500,000|150,000|1,350,000',
    '금액: 1,500,000, 할인금액: 150,000, 결제금액: 1,350,000',
  ],
  ['품목|공급가액|세액|합계\n소파|2,000,000|200,000|2,200,000', '공급가액: 2,000,000'],
  ['품목|원가|공급가액|세액|합계\n소파|2,000,000|2,200,000|220,000|2,420,000', '원가: 2,000,000, 공급가액: 2,200,000'],
  [
    '품명|단가|당초 수량|당초 금액|변경 수량|변경 금액\n타일|30,000|20|600,000|25|750,000',
    '당초 금액: 600,000, 변경 금액: 750,000',
  ],
  ['|당초||변경|\n품목|수량|금액|수량|금액\n타일|20|600,000|25|750,000', '당초 금액: 600,000, 변경 금액: 750,000'],
])('offers the columns that can have the amounts: %s', (text, expected) => {
  const { choices } = readPastedTable(
    text.split('\n').map((line) => line.split('|')),
    'd',
  );
  const sums = choices.map(({ name, rows }) => {
    const items = rows.flatMap(({ kind, item }) => (kind === 'item' ? item : []));
    return `${name}: ${sumOf(items).toLocaleString('en-US')}`;
  });
  expect(sums.join(', ')).toBe(expected);
});

test.each<[string, string[], EstimateItem[], amounts?: string]>([
  [
    'specifications',
    ['합판|12T|장|10|45,000|450,000', '타일|600x600|㎡|18.6|45,000|837,000'],
    [BOARDS, row('타일 600x600', '18.6', '㎡', '45000')],
  ],
  [
    'a free item above the first price',
    ['품목|금액', '현장 조사|무료', 'Paint|5,000'],
    [row('현장 조사', '', '', ''), row('Paint', '', '', '5000')],
  ],
  [
    'discounts with a negative quantity',
    ['Door|2|350,000|700,000', 'Discount|-1|50,000|-50,000'],
    [row('Door', '2', '', '350000'), row('Discount', '', '', '-50000')],
  ],
  [
    'a loss rate',
    ['자재|면적|로스율|단가|금액', '강마루|30|10%|45,000|1,485,000', '타일|12|0%|30,000|360,000'],
    [row('강마루', '', '', '1485000'), row('타일', '12', '', '30000')],
  ],
  ['no amounts', ['합판|12T|장|10|45000'], [BOARDS], '45000 … × 10 …'],
  ['single letters as names', ['A|3000', 'B|1000'], [row('A', '', '', '3000'), row('B', '', '', '1000')]],
  ['no units and amounts', ['Door|2|350000'], [row('Door', '2', '', '350000')], '350000 … × 2 …'],
  [
    'names and prices only',
    ['공종|금액', '철거|1,500,000', '할인|-500', '합계|1,499,500'],
    [row('철거', '', '', '1500000'), row('할인', '', '', '-500')],
  ],
  [
    'row numbers and VAT',
    ['1|합판|12T|10|장|45000|450000|45000', '2|Door||2|ea|350000|700000|70000'],
    [BOARDS, DOOR],
    '450000 …',
  ],
  ['material and labor', ['합판|12T|장|10|30000|300000|15000|150000|45000|450000'], [BOARDS], '450000 …'],
  [
    'two heading rows',
    ['품명|규격|단위|수량|재료비||합계|', '||||단가|금액|단가|금액', '합판|12T|장|10|30000|300000|45000|450000'],
    [BOARDS],
    '합계 금액',
  ],
  [
    'the cost of the studio',
    ['Item|Cost|Unit price|Unit|Qty', 'Door|200,000|350,000|ea|2'],
    [DOOR],
    'Unit price × Qty',
  ],
  [
    'the cost of the studio beside a price with an unknown name',
    ['Item|Our cost|Unit|Qty|Selling price|Amount', 'Door|200,000|ea|2|350,000|700,000'],
    [DOOR],
    'Amount',
  ],
  [
    'a wholesale price with an unknown name',
    ['품목|도매가|수량|단위|단가|금액', 'Door|200,000|2|ea|350,000|700,000', '합판 12T|9,000|10|장|45,000|450,000'],
    [DOOR, BOARDS],
    '금액',
  ],
  [
    'a header',
    ['품명|규격|단위|수 량|단가(원)|공급가액|합계', '합판|12T|장|10|45000|450000|495000'],
    [BOARDS],
    '공급가액',
  ],
  ...['일당', '평당단가', '㎡당 단가', '렌탈료(월)'].map((price): [string, string[], ReturnType<typeof row>[]] => [
    `the price "${price}" before the quantity`,
    [`직종|${price}|인원|금액`, '목수|300,000|4|1,200,000'],
    [row('목수', '4', '', '300000')],
  ]),
  [
    'two quantities, of which one leads to the amount',
    ['품명|면적|수량|단가|금액', '문|5|2|350,000|700,000', '창|3|1|200,000|200,000'],
    [row('문', '2', '', '350000'), row('창', '1', '', '200000')],
  ],
  [
    'wages beside the cost of materials',
    ['품명|수량|재료비|노임|합계', '목공|2|100000|150000|500000'],
    [row('목공', '2', '', '250000')],
    '합계',
  ],
  [
    'wages before the cost of materials',
    ['품명|노임|재료비|합계', '목공|150000|100000|250000'],
    [row('목공', '', '', '250000')],
    '합계',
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
    'Total',
  ],
  [
    'a sale price behind the usual one',
    ['Item|Qty|Price|Sale price|Total', 'Sofa|2|2,000,000|1,800,000|3,600,000', 'Lamp|3|90,000|90,000|270,000'],
    [row('Sofa', '2', '', '1800000'), row('Lamp', '3', '', '90000')],
    'Total',
  ],
  [
    'the prices of two offers',
    ['Item|Offer A|Offer B', 'Sofa|1,500,000|2,300,000', 'Lamp|600,000|900,000', 'Total|2,100,000|3,200,000'],
    [row('Sofa', '', '', '2300000'), row('Lamp', '', '', '900000')],
    'Offer B',
  ],
  [
    'the VAT and the price with VAT behind each price',
    ['Sofa|1,000,000|100,000|1,100,000', 'Lamp|500,000|50,000|550,000'],
    [row('Sofa', '', '', '1000000'), row('Lamp', '', '', '500000')],
    '1,000,000 …',
  ],
  [
    'a total with the sums of all columns',
    ['Item|Qty|Price|Amount', 'Door|2|350,000|700,000', 'Paint|3|50,000|150,000', 'Total|5|400,000|850,000'],
    [row('Door', '2', '', '350000'), row('Paint', '3', '', '50000')],
  ],
  [
    'prices in units of 10,000 won',
    ['공종|금액(만원)', '철거|150', '할인|-2.5'],
    [row('철거', '', '', '1500000'), row('할인', '', '', '-25000')],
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
    [row('Demolition', '', '', '1380000'), row('Carpentry', '', '', '3000000')],
    'Cost',
  ],
  [
    'units without quantities',
    ['품목|단위|단가', '합판|장|45000', '문|개|100000'],
    [row('합판', '', '장', '45000'), row('문', '', '개', '100000')],
  ],
  [
    'quantities with their unit, but without a heading',
    ['의자|2개|165,000', '타일|11박스|38,000', '페인트|18L|45,000'],
    [row('의자', '2', '개', '165000'), row('타일', '11', '박스', '38000'), row('페인트', '18', 'L', '45000')],
    '165,000 … × 2개 …',
  ],
  [
    'counted items',
    ['의자|2개|165,000', '타일|11박스|38,000'],
    [row('의자', '2', '개', '165000'), row('타일', '11', '박스', '38000')],
    '165,000 … × 2개 …',
  ],
  [
    'prices of the whole quantity',
    ['품목|수량|가격', '의자|2|300,000', '테이블|3|450,000', '합계||750,000'],
    [row('의자', '2', '', '150000'), row('테이블', '3', '', '150000')],
    '가격',
  ],
  [
    'a cost that is 10% of the others',
    ['노무비|1000000', '재료비|2000000', '경비|300000', '합계|3300000'],
    [row('노무비', '', '', '1000000'), row('재료비', '', '', '2000000'), row('경비', '', '', '300000')],
  ],
  [
    'people and days',
    ['품명|인원|일수|단가|금액', '목수|3|2|250000|1500000', '청소|2|1|150000|300000'],
    [row('목수', '', '', '1500000'), row('청소', '', '', '300000')],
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
    'Preis × Menge',
  ],
])('recognizes the columns of a copied table with %s', (_name, lines, items, amounts) => {
  const cells = lines.map((line) => line.split('|'));
  expect(paste(cells, undefined, 0, 'd', amounts).items).toEqual(items);
});
