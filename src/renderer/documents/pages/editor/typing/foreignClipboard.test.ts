// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { COPIED_LINES } from '../../../../board/text/testCopiedLines.ts';
import { pageSchema } from '../pageSchema.tsx';
import { correctedHtml } from './foreignClipboard.ts';

const bullet = (font: string, letter: string) =>
  `<p style="mso-list:l0 level1 lfo1"><span style="font-family:${font}"><span style="mso-list:Ignore">${letter}<span>&nbsp;</span></span></span>Oak</p>`;

test.each([
  ['a Wingdings bullet', `<table><tr><td>${bullet('Wingdings', 'l')}</td></tr></table>`, '• </span>Oak'],
  ['other text', '<p>l Oak</p>', '<p>l Oak</p>'],
  ['superscript', '<p>45,000<sup>1)</sup></p>', '<p>45,000<sup>¹)</sup></p>'],
])('corrects the characters of Word: %s', (_, html, corrected) => {
  expect(correctedHtml({ html, text: '' }, false)).toContain(corrected);
});

test.each([
  ['a paragraph of Word', 'margin-left:40.0pt;text-indent:-20.0pt', 'i40 f-20'],
  ['a paragraph in inches', 'margin-left:.5in', 'i36'],
  ['a paragraph of a website', 'margin: 0px auto; text-indent: 0px', ''],
])('keeps the indent of %s', (_, style, spacing) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const html = `<p class=MsoNormal style='${style}'>Oak</p><p class=MsoNormal>Ash</p>`;
  editor.pasteHTML(correctedHtml({ html, text: '' }, false));
  expect(editor.document.map(({ props }) => props)).toMatchObject([{ spacing }, { spacing: '' }]);
});

test('pastes colors as the named colors of pages', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const texts = ['color: #C00000', 'color: #555', 'background: rgb(255, 240, 0)'].map(
    (style) => `<span style="${style}">x</span>`,
  );
  const html = `<table><tr><td style="background: #1F3864">x</td><td style="background: rgba(0, 0, 0, 0)">${texts.join('<b>y</b>')}</td></tr></table>`;
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const corrected = correctedHtml({ html, text: '' }, false);
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
  editor.pasteHTML(corrected);
  const [bold, plain] = [{ styles: { bold: true } }, { styles: {} }];
  const cells = [
    { props: { backgroundColor: '#1f3864' } },
    { content: [{ styles: { textColor: 'red' } }, bold, plain, bold, { styles: { backgroundColor: 'yellow' } }] },
  ];
  expect(editor.document[0]).toMatchObject({ content: { rows: [{ cells }] } });
});

test('keeps the fills, colors and bold texts of spreadsheets', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const styles = `td { color: black; font-weight: 400 } .font6 { color: red; font-weight: 700 }
    .xl65 { color: white; font-weight: 700; background: #1F3864 } .xl66 { color: #C00000; background: yellow }`;
  const row = '<td class="xl65">a</td><td class="xl66">b</td><td>c <font class="font6">d</font></td>';
  const html = `<html><head><style><!--${styles}--></style></head><body><table><tr>${row}</tr></table></body></html>`;
  const corrected = correctedHtml({ html, text: '' }, false);
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.pasteHTML(corrected);
  const cells = [
    { props: { backgroundColor: '#1f3864', textColor: 'default' }, content: [{ styles: { bold: true } }] },
    { props: { backgroundColor: 'yellow', textColor: 'red' }, content: [{ text: 'b' }] },
    { props: { textColor: 'default' }, content: [{ styles: {} }, { styles: { bold: true, textColor: 'red' } }] },
  ];
  expect(editor.document[0]).toMatchObject({ content: { rows: [{ cells }] } });
});

test.each([
  ['an empty line', '<p><br></p>', ''],
  ['a text', '<p>Oak</p>', '<p>Oak</p>'],
])('pastes a table into cells without %s below it only if nothing is lost', (_, below, kept) => {
  const table = '<table><tbody><tr><td>Sofa</td><td>5</td></tr></tbody></table>';
  expect(correctedHtml({ html: table + below, text: '' }, true)).toBe(table + kept);
});

test('keeps the alignment of cells from spreadsheets and text documents', () => {
  const styles = '<style>td { text-align: general } .xl65 { text-align: center }</style>';
  const row = '<tr><td class="xl65">a</td><td align="right">1</td><td style="text-align: right">2</td><td>b</td></tr>';
  const wordRow = '<tr><td><p style="text-align: right">3</p></td><td align="right"><p align="left">c</p></td></tr>';
  const html = `<html><head>${styles}</head><body><table>${row}${wordRow}</table></body></html>`;
  const corrected = correctedHtml({ html, text: '' }, false);
  const { body } = new DOMParser().parseFromString(corrected, 'text/html');
  const alignments = [...body.querySelectorAll('td')].map(({ dataset }) => dataset.textAlignment);
  expect(alignments).toEqual(['center', 'right', 'right', undefined, 'right', undefined]);
  // The corrected content is pasted again, so it must not change any more.
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
});

