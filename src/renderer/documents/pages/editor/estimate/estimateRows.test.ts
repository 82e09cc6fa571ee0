/*
 * Checks that the middle of three rows trades places with its neighbour in either direction, and
 * that `p` travels with `d`, as doubled letters show.
 */
import { expect, test } from 'vitest';
import { createEstimateData } from '../../../../../shared/pages/pageEstimateContract.ts';
import { moveEstimateRow } from './estimateRows.ts';

test('moves a row with its price', () => {
  const data = { ...createEstimateData(), items: ['a', 'b', 'c'].map((name) => ({ d: name, q: '', u: '', p: name })) };
  const order = (from: number, step: -1 | 1) => moveEstimateRow(data, from, step).items.map(({ d, p }) => d + p);
  expect([order(1, -1), order(1, 1)]).toEqual([
    ['bb', 'aa', 'cc'],
    ['aa', 'cc', 'bb'],
  ]);
});
