// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { emptyLines } from './emptyLines.ts';

const EMPTY = { id: 'empty', type: 'paragraph' } as const;
const HEADING = { id: 'heading', type: 'heading', content: 'Oak' } as const;
const TABLE = { type: 'table', content: { type: 'tableContent', rows: [{ cells: ['Pine'] }] } } as PagePartialBlock;
const SUBLIST = [
  {
    type: 'numberedListItem',
    content: 'Floor',
    children: [
      { type: 'bulletListItem', content: 'Oak' },
      { id: 'empty', type: 'bulletListItem' },
    ],
  },
] satisfies PagePartialBlock[];

test.each<[name: string, key: string, selectedTo: string | null, blocks: PagePartialBlock[], left: string[]]>([
  ['Delete keeps the look of the next line', 'Delete', null, [EMPTY, HEADING], ['heading Oak']],
  ['Delete keeps the table below', 'Delete', null, [EMPTY, TABLE], ['tableParagraph Pine']],
  [
    'Delete keeps the look of a less indented line',
    'Delete',
    null,
    [{ type: 'quote', content: 'Floor', children: [EMPTY] }, HEADING],
    ['quote Floor', 'heading Oak'],
  ],
  ['Delete keeps the last line', 'Delete', null, [EMPTY], ['paragraph ']],
  ['Enter replaces the selected text with a line', 'Enter', 'heading', [EMPTY, HEADING], ['paragraph ', 'paragraph ']],
  [
    'Enter continues the outer list',
    'Enter',
    null,
    SUBLIST,
    ['numberedListItem Floor', 'bulletListItem Oak', 'numberedListItem '],
  ],
  [
    'Enter leaves the toggle',
    'Enter',
    null,
    [{ type: 'toggleListItem', content: 'Floor', children: [{ type: 'paragraph', content: 'Oak' }, EMPTY] }],
    ['toggleListItem Floor', 'paragraph Oak', 'paragraph '],
  ],
])('in an empty line, %s', (_name, key, selectedTo, initialContent, left) => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [emptyLines()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  if (selectedTo) editor.setTextCursorPosition(selectedTo, 'end');
  const { to } = editor.prosemirrorState.selection;
  editor.setTextCursorPosition('empty');
  const { from } = editor.prosemirrorState.selection;
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, from, selectedTo ? to : from)));
  const view = editor.prosemirrorView;
  view?.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key })));
  const texts: string[] = [];
  editor.prosemirrorState.doc.descendants((node) => {
    if (node.isTextblock) texts.push(`${node.type.name} ${node.textContent}`);
  });
  expect(texts).toEqual(left);
});

test('undoes one of several paragraphs that were typed quickly', () => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, extensions: [emptyLines()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  for (const word of ['Oak', 'Pine', 'Ash']) {
    editor.insertInlineContent(word);
    view?.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'Enter' })));
  }
  editor.undo();
  editor.undo();
  expect(editor.document.map(({ content }) => JSON.stringify(content))).toEqual([
    expect.stringContaining('Oak'),
    expect.stringContaining('Pine'),
  ]);
});
