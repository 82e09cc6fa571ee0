// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { CellSelection } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { addRowAbove, addRowBelow, deleteRows } from './rowCommands.ts';

const merged = (content: string, props: { colspan?: number; rowspan?: number }) => ({
  type: 'tableCell',
  props,
  content,
});
/** "Living" is to the left of "Total", and both reach into the third row. */
const TABLE = {
  type: 'table',
  content: {
    type: 'tableContent',
    rows: [
      { cells: [merged('Living', { colspan: 3, rowspan: 3 }), 'Sum', 'a'] },
      { cells: [merged('Total', { rowspan: 2 }), 'b'] },
      { cells: ['c'] },
      { cells: ['1', '2', '3', '4', '5'] },
    ],
  },
} as PagePartialBlock;

test.each([
  ['deletes the first rows of both', deleteRows, 'a', 'b', ['Living^1 Total^1 c', '1 2 3 4 5']],
  ['deletes the first row of one', deleteRows, 'b', 'b', ['Living^2 Sum a', 'Total^1 c', '1 2 3 4 5']],
  ['deletes the last row of both', deleteRows, 'c', 'c', ['Living^2 Sum a', 'Total^1 b', '1 2 3 4 5']],
  ['adds a row within both', addRowAbove, 'c', 'c', ['Living^4 Sum a', 'Total^3 b', '', 'c', '1 2 3 4 5']],
  ['adds a row below both', addRowBelow, 'c', 'c', ['Living^3 Sum a', 'Total^2 b', 'c', '    ', '1 2 3 4 5']],
])('%s, and keeps merged cells in their columns', (_name, command, first, last, rows) => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [TABLE] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.exec((state, dispatch) => {
    const places: Record<string, number> = {};
    state.doc.descendants((node, position) => {
      if (node.type.name === 'tableCell') places[node.textContent] = position;
    });
    const selection = CellSelection.create(state.doc, places[first] ?? 0, places[last]);
    return command(state.apply(state.tr.setSelection(selection)), dispatch);
  });
  const table = editor.prosemirrorState.doc.firstChild?.firstChild?.firstChild;
  const textOf = ({ textContent, attrs }: { textContent: string; attrs: { rowspan?: number } }) =>
    /Living|Total/.test(textContent) ? `${textContent}^${attrs.rowspan}` : textContent;
  expect(table?.children.map((row) => row.children.map(textOf).join(' '))).toEqual(rows);
});
