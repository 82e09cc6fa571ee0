/*
 * Checks the HTML for printed sheets by building small sheets in memory and comparing strings and
 * patterns in the result, without a browser. Most tests spread the shared sheet and replace only
 * what they need, so a change to it reaches many expectations. The expected pixel and percent
 * values follow from the page sizes, the cell padding and the column widths given here, so they
 * change together with those constants.
 */
import { expect, test } from 'vitest';
import { type PrintedCell, type PrintedSheet, sheetDocument } from './sheetDocument.ts';

const OPTIONS = { title: 'Offer <1>', language: 'en', fontFaceCss: '' };
/**
 * Eight pixels per character stand in for a measured width, so that tests can work out by hand
 * when a text reaches the edge of the paper.
 */
const cell = (text: string, style: PrintedCell['style'] = {}): PrintedCell => ({
  text,
  textWidth: text.length * 8,
  align: 'left',
  style,
});
/**
 * The middle column has width 0, so it counts as hidden. The merge still spans all three columns,
 * which makes its printed `colspan` 2.
 */
const SHEET: PrintedSheet = {
  name: 'Offer',
  columns: [100, 0, 100],
  rows: [20, 20],
  cells: [
    [cell('Title'), cell(''), cell('')],
    [cell('Oak', { bd: { r: null } }), cell('hidden'), cell('3', { bd: { l: { s: 1, cl: { rgb: '#ff0000' } } } })],
  ],
  merges: [{ startRow: 0, endRow: 0, startColumn: 0, endColumn: 2 }],
  headRows: 1,
  hasGrid: true,
};

test('prints what the sheet shows, with the frozen rows on every page', () => {
  // The second sheet has no rows and is left out. One sheet remains, so no heading with its name
  // is printed.
  const html = sheetDocument([SHEET, { ...SHEET, rows: [], cells: [] }], OPTIONS) ?? '';
  expect(html).toContain('<html lang="en"><head><meta charset="utf-8"><title>Offer &lt;1&gt;</title>');
  expect(html).toMatch(/<thead><tr[^>]*><td colspan="2"[^>]*>Title<\/td><\/tr><\/thead><tbody><tr[^>]*><td[^>]*>Oak/);
  expect(html).not.toContain('hidden<');
  expect(html).not.toContain('<h2>');
  expect(sheetDocument([{ ...SHEET, rows: [], cells: [] }], OPTIONS)).toBeNull();
  // The cells beside a merged one would move to the left.
  const merges = [{ startRow: 0, endRow: 1, startColumn: 0, endColumn: 0 }];
  // This merge starts in the frozen row 0 and ends in row 1, so the header is given up and all
  // rows go into the body.
  expect(sheetDocument([{ ...SHEET, merges }], OPTIONS)).not.toContain('<thead>');
});

