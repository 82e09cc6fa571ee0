import { expect, test } from 'vitest';
import { createEstimateData, type EstimateItem } from '../../../../../shared/pages/pageEstimateContract.ts';
import { findRows, moveEstimateRow } from './estimateRows.ts';

const row = (d: string, q: string, u: string, p: string): EstimateItem => ({ d, q, u, p });

test('moves a row with its price', () => {
  const data = { ...createEstimateData(), items: ['a', 'b', 'c'].map((name) => row(name, '', '', name)) };
  const order = (from: number, step: -1 | 1) => moveEstimateRow(data, from, step).items.map(({ d, p }) => d + p);
  expect([order(1, -1), order(1, 1)]).toEqual([
    ['bb', 'aa', 'cc'],
    ['aa', 'cc', 'bb'],
  ]);
});

test.each([
  ['a row above', 'xabc', 2],
  ['a row below', 'abxc', 1],
  ['the text of a row above', 'xbc', 1],
  ['a removed row above', 'bc', 0],
  ['its name', 'axc', 1],
  ['the list, which lacks it now', 'ac', undefined],
])('finds the row "b" again after a colleague has changed %s', (_change, after, place) => {
  const rows = (names: string) => [...names].map((name) => row(name, '', '', ''));
  expect(findRows(rows('abc'), rows(after))[1]).toBe(place);
});
