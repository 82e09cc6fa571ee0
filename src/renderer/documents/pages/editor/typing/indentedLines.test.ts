// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { indentedLines } from './indentedLines.ts';

const text = (id: string, ...children: object[]) => ({ id, type: 'paragraph', content: id, children });
const table = { id: 'table', type: 'table', content: { type: 'tableContent', rows: [{ cells: ['a', 'b'] }] } };
const estimate = { id: 'estimate', type: 'estimate' };

test.each([
  ['indents a line below a text', [text('Floor'), text('Oak')], 'Oak', 'Tab', ['Oak']],
  ['indents no line below a table', [table, text('Oak')], 'Oak', 'Tab', []],
  ['indents no line below an estimate', [estimate, text('Oak')], 'Oak', 'Tab', []],
  ['indents no estimate', [text('Floor'), estimate], 'estimate', 'Tab', []],
  ['outdents the last estimate', [text('Floor', estimate)], 'estimate', 'Shift', []],
  [
    'outdents no estimate above a line',
    [text('Floor', estimate, text('Oak'))],
    'estimate',
    'Shift',
    ['estimate', 'Oak'],
  ],
])('%s', (name, blocks, selected, keys, indented) => {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: blocks as PagePartialBlock[],
    extensions: [indentedLines()],
    tabBehavior: 'prefer-indent',
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition(selected);
  const shiftKey = keys === 'Shift';
  expect(shiftKey ? editor.canUnnestBlock() : editor.canNestBlock()).toBe(!name.includes(' no '));
  const view = editor.prosemirrorView;
  view.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'Tab', shiftKey })));
  expect(editor.document[0]?.children.map(({ id }) => id)).toEqual(indented);
});
