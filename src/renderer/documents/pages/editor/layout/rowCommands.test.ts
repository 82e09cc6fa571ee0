// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { CellSelection } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { deleteRows } from './rowCommands.ts';

const merged = (content: string, props: { colspan?: number; rowspan?: number }) => ({
  type: 'tableCell',
  props,
  content,
});
/** "Living" is to the left of "Total", and "Cost" to the right of it. All reach into the third row. */
const TABLE = {
  type: 'table',
  content: {
    type: 'tableContent',
    rows: [
      { cells: [merged('Living', { colspan: 3, rowspan: 3 }), 'Sum', 'a', merged('Cost', { rowspan: 3 })] },
      { cells: [merged('Total', { rowspan: 2 }), 'b'] },
      { cells: ['c'] },
      { cells: ['1', '2', '3', '4', '5', '6'] },
    ],
  },
} as PagePartialBlock;

test.each([
  ['deletes the first rows of all', 'a', 'b', ['Living^1 Total^1 c Cost^1', '1 2 3 4 5 6']],
  ['deletes the first row of one', 'b', 'b', ['Living^2 Sum a Cost^2', 'Total^1 c', '1 2 3 4 5 6']],
  ['deletes the last row of all', 'c', 'c', ['Living^2 Sum a Cost^2', 'Total^1 b', '1 2 3 4 5 6']],
])('%s, and keeps merged cells in their columns', (_name, first, last, rows) => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [TABLE] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.exec((state, dispatch) => {
    const places: Record<string, number> = {};
    state.doc.descendants((node, position) => {
      if (node.type.name === 'tableCell') places[node.textContent] = position;
    });
    const selection = CellSelection.create(state.doc, places[first] ?? 0, places[last]);
    return deleteRows(state.apply(state.tr.setSelection(selection)), dispatch);
  });
  const table = editor.prosemirrorState.doc.firstChild?.firstChild?.firstChild;
  const textOf = ({ textContent, attrs }: { textContent: string; attrs: { rowspan?: number } }) =>
    /Living|Total|Cost/.test(textContent) ? `${textContent}^${attrs.rowspan}` : textContent;
  expect(table?.children.map((row) => row.children.map(textOf).join(' '))).toEqual(rows);
});
