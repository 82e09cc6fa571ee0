// @vitest-environment jsdom
import { Textbox } from 'fabric';
import { expect, test } from 'vitest';
import { EMPTY_CELL, normalizeTable } from '../../../../shared/board/table/tableModel.ts';
import { createTableObject } from './table.ts';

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
