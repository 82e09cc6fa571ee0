// @vitest-environment jsdom
import { type Group, Textbox } from 'fabric';
import { expect, test } from 'vitest';
import { createTable, EMPTY_CELL, normalizeTable } from '../../../../shared/board/table/tableModel.ts';
import { changedTable, createTableObject, resizedTable } from './table.ts';

const textColor = '#112233';
const black = { fill: textColor };

test.each([
  ['after an emoji of several code points', '👨‍👩‍👧 oak', [[9, 12]], { 0: { 2: black, 3: black, 4: black } }],
  [
    'after a colored line break',
    'a\noak',
    [
      [1, 2],
      [2, 3],
    ],
    { 0: {}, 1: { 0: black } },
  ],
])('colors the right letters %s', (_case, text, ranges, styles) => {
  const textRuns = ranges.map(([start = 0, end = 0]) => ({ start, end, textColor }));
  const table = normalizeTable({ rows: 1, columns: 1, cells: [{ ...EMPTY_CELL, text, textRuns }] });
  const drawn = createTableObject(table).getObjects();
  expect(drawn.find((object) => object instanceof Textbox)?.styles).toEqual(styles);
});

test('keeps the text readable on dark cells from boards', () => {
  const cells = ['', '#1f3864'].map((backgroundColor) => ({ ...EMPTY_CELL, text: 'Oak', backgroundColor }));
  const drawn = createTableObject(normalizeTable({ rows: 1, columns: 2, cells })).getObjects();
  const fills = drawn.flatMap((object) => (object instanceof Textbox ? object.fill : []));
  expect(fills).toEqual(['#222222', '#f8f7f4']);
});

test.each([
  ['its text is shortened', (table: Group) => changedTable(table, withText(table, 'Oak'))],
  ['the table is widened', (table: Group) => resizedTable(table.set({ scaleX: 20 }), 'scaleX')],
])('makes a row lower again when %s', (_case, change) => {
  const table = createTableObject(createTable(2, 2));
  const { height } = table;
  const long = changedTable(table, withText(table, 'Oak floor '.repeat(20)));
  expect(long.height).toBeGreaterThan(height + 20);
  expect(change(long)?.height).toBeCloseTo(height);
});

test('makes the rows lower again if all of them were higher because of their texts', () => {
  const table = createTableObject(createTable(2, 1));
  const write = (previous: Group, text: string) => {
    const cell = { ...EMPTY_CELL, text };
    return changedTable(previous, normalizeTable({ ...previous.sornTable, cells: [cell, cell] }));
  };
  const long = write(table, 'Oak floor '.repeat(20));
  expect(long.height).toBeGreaterThan(table.height + 40);
  expect(write(long, 'Oak').height).toBeCloseTo(table.height);
});

function withText({ sornTable }: Group, text: string) {
  return normalizeTable({ ...sornTable, cells: [{ ...EMPTY_CELL, text }] });
}