test.each([
  ['<p>12,000</p>\n<p><b>15,000</b></p>', ['12,000', '15,000']],
  ['Oak<ul><li>a</li><li>b</li></ul>c', ['Oak', 'a', 'b', 'c']],
  ['<p>a<br></p><div><p>b</p></div>', ['a', 'b']],
  ['a <b>b</b><br>c', ['a b', 'c']],
  ...COPIED_LINES,
])('keeps the lines of the cell %s', (cell, lines) => {
  const corrected = correctedHtml({ html: `<table><tr><td>${cell}</td></tr></table>`, text: '' }, false);
  const text = corrected
    .replaceAll('\n', '')
    .replaceAll('<br>', '\n')
    .replace(/<[^>]+>/g, '');
  expect(text.split('\n')).toEqual(lines);
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
});

test('limits the columns that a cell spans, as browsers do', () => {
  const table = (colspan: number) =>
    `<table><tbody><tr><td colspan="${colspan}">Oak</td><td>Ash</td></tr></tbody></table>`;
  const correct = (html: string) => correctedHtml({ html, text: '' }, false);
  expect([5_000_000, 1_000, 3].map((colspan) => correct(table(colspan)))).toEqual([1_000, 1_000, 3].map(table));
});

test.each([
  [
    'one cell of a spreadsheet as text',
    '<style>td {}</style><table><tr><td>&nbsp;1,200 </td></tr></table>',
    false,
    '1,200',
  ],
  ['one cell as a cell within a table', '<table><tr><td>1,200</td></tr></table>', true, null],
  ['the frame of a text from Word', '<table><tr><td><p>Note</p></td></tr></table>', false, null],
  ['a cell with a text below', '<table><tr><td>1,200</td></tr></table><p>won</p>', false, null],
])('pastes %s', (_, html, isInCell, text) => {
  expect(correctedHtml({ html, text: '' }, isInCell)).toBe(text ?? html);
});

test('converts cells that were copied as text to a table, but only within a table', () => {
  const copied = { html: '', text: 'Oak\t<b>\r\n"two\nlines"\t1,200\r\n' };
  const rows = '<tr><td>Oak</td><td>&lt;b&gt;</td></tr><tr><td>two<br>lines</td><td>1,200</td></tr>';
  expect(correctedHtml(copied, true)).toBe(`<table><tbody>${rows}</tbody></table>`);
  expect(correctedHtml(copied, false)).toBe('');
  expect(correctedHtml({ html: '', text: 'Oak' }, true)).toBe('');
});

test('leaves out the empty rest of whole columns, but keeps short empty parts', () => {
  const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`;
  const table = (emptyRows: number) =>
    `<table><tbody>${row('Oak', '', '')}${row('', '2', '')}${row('', '', '').repeat(emptyRows)}</tbody></table>`;
  const correct = (html: string) => correctedHtml({ html, text: '' }, false);
  expect(correct(table(998))).toBe(`<table><tbody>${row('Oak', '')}${row('', '2')}</tbody></table>`);
  expect(correct(table(50))).toBe(table(50));
});

test('removes the rows without cells below a title that is merged over whole rows', () => {
  const rest = '<tr><td>Oak</td><td>Ash</td></tr></tbody></table>';
  const html = `<table><tbody><tr><td colspan="2" rowspan="3">Offer</td></tr><tr></tr><tr></tr>${rest}`;
  const corrected = `<table><tbody><tr><td colspan="2" rowspan="1">Offer</td></tr>${rest}`;
  expect(correctedHtml({ html, text: '' }, false)).toBe(corrected);
});

test.each([
  [
    'a selected part of a table',
    '<tr><td rowspan="5">Room</td><td>Sofa</td></tr><tr><td>Lamp</td></tr>',
    ['Room|Sofa', 'Lamp'],
  ],
  [
    'a table without its empty cells',
    '<tr><td rowspan="2">Room</td></tr><tr><td>Sofa</td><td>5</td></tr>',
    ['Room||', 'Sofa|5'],
  ],
  [
    'a table with a merged cell in its head',
    '<thead><tr><th rowspan="2">Item</th><th>Price</th></tr></thead><tbody><tr><td>Sofa</td><td>5</td></tr></tbody>',
    ['Item|Price', 'Sofa|5'],
  ],
  [
    'a table with overlapping cells',
    '<tr><td>Sofa</td><td>5</td><td rowspan="2">Oak</td></tr><tr><td colspan="3">Sum</td></tr>',
    ['Sofa|5|Oak', 'Sum'],
  ],
])('pastes %s whose merged cells do not fit into its rows', (_, content, rows) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const corrected = correctedHtml({ html: `<table>${content}</table>`, text: '' }, false);
  // The corrected content is pasted again, so it must not change any more.
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
  editor.pasteHTML(corrected);
  const table = editor.prosemirrorState.doc.firstChild?.firstChild?.firstChild;
  expect(table?.children.map((row) => row.children.map(({ textContent }) => textContent).join('|'))).toEqual(rows);
});
