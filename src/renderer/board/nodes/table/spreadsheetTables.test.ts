// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { correctSpreadsheetTables } from './spreadsheetTables.ts';

const HIDDEN = `style="display:none;mso-width-source:userset"`;
const row = (cells: string[], attributes = '') =>
  `<tr ${attributes}>${cells.map((cell) => (cell.startsWith('<') ? cell : `<td>${cell}</td>`)).join('')}</tr>`;
const overflowing = (text: string, span: number) => `<td colspan="${span}" style="mso-ignore:colspan">${text}</td>`;

test.each([
  ['hidden rows', row(['Sofa', '900']) + row(['Cost', '700'], HIDDEN) + row(['Sum', '900']), 'Sofa|900 Sum|900'],
  ['hidden columns', `<col><col width="0" ${HIDDEN}><col>${row(['Sofa', '700', '900', 'won'])}`, 'Sofa|900|won'],
  [
    'long texts as merged cells',
    row([overflowing('Living room', 2), 'A']) + row(['1', '2', '3']),
    'Living room||A 1|2|3',
  ],
  [
    'a hidden column below a merged cell',
    `<col><col ${HIDDEN}><col>${row(['<td colspan="3">Prices</td>'])}${row(['Sofa', '700', '900'])}`,
    'Prices*2 Sofa|900',
  ],
])('corrects %s of Excel', (_, rows, expected) => {
  document.body.innerHTML = `<table>${rows}</table>`;
  expect(correctSpreadsheetTables(document.body)).toBe(true);
  const textOf = ({ textContent, colSpan }: HTMLTableCellElement) =>
    `${textContent}${colSpan > 1 ? `*${colSpan}` : ''}`;
  const lines = [...document.querySelectorAll('tr')].map(({ cells }) => [...cells].map(textOf).join('|'));
  expect(lines.join(' ')).toBe(expected);
  expect(correctSpreadsheetTables(document.body)).toBe(false);
});

test('reads huge merged cells of tables with hidden rows without freezing', () => {
  const merged = '<td rowspan="65534" colspan="1000">Prices</td>';
  document.body.innerHTML = `<table>${row([merged])}${row(['700'], HIDDEN)}</table>`;
  expect(correctSpreadsheetTables(document.body)).toBe(true);
  expect(document.body.textContent).toBe('Prices');
});
