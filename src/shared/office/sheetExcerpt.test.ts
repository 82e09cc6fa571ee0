import { expect, test } from 'vitest';
import { excerptOf } from './sheetExcerpt.ts';

test('leaves out hidden rows and columns, because clients see the cards of a board', () => {
  const row = (...values: string[]) => Object.fromEntries(values.map((v) => ({ v })).entries());
  const sheet = {
    name: 'Estimate',
    cellData: { 0: row('Item', 'Cost', 'Price'), 1: row('Margin', '20%', ''), 2: row('Oak', '50', '80') },
    columnData: { 1: { hd: 1 } },
    rowData: { 1: { hd: 1 } },
  };
  const excerpt = excerptOf({ sheetOrder: ['a'], sheets: { a: sheet } });
  expect(excerpt.map((cells) => cells.map(({ text }) => text))).toEqual([
    ['Item', 'Price'],
    ['Oak', '80'],
  ]);
});
