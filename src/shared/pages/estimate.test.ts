import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { computeEstimateTotals, estimateLineAmount, numberEstimateRows } from './estimateAmounts.ts';
import { cleanEstimatePriceText, cleanEstimateQuantityText } from './estimateFields.ts';
import {
  formatEstimateDate,
  formatEstimateKrw,
  formatEstimateQuantity,
  formatEstimateRegNo,
  groupEstimateKrwDigits,
  koreanWonWords,
} from './estimateTexts.ts';
import {
  createEstimateData,
  type EstimateItem,
  normalizeEstimateBusinessProfile,
  normalizeEstimateData,
  sanitizeEstimateDataText,
  serializeEstimateData,
} from './pageEstimateContract.ts';

const line = (p: string, q = '', d = 'x'): EstimateItem => ({ d, q, u: '', p });

test.each<[unknown, string]>([
  ['1,234.5678', '1234.567'],
  ['007', '007'],
  ['1.', '1.'],
  ['1.2.3', '1.23'],
  ['12345678.5', '123456.5'],
  [2.5, '2.5'],
  [1e-7, ''],
])('the quantity %j is stored as "%s"', (typed, kept) => {
  expect(cleanEstimateQuantityText(typed)).toBe(kept);
});

test.each<[unknown, string]>([
  ['  -1,000원', '-1000'],
  ['000', '0'],
  ['-', '-'],
  [1e21, ''],
  ['1234567890123', '123456789012'],
  ['12.5', '12'],
  [12.5, '12'],
  ['1,200.00원', '1200'],
  ['1.200.000', '1200000'],
  ['₩ -500,000', '-500000'],
  ['−500,000', '-500000'],
])('the price %j is stored as "%s"', (typed, kept) => {
  expect(cleanEstimatePriceText(typed)).toBe(kept);
});

test.each<[EstimateItem, number | null]>([
  [line('-3', '0.5'), -2],
  [line('499', '0.001'), 0],
  [line('-499', '0.001'), 0],
  [line('1000'), 1000],
  [line('0', '3'), 0],
  [line('1000', '.'), null],
  [line('1000', '0'), null],
  [line('-', '1'), null],
  [line('999999999999', '999999.999'), null],
  [line('', '', 'Title'), null],
])('the amount of %j is %s', (item, amount) => {
  expect(estimateLineAmount(item)).toBe(amount);
});

const MAX = '999999999999';

test.each<[string[], boolean, (number | null)[]]>([
  [['15'], true, [15, 2, 17]],
  [['14'], true, [14, 1, 15]],
  [['0'], true, [0, 0, 0]],
  [['15'], false, [15, null, 15]],
  [['999999999995'], true, [null, null, null]],
  [['999999999995'], false, [999_999_999_995, null, 999_999_999_995]],
  [[MAX, '1', '-1'], false, [null, null, null]],
  [['5', '-6'], true, [null, null, null]],
  [[''], true, [null, null, null]],
])('totals for the prices %j with VAT %s', (prices, vat, totals) => {
  const {
    subtotal,
    vat: tax,
    total,
  } = computeEstimateTotals(
    prices.map((price) => line(price)),
    { vat },
  );
  expect([subtotal, tax, total]).toEqual(totals);
});

test('titles and empty rows have no number', () => {
  expect(numberEstimateRows([line('1'), line('', '', 'Title'), line('', '', ' '), line('', '2')])).toEqual([
    1,
    null,
    null,
    2,
  ]);
});

test('an estimate is restored from damaged data', () => {
  const items = [
    null,
    ...Array.from({ length: 100 }, () => ({ d: 'a\n\tb', s: { d: { size: 'xl', color: 'red' }, x: { size: 'lg' } } })),
  ];
  const estimate = normalizeEstimateData({
    items,
    issuedOn: '2025-02-29',
    validUntil: '2024-02-29',
    vat: 0,
    url: 'x',
    notes: 'a\r\nb\tc',
  });
  expect(estimate).toMatchObject({ v: 1, issuedOn: '', validUntil: '2024-02-29', vat: true, notes: 'a\nb c' });
  expect(estimate.items).toHaveLength(99);
  expect(estimate.items[0]).toEqual({ d: 'a b', q: '', u: '', p: '', s: { d: { color: 'red' } } });
  expect(Object.keys(estimate)).not.toContain('url');
  expect(sanitizeEstimateDataText(' ')).toBe('');
  expect(sanitizeEstimateDataText('{')).toBe(serializeEstimateData({}));
});

test("a new estimate contains today's date and the user's company", () => {
  const seal = 'data:image/png;base64,AAAA';
  const supplier = normalizeEstimateBusinessProfile({ name: 'Studio', regNo: '123-45-67890', seal });
  expect(createEstimateData({ supplier, today: '2026-02-03' })).toMatchObject({
    issuedOn: '2026-02-03',
    seal,
    supplier: { name: 'Studio', regNo: '1234567890', phone: '' },
    items: [{ d: '', q: '', u: '', p: '' }],
    vat: true,
  });
  for (const image of ['data:image/svg+xml;base64,AAAA', `data:image/png;base64,${'A'.repeat(80_000)}`]) {
    expect(normalizeEstimateBusinessProfile({ seal: image }).seal).toBe('');
  }
});

test('formats amounts and registration numbers', () => {
  expect([groupEstimateKrwDigits('-1234567'), groupEstimateKrwDigits('12')]).toEqual(['-1,234,567', '12']);
  expect([formatEstimateKrw(-1234), formatEstimateKrw(-0), formatEstimateKrw(null)]).toEqual(['-1,234', '0', '']);
  expect([formatEstimateRegNo('123-45-67890'), formatEstimateRegNo('12-345')]).toEqual(['123-45-67890', '12345']);
  expect(['1.500', '.5', '2.', '.'].map(formatEstimateQuantity)).toEqual(['1.5', '0.5', '2', '']);
  expect([formatEstimateDate('2026-02-03', 'dot'), formatEstimateDate('2026-02-03', 'korean')]).toEqual([
    '2026. 02. 03',
    '2026년 2월 3일',
  ]);
});

test.each([
  [0, '영'],
  [10_000, '일만'],
  [11_000, '일만천'],
  [100_000_001, '일억일'],
  [1_234_000, '백이십삼만사천'],
  [1_000_010_110, '십억일만백십'],
  [-1, ''],
  [1.5, ''],
])('%i won in words: %s', (amount, words) => {
  expect(koreanWonWords(amount)).toBe(words);
});

test('normalizing twice gives the same result', async () => {
  const value = fc.oneof(
    fc.string({ unit: 'binary', maxLength: 300 }),
    fc.double(),
    fc.constantFrom(' -01,2.3.', null, '\ud83d\ude00'),
  );
  const record = (keys: string) => fc.dictionary(fc.constantFrom(...keys.split(' ')), value);
  const estimates = fc.record({
    number: value,
    issuedOn: value,
    supplier: record('name regNo email'),
    items: fc.array(record('d q u p')),
    notes: value,
  });
  const settles = (estimate: unknown) => {
    const first = serializeEstimateData(estimate);
    expect(serializeEstimateData(first)).toBe(first);
    expect(first.isWellFormed() && !/\\ud[89a-f]/.test(first)).toBe(true);
  };
  await fc.assert(fc.property(estimates, settles), { numRuns: 500 });
});
