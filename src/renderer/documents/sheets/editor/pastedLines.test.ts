// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { normalizeTable } from '../../../../shared/board/table/tableModel.ts';
import { tableToHtml } from '../../../../shared/board/table/tableTransfer.ts';
import { COPIED_LINES } from '../../../board/text/testCopiedLines.ts';
import { separateLines, TEXT_MARK } from './pastedLines.ts';

test('moves the text below a table of Word or Outlook into its last row', () => {
  const word = 'xmlns:w="urn:schemas-microsoft-com:office:word" xmlns:x="urn:schemas-microsoft-com:office:excel"';
  const text = (words: string) => `<p class="MsoNormal"><span>${words}</span></p>`;
  const html = `<html ${word}><body><h1>Wood</h1>${text('Oak')}${text('Ash')}<table><tr><td>5</td></tr></table>${text('Sum')}${text('&nbsp;')}</body></html>`;
  const { body } = new DOMParser().parseFromString(separateLines(html), 'text/html');
  const lines = [...body.querySelectorAll('br, p, tr')].map(({ tagName, textContent }) => `${tagName} ${textContent}`);
  // The line break separates the heading from the text below it.
  expect(lines).toEqual(['P Oak', 'BR ', 'P Ash', 'TR 5', 'TR Sum']);
});

test.each([
  ['<p>Oak</p><p><b>Wal</b>nut</p>', 'Oak|Walnut'],
  ['<ul><li><p>Oak</p></li><li><p>Ash</p></li></ul>', 'Oak|Ash'],
  ['<h2>Prices</h2><table><tr><td><p>Oak</p><p>5</p></td></tr></table><div>Total</div>', 'PricesOak|5|Total'],
  ['<table><tr><td>5</td></tr></table><br><p><b>Sum</b> 5<br>incl. tax</p>', '5|Sum 5|incl. tax'],
  ['<table><tr><td>5</td></tr></table><p>3<br> <b>45,000</b></p>', '5|3|45,000'],
  ['<table><tr><td>5</td></tr></table> <p><b>Wal</b>nut</p>', '5|Walnut '],
  ['<p>Oak<span style="mso-hide:all"> margin 38%</span></p><p>Ash</p>', 'Oak|Ash'],
  ['<p>Oak <i>veneer</i><br>Ash</p>', 'Oak veneer|Ash'],
  ['<table><tr><td>10<sup>3</sup></td></tr></table>', '10³'],
  ['<figure><table><tr><td>5</td></tr></table><figcaption>Sum</figcaption></figure>', '5|Sum'],
  ...COPIED_LINES.map(([html, lines]) => [html, lines.join('|')]),
])('separates the lines of %s', (html, expected) => {
  const page = new DOMParser().parseFromString(separateLines(html), 'text/html');
  for (const lineBreak of page.querySelectorAll('br, tr + tr')) lineBreak.before('|');
  expect(page.body.textContent.replace(/ +/g, ' ')).toBe(expected);
});

test('keeps a quantity apart from its price, because the editor ignores a space between two elements', () => {
  const copied = '<p><b>3</b> <i>45,000</i><br> <b>5</b></p><table><tr><td>5</td></tr></table><p><b>3</b> <i>8</i></p>';
  const { body } = new DOMParser().parseFromString(separateLines(copied), 'text/html');
  expect([...body.querySelectorAll('b, i')].map(({ textContent }) => textContent)).toEqual([
    '3',
    ' 45,000',
    '5',
    '3',
    ' 8',
  ]);
});

test.each([
  '<b>Oak</b><span> </span><br><b>Ash</b>',
  '<b>Oak</b> <span><br></span><b>Ash</b>',
  '<b>Oak</b> <table><tr><td>5</td></tr></table> <b>Ash</b>',
])('adds no space at the start of a line: %s', (html) => {
  const { body } = new DOMParser().parseFromString(separateLines(html), 'text/html');
  expect([...body.querySelectorAll('b')].map(({ textContent }) => textContent)).toEqual(['Oak', 'Ash']);
});

