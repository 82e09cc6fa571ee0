import { expect, test } from 'vitest';
import { excerptOf } from './sheetExcerpt.ts';

test('leaves out hidden rows and columns, because clients see the cards of a board', () => {
  const row = (...values: string[]) => Object.fromEntries(values.map((v) => ({ v })).entries());
  const sheet = {
    name: 'Estimate',
    cellData: {
      0: row('Item', 'Cost', 'Price', 'Profit', 'Unit'),
      1: row('Margin', '20%'),
      2: row('Oak', '50', '80', '30', 'm²'),
      3: row('Transport', '10'),
    },
    // The last ones were dragged until they had no size.
    columnData: { 1: { hd: 1 }, 3: { w: 0 } },
    rowData: { 1: { hd: 1 }, 3: { h: 0, ia: 0 } },
  };
  const excerpt = excerptOf({ sheetOrder: ['a'], sheets: { a: sheet } });
  expect(excerpt.map((cells) => cells.map(({ text }) => text))).toEqual([
    ['Item', 'Price', 'Unit'],
    ['Oak', '80', 'm²'],
  ]);
});

test.for<[string, object, string]>([
  ['white', { cl: { rgb: '#FFFFFF' } }, ''],
  ['white in another notation', { cl: { rgb: 'rgb(255, 255, 255)' } }, ''],
  ['the color of its background', { cl: { rgb: '#eee' }, bg: { rgb: '#eeeeee' } }, ''],
  ['white on a dark background', { cl: { rgb: '#ffffff' }, bg: { rgb: '#1f3864' } }, '50'],
])('leaves out a cost that is invisible in the sheet, but not a white header: %s', ([, s, expected]) => {
  const cellData = { 0: { 0: { v: 50, s }, 1: { v: 80 } } };
  const [row] = excerptOf({ sheetOrder: ['a'], sheets: { a: { name: 'Prices', cellData } } });
  expect(row?.map(({ text }) => text)).toEqual([expected, '80']);
});

test('keeps cells merged, so that a title has enough space', () => {
  const cellData = {
    0: { 0: { v: 'Price list' } },
    1: { 0: { v: 'Hall' }, 1: { v: 'Oak' }, 2: { v: 80 } },
    2: { 1: { v: 'Lamp' }, 2: { v: 30 } },
  };
  const mergeData = [
    { startRow: 0, endRow: 0, startColumn: 0, endColumn: 8 },
    { startRow: 1, endRow: 2, startColumn: 0, endColumn: 0 },
  ];
  const excerpt = excerptOf({ sheetOrder: ['a'], sheets: { a: { name: 'Prices', cellData, mergeData } } });
  const sizes = excerpt.map((row) =>
    row.map(({ text, columnSpan = 1, rowSpan = 1 }) => `${text} ${columnSpan}×${rowSpan}`),
  );
  expect(sizes).toEqual([['Price list 3×1'], ['Hall 1×2', 'Oak 1×1', '80 1×1'], ['Lamp 1×1', '30 1×1']]);
});

test('marks old results, so that nobody takes them for the current amounts', () => {
  const cellData = { 0: { 0: { v: 7000 }, 1: { v: 300, f: '=SUM(A1:A2)' } } };
  const marks = (hasOldResults?: boolean) =>
    excerptOf({ sheetOrder: ['a'], sheets: { a: { name: 'Estimate', cellData } }, hasOldResults })[0]?.map(
      ({ isOutdated }) => isOutdated,
    );
  expect([marks(true), marks()]).toEqual([
    [undefined, true],
    [undefined, undefined],
  ]);
});
