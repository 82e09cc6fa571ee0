// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { COPIED_LINES } from '../../../../board/text/testCopiedLines.ts';
import { pageSchema } from '../pageSchema.tsx';
import { correctedHtml } from './foreignClipboard.ts';

/**
 * The rows are written as the test reads them from the page, with a bar between cells.
 */
const PRICES = '<table><tr><td>Oak</td><td>12,000</td></tr><tr><td>Ash</td><td>15,000</td></tr></table>';
const PRICE_ROWS = ['Oak|12,000', 'Ash|15,000'];
/** Mails have columns without text as margins. */
const inLayout = (content: string) => `<table><tr><td>&nbsp;</td><td>${content}</td><td></td></tr></table>`;

// Each row has the copied HTML and the lines expected on the page. Layout tables must disappear,
// while tables with data keep their rows. "Sum 7|" ends with a bar because its row has a second,
// empty cell.
test.each([
  ...COPIED_LINES,
  ['<blockquote><div>3</div><div>45,000</div></blockquote>', ['3', '45,000']],
  ['<blockquote>3<ul><li>45,000</li><li>7</li></ul>8</blockquote>', ['3', '45,000', '7', '8']],
  [
    `<blockquote><p>3</p><blockquote><p>4</p><p>5</p></blockquote>${PRICES}</blockquote>`,
    ['3', '4', '5', ...PRICE_ROWS],
  ],
  ['<dl><dt>3</dt><dd>4</dd><dt>5</dt><dd>6</dd></dl>', ['3', '4', '5', '6']],
  ['<div>3<div>4</div>5<br>6</div>', ['3', '4', '5', '6']],
  ['<h2>3<div>4</div></h2>5', ['3', '4', '5']],
  ['<fieldset>3</fieldset>4', ['3', '4']],
  [inLayout(`Dear Mina,${inLayout(`<p>3</p>${PRICES}`)}Bye`), ['Dear Mina,', '3', ...PRICE_ROWS, 'Bye']],
  [inLayout(inLayout('<p>3</p><p>4</p>')), ['3', '4']],
  [
    `<table><tr><td>Oak</td><td>3</td></tr><tr><td>Ash</td><td>4</td></tr><tr><td>${inLayout('Sum 7')}</td></tr></table>`,
    ['Oak|3', 'Ash|4', 'Sum 7|'],
  ],
  [`<table><tr><td>Wood</td><td>${PRICES}</td></tr></table>`, ['Wood|Oak', '12,000', 'Ash', '15,000']],
])('pastes %s with separate lines', (html, lines) => {
  // jsdom doesn't define ClipboardEvent, which the editor creates when pasting, so a plain event
  // replaces it.
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const corrected = correctedHtml({ html, text: '' }, false);
  // The corrected content is pasted again, so it must not change any more.
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
  editor.pasteHTML(corrected);
  const shown: string[] = [];
  editor.prosemirrorState.doc.descendants((node) => {
    // A table row counts as one group of cells, and a text block outside tables as a single cell.
    // Returning false for both keeps the text inside cells from being listed twice.
    const cells = node.type.name === 'tableRow' ? node.children : node.isTextblock ? [node] : null;
    const textOf = (cell: typeof node) => cell.textBetween(0, cell.content.size, '\n', '\n').trim();
    // Line breaks within a cell split the joined row: "Wood" beside a cell with four lines gives
    // "Wood|Oak", "12,000", "Ash" and "15,000".
    if (cells) shown.push(...cells.map(textOf).join('|').split('\n'));
    return !cells;
  });
  expect(shown.filter(Boolean)).toEqual(lines);
});
