// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { COPIED_LINES } from '../../../board/text/testCopiedLines.ts';
import { vrInfoHtmlToText } from '../../viewer/sanitizeVrHtml.ts';
import { readCopiedText } from './editorFormats.ts';

test.each([
  ['formatted text', '<b>Tile</b>', 'Tile', { html: '<b>Tile</b>', plain: 'Tile' }],
  [
    'text without the line breaks in the HTML of Word',
    '<p>Oak\r\nfloor</p>\r\n<p>Tile</p>',
    'Oak floor',
    { html: '<p>Oak floor</p> <p>Tile</p>', plain: 'Oak floor' },
  ],
  [
    'a table as plain text, so that its cells do not run together',
    '<table><tr><td>3</td><td>45,000</td></tr></table>',
    '3\t45,000',
    { html: '', plain: '3\t45,000' },
  ],
])('pastes %s', (_, html, plain, pasted) => {
  const clipboard = { getData: (type: string) => (type === 'text/html' ? html : plain) };
  expect(readCopiedText(clipboard)).toEqual(pasted);
});

test.each(COPIED_LINES)('keeps the lines of %s', (copied, lines) => {
  const { html } = readCopiedText({ getData: () => copied });
  expect(vrInfoHtmlToText(html).split('\n')).toEqual(lines);
});
