// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { readCopiedText } from './editorFormats.ts';

test.each([
  ['formatted text', '<b>Tile</b>', 'Tile', { html: '<b>Tile</b>', plain: 'Tile' }],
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
