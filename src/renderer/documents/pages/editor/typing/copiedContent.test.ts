// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { correctCopied } from './copiedContent.ts';

const CELLS = '<table><tr><td><p>Oak</p></td><td><p>12,500</p></td></tr></table>';

test.each([
  ['cells', CELLS, CELLS, 'Oak\t12,500'],
  ['cells and the empty last paragraph', `${CELLS}<p>\ufffc</p>`, CELLS, 'Oak\t12,500'],
  ['cells and text', `${CELLS}<p>Total</p>`, `${CELLS}<p>Total</p>`, 'Markdown'],
  ['text with an empty line', '<p>Oak</p><p>\ufffc</p><p>Pine</p>', '<p>Oak</p><p><br></p><p>Pine</p>', 'Markdown'],
])('copies %s for other programs', (_case, copied, html, text) => {
  expect(correctCopied({ html: copied, text: 'Markdown' })).toEqual({ html, text });
});
