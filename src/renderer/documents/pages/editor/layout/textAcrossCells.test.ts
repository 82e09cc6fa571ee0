// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection, type Transaction } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { textAcrossCells } from './textAcrossCells.ts';

const TABLE = {
  type: 'table',
  content: {
    type: 'tableContent',
    rows: [{ cells: [{ type: 'tableCell', content: 'Bath', props: { rowspan: 2 } }, 'Tiles'] }, { cells: ['Tub'] }],
  },
};

const cut = (change: Transaction) => change.deleteSelection();
const type = (change: Transaction) => change.insertText('!');

test.each<[string, from: string, to: string, edit: 'Delete' | typeof cut, texts: string[]]>([
  ['Delete', 'above', 'Tub', 'Delete', ['a', '', '', 'b', 'below']],
  ['a cut', 'above', 'Tub', cut, ['a', '', '', 'b', 'below']],
  ['a letter', 'above', 'Tub', type, ['a!', '', '', 'b', 'below']],
  ['a letter, backwards', 'below', 'Tiles', type, ['above', 'between', 'Bath', 'Ti!', '', 'low']],
])('%s empties the selected cells, but keeps the table', (_name, from, to, edit, texts) => {
  const lines = ['above', 'between'].map((content) => ({ type: 'paragraph', content }));
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [...lines, TABLE, { type: 'paragraph', content: 'below' }] as PagePartialBlock[],
    extensions: [textAcrossCells()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const placeIn = (text: string) => {
    let place = 0;
    editor.prosemirrorState.doc.descendants((node, position) => {
      if (node.text === text) place = position + (text === 'above' ? 1 : 2);
    });
    return place;
  };
  const [anchor, head] = [placeIn(from), placeIn(to)];
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, anchor, head)));
  if (edit === 'Delete') editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key: edit }));
  else editor.transact((change) => void edit(change));
  const left: string[] = [];
  editor.prosemirrorState.doc.descendants((node) => {
    if (node.isTextblock) left.push(node.textContent);
  });
  expect(left).toEqual(texts);
  expect(editor.document.find(({ type }) => type === 'table')?.content).toMatchObject({
    rows: [{ cells: [{ props: { rowspan: 2 } }, {}] }, { cells: [{}] }],
  });
});
