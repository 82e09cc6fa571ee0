import { expect, test } from 'vitest';
import {
  createEstimateData,
  ESTIMATE_DESCRIPTION_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { changeItem, countHeadings, hasNames, hasPrice, prefillFields } from './pastedFields.ts';
import { changeVat, insertItems, sumOf } from './pasteRows.ts';
import { type ColumnRole, readCopiedLines, titlesOf, unitsOfColumns } from './tableItems.ts';

const row = (d: string, q: string, u: string, p: string): EstimateItem => ({ d, q, u, p });
const names = (items: readonly EstimateItem[]) => items.map(({ d }) => d);
const linesOf = (text: string) => text.split('\n').map((line) => line.split('|'));

test.each<[string, EstimateItemField, string, EstimateItem[]]>([
  ['prices', 'p', '9000\n7,000원', [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')]],
  [
    'prices below a heading',
    'q',
    '단가\n9000\n7000',
    [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')],
  ],
  [
    'prices in units of 10,000 won',
    'p',
    '단가(만원)\n9\n7.5',
    [row('Skirting', '18', 'm', '90000'), row('Lamp', '2', 'ea', '75000')],
  ],
  [
    'prices that begin with a round one',
    'p',
    '₩10,000\n7000',
    [row('Skirting', '18', 'm', '10000'), row('Lamp', '2', 'ea', '7000')],
  ],
  ['no text over a price', 'p', '########\n9000', [row('Skirting', '18', 'm', '100'), row('Lamp', '2', 'ea', '9000')]],
  ['no empty cell over a price', 'p', '-\n9000', [row('Skirting', '18', 'm', '100'), row('Lamp', '2', 'ea', '9000')]],
  ['quantities with units', 'q', '5 ㎡\n3', [row('Skirting', '5', '㎡', '100'), row('Lamp', '3', 'ea', '200')]],
  [
    'percentages',
    'q',
    '수량|단위|단가\n6|%|500\n3|ea|700',
    [row('Skirting', '0.06', '', '500'), row('Lamp', '3', 'ea', '700')],
  ],
  [
    'prices before quantities',
    'p',
    '500|8|ea|4,000\n700|3|m|2,100',
    [row('Skirting', '8', 'ea', '500'), row('Lamp', '3', 'm', '700')],
  ],
  [
    'no amounts over prices',
    'q',
    '8|4,000\n3|2,100',
    [row('Skirting', '8', 'm', '100'), row('Lamp', '3', 'ea', '200')],
  ],
  ['units', 'u', 'm\n개', [row('Skirting', '18', 'm', '100'), row('Lamp', '2', '개', '200')]],
  ['names', 'd', '경비\nRug 2 ea', [row('경비', '18', 'm', '100'), row('Rug 2 ea', '2', 'ea', '200')]],
  [
    'amounts of several pieces',
    'p',
    '금액\n9000\n700',
    [row('Skirting', '18', 'm', '500'), row('Lamp', '2', 'ea', '350')],
  ],
  [
    'numbers beside texts with an unknown heading',
    'u',
    '종류|수량|단가\n식|3|9000\n조|4|700',
    [row('Skirting', '3', 'm', '9000'), row('Lamp', '4', 'ea', '700')],
  ],
])('writes %s into their own columns', (_name, field, text, expected) => {
  const items = [row('Skirting', '18', 'm', '100'), row('Lamp', '2', 'ea', '200')];
  const { lines } = readCopiedLines(linesOf(text), true);
  const units = unitsOfColumns(lines).map((unit) => unit ?? 1);
  const values = lines.slice(countHeadings(lines, field));
  const pasted = items.map((item, place) =>
    changeItem(item, values[place] ?? [], prefillFields(lines, field), titlesOf(lines), units),
  );
  expect(pasted.map(({ item }) => item)).toEqual(expected);
});

test.each([
  ['할인액\n50,000', '950000'],
  ['개당 설치비\n50,000', '1100000'],
  ['설치비\n50,000', '1050000'],
])('changes the amount of an existing item by the extra column %j', (text, expected) => {
  const lines = linesOf(text);
  const roles: ColumnRole[] = ['extra'];
  const { item } = changeItem(row('Door', '2', 'ea', '500000'), lines[1] ?? [], roles, titlesOf(lines), [1]);
  expect(sumOf([item]).toString()).toBe(expected);
});

test('names an extra price that can’t be multiplied, because its quantity is unknown', () => {
  const lines = linesOf('인원|일당\n2인 3일|50,000');
  const { item, unread } = changeItem(
    row('Painter', '1', '', '500000'),
    lines[1] ?? [],
    ['q', 'extra'],
    ['수량', '설치단가'],
    [1, 1],
  );
  expect([sumOf([item]), unread]).toEqual([500_000, ['2인 3일', '50,000']]);
});

test.each<[string, EstimateItemField, boolean]>([
  ['도배|60|9,000', 'q', true],
  ['규격|수량\n3|2', 'q', true],
  ['m|9,000', 'u', false],
  ['60|9,000', 'q', false],
  ['별도\n60', 'q', false],
])('finds out whether copied columns begin with names: %s', (text, field, expected) => {
  expect(hasNames(linesOf(text), field)).toBe(expected);
});

test.each([
  ['블라인드 350,000원', true],
  ['목공은 300만 원입니다', true],
  ['도배 150만', true],
  ['합계 3,000,000 (VAT 별도)', true],
  ['주방등 95000', true],
  ['거실등은 120000입니다', true],
  ['식탁등 9만5천이에요', true],
  ['연락처 01012345600', false],
  ['LED 수명 50000시간', false],
  ['D900 원형 테이블', false],
  ['거실 2 원목마루', false],
  ['붙박이장 2,400 x 600', false],
])('finds out whether a line of a message has a price: %s', (line, expected) => {
  expect(hasPrice(line)).toBe(expected);
});

test('leaves out what does not fit, but no rows of the estimate', () => {
  const pasteBefore = (below: readonly string[]) => {
    const items = ['floor', '', ...below].map((name) => row(name, '', '', name && '1000'));
    const pasted = ['wiring', 'lamps', 'sockets'].map((name) => row(name, '2', 'ea', '5000'));
    return insertItems({ ...createEstimateData(), items }, 1, pasted);
  };
  const { data } = pasteBefore(['', 'walls', 'doors']);
  expect(names(data.items)).toEqual(['floor', 'wiring', 'lamps', 'sockets', '', 'walls', 'doors']);
  const many = Array.from({ length: 97 }, (_, index) => `paint ${index}`);
  const full = pasteBefore(many);
  expect(names(full.data.items)).toEqual(['floor', 'wiring', 'lamps', ...many]);
  expect(full.skippedRows).toBe(1);
});

test('adds copied rows below the item with the cursor', () => {
  const items = ['sofa', 'chair', 'lamp'].map((name) => row(name, '', '', '1000'));
  const { data } = insertItems({ ...createEstimateData(), items }, 1, [row('rug', '', '', '2000')]);
  expect(names(data.items)).toEqual(['sofa', 'chair', 'rug', '', 'lamp']);
});

test('names the rows whose texts are too long', () => {
  const pasted = [row('Lamp', '', '', '5'), row('x'.repeat(ESTIMATE_DESCRIPTION_MAX + 1), '', '', '5')];
  expect(insertItems(createEstimateData(), 0, pasted).shortened).toEqual([pasted[1]?.d]);
});

test.each([
  ['remove', 472_727],
  ['add', 572_000],
] as const)('changes prices that need rounding to their exact sum: %s', (change, sum) => {
  const items = [row('Paint', '30', '', '15000'), row('Door', '1', '', '70000')];
  const changed = changeVat(items, change, 'Rounding');
  expect(sumOf(changed)).toBe(sum);
  expect(names(changed)).toEqual(['Paint', 'Door', ...(change === 'remove' ? ['Rounding'] : [])]);
});