test('colors a merged cell row by row, so that its color ends with the last row of a page', () => {
  const room = cell('Kitchen', { bg: { rgb: '#00ff00' } });
  const merge = { startRow: 0, endRow: 1, startColumn: 0, endColumn: 0 };
  const print = (merges: PrintedSheet['merges']) => {
    const cells = [
      [room, cell('Oak')],
      [cell(''), cell('Ash', room.style)],
    ];
    const html = sheetDocument([{ ...SHEET, columns: [50, 40], cells, merges, headRows: 0 }], OPTIONS) ?? '';
    // Returns just the names of the tags that carry the green, which shows whether a row or a cell
    // draws it.
    return html.match(/<(?:tr|td|i)[^>]*background:#00FF00/g)?.map((tag) => tag.split(' ')[0]);
  };
  // The color of a cell beside it would cover the borders if it was drawn by the cell.
  expect(print([merge])).toEqual(['<i', '<i', '<i']);
  // The second row has no cell of its own for the color.
  expect(print([merge, { ...merge, startColumn: 1, endColumn: 1 }])).toEqual(['<td']);
});

// The CSS position is relative to the space that the bar leaves free. In the second case, the bar
// covers 20% to 40% of the cell, so its position is 20 / (100 - 20) = 25%.
test.each([
  [{ start: 0, length: 50 }, 'to right,#FF0000,#fff) 0.00% 50%/50.00% 80% no-repeat'],
  [{ start: 40, length: -20 }, 'to left,#FF0000,#fff) 25.00% 50%/20.00% 80% no-repeat'],
])('prints the bars and icons of conditional formats: %j', (place, css) => {
  const marked = {
    ...cell('3', { bg: { rgb: '#00ff00' } }),
    bar: { color: '#f00', isGradient: true, ...place },
    icon: 'data:,x',
  };
  const html = sheetDocument([{ ...SHEET, rows: [20], cells: [[marked]], merges: [] }], OPTIONS);
  // The first background layer is drawn on top, and CSS accepts a plain color only in the last
  // one. The order therefore has to stay icon, bar, fill.
  expect(html).toContain(`background:url(&quot;data:,x&quot;) 3px 50%/15px no-repeat,linear-gradient(${css},#00FF00`);
});

test('turns wide sheets and scales them down to the page', () => {
  const html = (columns: number[]) => sheetDocument([{ ...SHEET, columns }], OPTIONS);
  expect(html([300, 300, 0])).toMatch(/page:portrait"><table style="zoom:1\.0000/);
  // The columns need 2064 pixels and a landscape page has 1032, hence the zoom of 0.5.
  expect(html([1000, 1064, 0])).toMatch(/page:landscape"><table style="zoom:0\.5000/);
});

test('wraps a text at the edge of the paper if it continues beyond the last column', () => {
  const print = (columns: number[], text: string) =>
    sheetDocument([{ ...SHEET, columns, rows: [20], cells: [[cell('Oak'), cell(text)]], merges: [] }], OPTIONS);
  const note = 'The delivery is not included. '.repeat(10);
  // The text is 2400 pixels wide. Portrait leaves 703 - 100 = 603 pixels after the first column,
  // and 597 without the padding on both sides. In landscape below, it is 1032 - 600 - 6 = 426.
  expect(print([100, 100], note)).toMatch(
    /page:portrait.*<div style="width:597px;white-space:pre-wrap[^>]*>The delivery/,
  );
  // Without enough space on the right, the paper is turned.
  expect(print([600, 100], note)).toMatch(
    /page:landscape.*<div style="width:426px;white-space:pre-wrap[^>]*>The delivery/,
  );
  // At 296 pixels, this text leaves its column but ends before the edge of the paper, so it stays
  // on one line.
  expect(print([100, 100], 'Short note, but wider than its column')).not.toContain('pre-wrap');
});

test('prints a border that only one of two neighbors has, and no CSS from fonts of imported files', () => {
  const font = { ff: 'Arial";background:url(//x)' };
  const cells = [[cell('a', font), cell('b', { bd: { l: { s: 13, cl: { rgb: '#ff0000' } } } })]];
  const html = sheetDocument([{ ...SHEET, columns: [50, 50], rows: [20], cells, merges: [] }], OPTIONS) ?? '';
  // The line is stored as the left border of the second cell, but the first cell draws it as its
  // right one.
  expect(html).toContain('border-right:3px solid #FF0000');
  expect(html).not.toContain('url(');
});

test('keeps the links of cells, but only to websites and e-mail addresses', () => {
  const print = (link: string) =>
    sheetDocument([{ ...SHEET, rows: [20], cells: [[{ ...cell('Tile'), link }]], merges: [] }], OPTIONS);
  expect(print('https://example.com/?a=1&b="')).toContain('<a href="https://example.com/?a=1&amp;b=&quot;">Tile</a>');
  for (const link of ['javascript:alert(1)', '#Prices!C4']) expect(print(link)).not.toContain('<a');
});

test('ends long texts at the next one, and keeps their formats, directions and diagonal lines', () => {
  const print = (cells: PrintedCell[]) =>
    sheetDocument([{ ...SHEET, columns: [50, 40, 30, 20], rows: [20], cells: [cells], merges: [] }], OPTIONS) ?? '';
  const long = cell('a long title');
  // The text may use its own column and the empty one beside it: 50 + 40 pixels, minus 6 for the
  // padding.
  expect(print([long, cell(''), cell('2026'), cell('')])).toContain(
    'max-width:84px;overflow:hidden">a long title</div>',
  );
  // With a text directly beside it, the cell gets no inner box and is cut off by the general rule
  // for `td`.
  expect(print([long, cell('2026'), cell(''), cell('')])).toMatch(/<td style="((?!visible)[^"])*">a long title</);
  expect(print([long, cell(''), cell(''), cell('')])).toMatch(/overflow:visible[^"]*">a long title</);

  // The text of the merged cell is in the row above.
  const merges = [{ startRow: 0, endRow: 1, startColumn: 2, endColumn: 2 }];
  const cells = [
    [cell(''), cell(''), cell('2026')],
    [long, cell(''), cell('')],
  ];
  // The cell beside the gap is empty in this row, so only the merge can end the text here.
  expect(sheetDocument([{ ...SHEET, columns: [50, 40, 30], cells, merges }], OPTIONS)).toContain(
    'max-width:84px;overflow:hidden">a long title</div>',
  );

  const parts = [
    { text: 'oak', style: { cl: { rgb: '#ff0000' } } },
    { text: ' <floor>', style: null },
  ];
  expect(print([{ ...long, parts }])).toContain(
    '<span style="color:#FF0000">oak</span><span style=""> &lt;floor&gt;</span>',
  );
  // Sideways text runs downwards, so half a turn makes it read upwards. Angles that aren't
  // multiples of 90 are rotated as given instead, from a corner of the cell.
  expect(print([cell('up', { tr: { a: -90 } })])).toMatch(/sideways;rotate:180deg">up/);
  expect(print([cell('up', { tr: { a: -45 } })])).toMatch(/vertical-align:bottom.*rotate:-45deg">up/);
  expect(print([cell('', { bd: { tl_br: { s: 1 } }, bg: { rgb: '#ffffff' } })])).toMatch(
    /background:linear-gradient\(to top right,.*\),#FFFFFF/,
  );
});
