import { expect, test } from 'vitest';
import { createEstimateData, type EstimateItem } from '../../../../../shared/pages/pageEstimateContract.ts';
import { moveEstimateRow } from './estimateRows.ts';

const row = (d: string, q: string, u: string, p: string): EstimateItem => ({ d, q, u, p });

test('moves a row with its price', () => {
  const data = { ...createEstimateData(), items: ['a', 'b', 'c'].map((name) => row(name, '', '', name)) };
  const order = (from: number, step: -1 | 1) => moveEstimateRow(data, from, step).items.map(({ d, p }) => d + p);
  expect([order(1, -1), order(1, 1)]).toEqual([
    ['bb', 'aa', 'cc'],
    ['aa', 'cc', 'bb'],
  ]);
});
