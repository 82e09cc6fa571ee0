import { expect, test } from 'vitest';
import { contradictsVat, findPossibleVat } from './copiedVat.ts';
import { type ColumnRole, mentionsMoneyUnit, prefillRoles, readCopiedLines, readRows } from './tableItems.ts';

test.each([
  ['품명|규격|단위|수 량|단가(원)|금액(VAT 별도)', 'd d u q p a'],
  ['No.|Item|Qty|Unit|Unit price|Amount|Remarks', 'none d q u p a none'],
  // Several columns can have the amounts.
  ['공종|재료비|노무비|계', 'd none none none'],
  ['품목|수량|단가|공급가액|세액|합계', 'd q none none none none'],
  ['품명|수량|단가|금액|할인금액|결제금액', 'd q none none none none'],
  ['품목|당초 수량|변경 수량|단가', 'd none none none'],
  ['품목|기간|단가', 'd none none'],
  // Labor can be the whole amount or be added to the unit price.
  ['품목|수량|단가|노무비', 'd q none none'],
  ['품목|수량|단가(USD)', 'd q none'],
  ['|당초||변경|\n품목|수량|금액|수량|금액', 'd none none none none'],
  ['품명|수량|재료비||합계|\n||단가|금액|단가|금액', 'd q none none none none'],
  ['현장|한남동\n품목|수량|금액', 'd q a'],
])('finds out only from clear headings what the columns are: %s', (headings, expected) => {
  const titles = headings.split('\n').map((line) => line.split('|'));
  const width = titles.at(-1)?.length ?? 0;
  const row = ['도배', ...Array.from({ length: width - 1 }, () => '1,000')];
  const { lines } = readCopiedLines([...titles, row]);
  expect(prefillRoles(lines).join(' ')).toBe(expected);
});

test.each([
  ['자재|규격|수량|단가\n강마루|7.5T|30|45,000\n벽지|실크|50|9,000', 'd d q p', '강마루 7.5T, 벽지 실크'],
  [
    '공간|가구|수량|단가\n거실|3인 소파|1|900,000\n안방|LED 10W 조명|2|90,000',
    'd d q p',
    '거실 3인 소파, 안방 LED 10W 조명',
  ],
  ['Material|Finish|Qty|Unit price\nOak floor|Matte|10|30,000', 'd d q p', 'Oak floor Matte'],
  ['번호|자재|수량|단가|비고\n가|타일|1|9,000|수입', 'none d q p none', '타일'],
  // The price can be for one month or with a discount.
  ['장비|기간|수량|단가\n비계|2개월|1|300,000\n합계|||600,000', 'd none q none', ''],
])('reads the names of items below unknown headings: %s', (copied, roles, names) => {
  const { lines } = readCopiedLines(copied.split('\n').map((line) => line.split('|')));
  const found = prefillRoles(lines);
  expect(found.join(' ')).toBe(roles);
  const items = readRows(lines, found, 1).filter(({ isItem }) => isItem);
  expect(items.map(({ item }) => item.d).join(', ')).toBe(names);
});

test.each([
  ['(단위: 천원)', true],
  ['단가(만원/평)', true],
  ['천원단위, 원 미만 절사', true],
  ['(단위: 1,000원)', true],
  ['단위 :|천', true],
  ['(x1,000원)', true],
  ['금액 [k]|품목', true],
  ['(단위: 원, VAT 별도)', false],
  ['단가(원/㎡)|금액(VAT 별도)', false],
  ['합계(A+B)|1,500,000', false],
  ['3,000만원', false],
  ['커튼 천 원단', false],
  ['천원단위 절사', false],
  ['천원 미만 버림', false],
])('finds out whether "%s" can be the unit of the amounts: %s', (text, expected) => {
  expect(mentionsMoneyUnit(text.split('|'))).toBe(expected);
});

test.each<[string, string, string]>([
  ['d q u p a', '도배|60|㎡|9,000|540,000', '도배 60 ㎡ 9000'],
  ['d q u p a', '할인 적용|60|㎡|9,000|500,000', '할인 적용   500000'],
  ['d q u a', '도배|60|㎡|540,000', '도배 60 ㎡ 9000'],
  ['d q a', '벽지|3|1,000,000', '벽지   1000000'],
  ['d q u a', '벽타일|46.8|㎡|2,948,400', '벽타일 46.8 ㎡ 63000'],
  ['d d q p', '조명|펜던트|2개|50,000원', '조명 펜던트 2 개 50000'],
  ['d q p', '목수|2인 3일|280,000', '목수   '],
  ['d q p', '운반비|-|80,000', '운반비   80000'],
  ['d q p a', '커튼|2|200,000|별도', '커튼 2  '],
  ['d a', '조명|USD 1,200', '조명   '],
  ['d a a', '소파|2,000,000|무료', '소파   2000000'],
  ['d a', '할인|△100,000', '할인   -100000'],
])('with the columns "%s", the row %s becomes "%s"', (roles, line, expected) => {
  const [row] = readRows([line.split('|')], roles.split(' ') as ColumnRole[], 1);
  expect(Object.values(row?.item ?? {}).join(' ')).toBe(expected);
});

