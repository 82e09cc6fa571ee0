// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { pageSchema } from '../pageSchema.tsx';
import { correctedHtml } from './foreignClipboard.ts';

const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td ${cell}>a</td>`).join('')}</tr>`;

test.each([
  ['Excel', `<col width=60 style='width:45pt'><col width=200 span=2>${row('', '', '')}`, [60, 200, 200]],
  ['Word', row("width=80 style='width:60.0pt'", "width=240 style='width:180.0pt'"), [80, 240]],
  ['merged cells', row('colspan=2 width=300', 'rowspan=2 width=50') + row('width=100', 'width=200'), [100, 200, 50]],
  ['a table wider than the page', `<col width=650><col width=1300>${row('', '')}`, [217, 433]],
  ['a website', row('width="50%"', 'width="50%"'), [undefined, undefined]],
])('keeps the column widths of %s', (_, rows, columnWidths) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const corrected = correctedHtml({ html: `<table>${rows}</table>`, text: '' }, false);
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
  editor.pasteHTML(corrected);
  expect(editor.document[0]).toMatchObject({ content: { columnWidths } });
});
