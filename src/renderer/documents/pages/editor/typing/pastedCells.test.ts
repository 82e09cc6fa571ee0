// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { CellSelection } from 'prosemirror-tables';
import { expect, test, vi } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { pasteIntoCells, selectTextOfCell } from './pastedCells.ts';

/** "Bath" spans two rows. */
const TABLE = {
  type: 'table',
  content: {
    type: 'tableContent',
    rows: [
      { cells: [{ type: 'tableCell', content: 'Bath', props: { rowspan: 2 } }, 'Tiles', '100'] },
      { cells: ['Tub', '200'] },
      { cells: ['Hall', 'Floor', '300'] },
    ],
  },
} as PagePartialBlock;
const ONE_CELL = '<table><tr><td>room</td></tr></table>';

test.each<[string, string, 'cursor' | 'cell' | 'area' | 'below', string[]]>([
  ['one cell as text', ONE_CELL, 'cursor', ['Bathroom|Tiles|100', 'Tub|200']],
  ['one cell instead of the selected one', ONE_CELL, 'cell', ['room|Tiles|100', 'Tub|200']],
  ['a text instead of the selected cell', '<p>room</p>', 'cell', ['room|Tiles|100', 'Tub|200']],
  [
    'cells of the same height',
    '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>',
    'cursor',
    ['a|b|100', 'c|d|200'],
  ],
  [
    'no cells that would split it',
    '<table><tr><td>a</td><td>b</td></tr></table>',
    'cursor',
    ['Bath|Tiles|100', 'Tub|200'],
  ],
  ['a text that is also pasted into other cells', '<p>room</p>', 'area', ['room|room|100', 'room|200']],
  ['one cell that is also pasted into others', ONE_CELL, 'area', ['room|room|100', 'room|200']],
  ['no text that is pasted beside it', '<p>room</p>', 'below', ['Bath|Tiles|100', 'room|room']],
])('pastes %s into a merged cell', (_, html, selected, rows) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [TABLE],
    extensions: [pasteIntoCells()],
  }) as unknown as PageEditorCore;
  editor.mount(document.body.appendChild(document.createElement('div')));
  const { doc } = editor.prosemirrorState;
  const cells: Record<string, number> = {};
  doc.descendants((node, position) => {
    if (node.type.name === 'tableCell') cells[node.textContent] = position;
  });
  const { Bath = 0, Tub = 0 } = cells;
  editor.transact((change) => {
    if (selected === 'cursor') change.setSelection(TextSelection.create(change.doc, Bath + 2 + 'Bath'.length));
    else if (selected === 'cell') change.setSelection(CellSelection.create(change.doc, Bath));
    else change.setSelection(CellSelection.create(change.doc, selected === 'area' ? Bath : (cells['200'] ?? 0), Tub));
  });
  selectTextOfCell(editor);
  editor.pasteHTML(html, true);
  const table = editor.prosemirrorState.doc.firstChild?.firstChild?.firstChild;
  expect(table?.children.map((row) => row.children.map(({ textContent }) => textContent).join('|'))).toEqual([
    ...rows,
    'Hall|Floor|300',
  ]);
});
