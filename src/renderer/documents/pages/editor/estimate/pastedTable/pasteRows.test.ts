import { expect, test } from 'vitest';
import {
  createEstimateData,
  ESTIMATE_DESCRIPTION_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { hasPrice, readFields, skipHeadings } from './pastedFields.ts';
import { changeVat, insertItems, pasteFields, sumOf } from './pasteRows.ts';

const row = (d: string, q: string, u: string, p: string): EstimateItem => ({ d, q, u, p });
const names = (items: readonly EstimateItem[]) => items.map(({ d }) => d);
const linesOf = (text: string) => text.split('\n').map((line) => line.split('|'));

test.each<[string, EstimateItemField, string, EstimateItem[]]>([
  ['prices', 'p', '9000\n7,000원', [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')]],
  [
    'prices below a heading',
    'p',
    '단가\n9000\n7000',
    [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '7000')],
  ],
  [
    'prices in units of 10,000 won',
    'p',
    '단가(만원)\n9\n7.5',
    [row('Skirting', '18', 'm', '90000'), row('Lamp', '2', 'ea', '75000')],
  ],
  ['no text over a price', 'p', '9000\n########', [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '200')]],
  ['no text over a quantity', 'q', '5\n별도', [row('Skirting', '5', 'm', '100'), row('Lamp', '2', 'ea', '200')]],
  [
    'prices that begin with a round one',
    'p',
    '₩10,000\n7000',
    [row('Skirting', '18', 'm', '10000'), row('Lamp', '2', 'ea', '7000')],
  ],
  ['an empty price', 'p', '9000\n-', [row('Skirting', '18', 'm', '9000'), row('Lamp', '2', 'ea', '')]],
  ['quantities', 'q', '1\n2.5', [row('Skirting', '1', 'm', '100'), row('Lamp', '2.5', 'ea', '200')]],
  ['quantities with units', 'q', '5 ㎡\n3', [row('Skirting', '5', '㎡', '100'), row('Lamp', '3', 'ea', '200')]],
  ['percentages', 'q', '6|%|500\n3|ea|700', [row('Skirting', '0.06', '', '500'), row('Lamp', '3', 'ea', '700')]],
  ['units', 'u', 'm\n개', [row('Skirting', '18', 'm', '100'), row('Lamp', '2', '개', '200')]],
  [
    'names',
    'd',
    'Door 2 ea\nLamp 5,000원\n',
    [row('Door 2 ea', '18', 'm', '100'), row('Lamp 5,000원', '2', 'ea', '200')],
  ],
  [
    'names with an empty cell',
    'd',
    'Door\n\nSofa',
    [row('Door', '18', 'm', '100'), row('', '2', 'ea', '200'), row('Sofa', '', '', '')],
  ],
  ['several columns', 'q', '1|lot|500\n3|ea|700', [row('Skirting', '1', 'lot', '500'), row('Lamp', '3', 'ea', '700')]],
])('pastes %s into their own columns', (_name, field, text, expected) => {
  const items = [row('Skirting', '18', 'm', '100'), row('Lamp', '2', 'ea', '200')];
  const cells = readFields(linesOf(text), field, items);
  const { data } = pasteFields({ ...createEstimateData(), items }, 0, cells?.items ?? [], cells?.fields ?? []);
  expect(data.items).toEqual(expected);
});

test.each<[string, EstimateItemField, string]>([
  ['a whole table', 'd', '도배|60|9,000'],
  ['prices without units', 'q', '2|5,000\n3|7,000'],
  ['amounts behind the prices', 'q', '2|ea|5,000|10,000'],
  ['prices below a remark about their unit', 'p', '(단위: 만원)\n단가\n9\n7'],
  ['prices with VAT', 'p', '단가(VAT포함)\n900\n700'],
  ['prices in dollars', 'p', '900\nUSD 700'],
  ['prices below an unknown heading', 'p', '판매가\n900'],
  ['names below an empty cell', 'p', '\nSofa\nLamp'],
])('does not paste %s without asking', (_name, field, text) => {
  expect(readFields(linesOf(text), field)).toBeNull();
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

test('adds names without overwriting others, also if the first row already has a price', () => {
  const items = [row('', '2', 'ea', '5000'), row('floor', '', '', '1000')];
  const { data, replaced } = pasteFields(
    { ...createEstimateData(), items },
    0,
    [row('a', '', '', ''), row('b', '', '', '')],
    ['d'],
  );
  expect(data.items).toEqual([row('a', '2', 'ea', '5000'), row('b', '', '', ''), row('floor', '', '', '1000')]);
  expect(replaced).toEqual([]);
});

test('adds copied rows below the item with the cursor', () => {
  const items = ['sofa', 'chair', 'lamp'].map((name) => row(name, '', '', '1000'));
  const { data } = insertItems({ ...createEstimateData(), items }, 1, [row('rug', '', '', '2000')]);
  expect(names(data.items)).toEqual(['sofa', 'chair', 'rug', '', 'lamp']);
});

test.each([
  ['between the items', 'a 1,b,c 2', '10,20', '10,,20'],
  ['with an empty cell of its own', 'a 1,b,c 2', '10,,20', '10,,20'],
  ['where the user pastes', 'a,b 1', '10,20', '10,20'],
  ['among names that wait for their numbers', 'a,b,c', '10,20,30', '10,20,30'],
])('finds the place of copied numbers beside a heading %s', (_name, existing, copied, expected) => {
  const items = existing.split(',').map((text) => row(text.slice(0, 1), text.slice(2), '', ''));
  const lines = copied.split(',').map((text) => [text]);
  expect(skipHeadings(lines, items).join()).toBe(expected);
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