test.each([
  ['품목|금액\n소파|2,200,000\n의자|1,100,000\n공급가액|3,000,000\n부 가 세|300,000\n합계|3,300,000', true],
  ['품목|금액(VAT 포함)\n소파|2,200,000\n의자|1,100,000\n합계|3,300,000', true],
  ['품목|공급가액|세액|합계\n의자|1,200,000|120,000|1,320,000', false],
  ['품목|합계|세액\n의자|1,320,000|120,000\n조명|550,000|50,000', true],
  ['품목|금액\n소파|2,000,000\n의자|1,000,000\n소계|3,000,000\n부가세|300,000\n합계|3,300,000', false],
  ['품목|금액\n목공|10,000,000\n소계|10,000,000\n이윤 10%|1,000,000\n합계 (V.A.T 별도)|11,000,000', false],
  ['품목|금액\n소파|2,000,000\n의자|1,000,000\n합계|3,000,000\n부가세 문의|', null],
  ['품목|금액\n소파|2,000,000\n의자|1,000,000\n합계|3,000,000\n※ 부가세 포함 금액입니다|', true],
])('knows what %j says about VAT', (copied, isIncluded) => {
  const { lines } = readCopiedLines(copied.split('\n').map((line) => line.split('|')));
  const rows = readRows(lines, ['d', 'a'], 1).map((row) => ({ ...row, isTicked: row.isItem }));
  const contradicted = [true, false].filter((answer) => contradictsVat(lines, rows, 1, answer));
  expect(contradicted).toEqual(isIncluded === null ? [] : [!isIncluded]);
});

test('names the items of a table with other columns, but not its totals', () => {
  const first = ['품목|수량|단가|금액', '책상|1|2,000,000|2,000,000'];
  const lamps = ['조명 견적서', '품목|규격|수량|단가|금액', '펜던트|W500|2|300,000|600,000', '브라켓|별도|||'];
  const totals = ['구분|공급가액|부가세|합계', '총계|2,000,000|200,000|2,200,000'];
  const namesBelow = (...lines: string[]) =>
    readCopiedLines([...first, ...lines].map((line) => line.split('|'))).otherTable;
  expect(namesBelow(...lamps, '합계||||600,000')).toEqual(['펜던트 W500 2 300,000 600,000', '브라켓 별도']);
  expect(namesBelow(...totals)).toEqual([]);
});

test.each([
  ['소파|1,100,000\n러그|100,000', null],
  ['소파|1,000,000\n모두리|100,000', '모두리'],
  ['소파|1,100,000\n부가세액 포함|100,000', '부가세액 포함'],
  ['철거|8\n목공|26\n도장|3', null],
  ['철거|8\n목공|26\n부과세|3', '부과세'],
])('finds out which item of %j can be VAT', (copied, expected) => {
  const lines = copied.split('\n').map((line) => line.split('|'));
  const unit = copied.includes('000') ? 1 : 1_000_000;
  const rows = readRows(lines, ['d', 'a'], unit).map((row) => ({ ...row, isTicked: true }));
  expect(findPossibleVat(rows, unit)).toBe(expected);
});

test('notices that only some prices include VAT', () => {
  const lines = [
    ['소파', '2,200,000', 'VAT 포함'],
    ['시공', '1,000,000', 'VAT 별도'],
  ];
  const rows = readRows(lines, ['d', 'a', 'none'], 1).map((row) => ({ ...row, isTicked: true }));
  expect([true, false].map((answer) => contradictsVat(lines, rows, 1, answer))).toEqual([true, true]);
});

test.each([
  ['소파|3,000,000\n부가세 별도|3,000,000\n의자|4,400,000\n부가세 포함|4,400,000', true],
  ['부가세 별도|\n소파|3,000,000\n부가세 포함|\n의자|4,400,000', true],
  ['소파|3,000,000\n소계 (VAT 별도)|3,000,000\n배송비|100,000\n합계 (VAT 포함)|3,410,000', false],
])('knows whether %j contains quotes with and without VAT', (copied, isMixed) => {
  const lines = copied.split('\n').map((line) => line.split('|'));
  const rows = readRows(lines, ['d', 'a'], 1).map((row) => ({ ...row, isTicked: row.isItem }));
  expect([true, false].every((answer) => contradictsVat(lines, rows, 1, answer))).toBe(isMixed);
});
