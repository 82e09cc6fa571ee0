import { expect, test } from 'vitest';
import { hasHiddenContent } from './workbookSnapshot.ts';

test.each<[string, object, boolean]>([
  ['nothing', {}, false],
  ['the tab', { hidden: 1 }, true],
  ['a column', { columnData: { 1: { hd: 1 } } }, true],
  ['a column without width', { columnData: { 1: { w: 0 } } }, true],
  ['a row', { rowData: { 2: { hd: 1 } } }, true],
  ['an empty column and row', { columnData: { 0: { hd: 1 } }, rowData: { 0: { hd: 1 } } }, false],
])('finds costs that the recipient of a file could show if the user has hidden %s', (_, hidden, expected) => {
  const costs = { name: 'Costs', cellData: { 0: { 0: { s: 'bold' } }, 2: { 0: { v: '' }, 1: { v: 50 } } }, ...hidden };
  const prices = { name: 'Prices', cellData: { 0: { 0: { v: 80 } } } };
  expect(hasHiddenContent({ sheetOrder: ['prices', 'costs'], sheets: { prices, costs } })).toBe(expected);
});
