// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { COPIED_LINES } from '../../../../../board/text/testCopiedLines.ts';
import { readCopied } from './copiedCells.ts';

/**
 * The texts go into the HTML unescaped, so a case can pass markup such as `<sup>` within a cell.
 */
const cells = (...texts: string[]) => `<tr>${texts.map((text) => `<td><p>${text}</p></td>`).join('')}</tr>`;

// Each case gives its name, the plain text, the HTML and the expected text. An empty HTML makes
// the reader fall back to the plain text.
test.each<[string, string, string, string]>([
  [
    'tables between other texts',
    'Walls\n\nPaint\n\n5,000\n\nFloors\n\nOak\n\n9,000',
    `<p>Walls</p><table>${cells('Paint', '5,000')}</table><p>Floors</p><table>${cells('Oak', '9,000')}</table>`,
    'Walls\nPaint\t5,000\nFloors\nOak\t9,000',
  ],
  ['a column with paragraphs', '100\n\n200', `<table>${cells('100')}${cells('200')}</table>`, '100\n200'],
  [
    'cells with several lines',
    'Door\noak\t2\nLamp\t3',
    '<table><tr><td>Door<br>oak</td><td>2</td></tr><tr><td>Lamp</td><td>3</td></tr></table>',
    '"Door\noak"\t2\nLamp\t3',
  ],
  [
    'amounts with a footnote mark',
    '',
    `<table>${cells('CO<sub>2</sub>', '45,000<sup>1)</sup>')}</table>`,
    'CO₂\t45,000¹)',
  ],
  ['a single amount with a footnote mark', '45,0001)', '<p>45,000<sup>1)</sup></p>', '45,000¹)'],
  [
    'a table in an email',
    'Hello\n\nPaint\n\n5,000\n\nOak\n\n9,000',
    `<table><tr><td><div>Hello<br></div><div><table><tr><td><div>Paint</div></td><td><div>5,000</div></td></tr>${cells('Oak', '9,000')}</table></div></td></tr></table>`,
    'Hello\nPaint\t5,000\nOak\t9,000',
  ],
  [
    'the visible one of two tables',
    '',
    `<div style="mso-hide:all"><table>${cells('Margin', '900')}</table></div><p>Walls</p><table>${cells('Paint', '5,000')}</table>`,
    'Walls\nPaint\t5,000',
  ],
  [
    'merged cells in each row',
    '',
    `<table><tr><td rowspan="2">Blind</td><td>90</td><td rowspan="2">50,000</td></tr>${cells('120')}${cells('Rug', '', '9,000')}</table>`,
    'Blind\t90\t50,000\nBlind\t120\t50,000\nRug\t\t9,000',
  ],
  ['a message as it is', '도배 1,500,000원\n문 2개 x 350,000원', '', '도배 1,500,000원\n문 2개 x 350,000원'],
  [
    'a single negative amount in red',
    '80,000\r\n',
    '<table><tr><td sdval="-80000">80,000</td></tr></table>',
    '-80,000',
  ],
  ['a single line', 'Door ₩20,000\r\n', '', 'Door ₩20,000\r\n'],
])('reads %s', (_name, plain, html, expected) => {
  const getData = (type: string) => (type === 'text/html' ? html : plain);
  // Merged cells are only repeated for keys that begin with "items.", so "Blind" and "50,000"
  // appear in both rows. The marks of repeated cells are already removed from `text`.
  expect(readCopied({ getData }, 'items.0.d').text).toBe(expected);
});

// A table is replaced by a paragraph with a mark, which is only exchanged for the cells if it is
// alone on its line. Joined to the last line of the list item, it would stay in the text.
test.each(COPIED_LINES)('keeps the lines of a list item above a table apart: %s', (html, lines) => {
  // The same HTML is returned for every type, including plain text.
  const getData = () => `<ul><li>${html}</li></ul><table>${cells('Paint', '5,000')}</table>`;
  expect(readCopied({ getData }, 'items.0.d').text).toBe(`${lines.join('\n')}\nPaint\t5,000`);
});

test('reads rows of an estimate that were selected with the mouse', () => {
  const row = '<tr><td data-column="d">Oak</td><td data-column="p">5,000</td></tr>';
  // The parser adds the `tbody` that the search for rows relies on.
  const getData = (type: string) => (type === 'text/html' ? `<table>${row}</table><dl><dd>₩5,000</dd></dl>` : '');
  const { items, besideEstimate } = readCopied({ getData }, 'items.0.d');
  // The price loses its comma when the items are normalized.
  expect(items).toMatchObject([{ d: 'Oak', p: '5000' }]);
  // No `article` surrounds the price cell, so the search ends before it reaches the "₩5,000" below
  // the table.
  expect(besideEstimate).toEqual([]);
});