test('removes the line breaks in the HTML of Word, which would turn amounts into texts', () => {
  const cell = (text: string) => `<td>\n  <p><span>${text}</span></p>\n  </td>\n  `;
  const html = `<p>Oak and\r\n<b>stone</b>\n<i>floor</i><br>\nB</p>\n<table>\n <tr>\n  ${cell('Tile')}${cell('\n  12,000')}</tr>\n</table>`;
  const { body } = new DOMParser().parseFromString(separateLines(html), 'text/html');
  expect(body.querySelector('p')?.innerHTML).toBe('Oak and <b>stone</b> <i> floor</i><br>B');
  expect([...body.querySelectorAll('td')].map(({ innerHTML }) => innerHTML)).toEqual([
    '<p><span>Tile</span></p>',
    '<p><span>12,000</span></p>',
  ]);
});

test.each([
  ['Excel', '<meta name=ProgId content=Excel.Sheet>', 'supportMisalignedColumns'],
  ['Word', '<html xmlns:w="urn:schemas-microsoft-com:office:word">', '!supportMisalignedColumns'],
])('removes the hidden row that %s adds below merged cells', (_program, start, condition) => {
  const copied = (end: string) => `${start}<table><tr><td colspan=2>5</td></tr>${end}</table>`;
  const hidden = `<![if ${condition}]>\n <tr height=0><td></td><td></td></tr>\n <![endif]>`;
  expect(separateLines(copied(hidden))).toBe(copied(''));
});

test('lets the texts of Excel be read like typed ones', () => {
  const copied = (format: string) =>
    `<meta name=ProgId content=Excel.Sheet><style>.xl65 {mso-number-format:${format};}</style>`;
  expect(separateLines(copied(String.raw`"\@"`))).toBe(copied('General'));
});

test.each([
  ['Excel', '<style>.xl65 {color:red; mso-number-format:"\\@";}</style>', 'class=xl65 width=72'],
  ['a board', '', String.raw`style="mso-number-format:'\@'"`],
  ['LibreOffice', '', 'align="left" sdnum="1042;0;@"'],
  ['Google Sheets', '', 'data-sheets-value="{&quot;1&quot;:2,&quot;2&quot;:&quot;1/2&quot;}"'],
])('marks texts of %s that look like dates', (_program, style, attributes) => {
  const html = `${style}<table><tr><td ${attributes}>1/2</td><td ${attributes}>12,000</td><td>1/2</td></tr></table>`;
  const { body } = new DOMParser().parseFromString(separateLines(html), 'text/html');
  expect([...body.querySelectorAll('td')].map((cell) => cell.textContent)).toEqual([
    `${TEXT_MARK}1/2`,
    '12,000',
    '1/2',
  ]);
});

test('keeps the fill colors and centered texts of LibreOffice', () => {
  const copied = '<table><tr><td align="center" bgcolor="#D9E2F3">Item</td><td align="left">Oak</td></tr></table>';
  const { body } = new DOMParser().parseFromString(separateLines(copied), 'text/html');
  const styles = [...body.querySelectorAll('td')].map(({ style }) => [style.backgroundColor, style.textAlign]);
  expect(styles).toEqual([
    ['rgb(217, 226, 243)', 'center'],
    ['', ''],
  ]);
});

test('gives the texts of a board table the usual size of the sheet', () => {
  const cells = [{ text: 'Oak', fontSize: 49, fontWeight: 700 }, { text: '12' }];
  const html = separateLines(tableToHtml(normalizeTable({ rows: 1, columns: 2, cells })));
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const styles = [...body.querySelectorAll('td')].map(({ style }) => [style.fontSize, style.fontWeight]);
  expect(styles).toEqual([
    ['', '700'],
    ['', '400'],
  ]);
});
