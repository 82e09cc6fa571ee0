// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { indentedLines } from './indentedLines.ts';

const TABLE = { type: 'table', content: { type: 'tableContent', rows: [{ cells: ['a', 'b'] }] } };

test.each([
  ['a line below a text', { type: 'paragraph', content: 'Floor' }, 'line', true],
  ['a line below a table', TABLE, 'line', false],
  ['a line below an estimate', { type: 'estimate' }, 'line', false],
  ['an estimate', { type: 'paragraph', content: 'Floor' }, 'estimate', false],
])('Tab and the toolbar can indent %s: %o', (_name, above, selected, canIndent) => {
  const line = selected === 'line' ? { type: 'paragraph', content: 'Oak' } : { type: selected };
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [
      { ...above, id: 'above' },
      { ...line, id: 'line' },
    ] as PagePartialBlock[],
    extensions: [indentedLines()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('line');
  expect(editor.canNestBlock()).toBe(canIndent);
  const view = editor.prosemirrorView;
  view.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'Tab' })));
  expect(editor.getBlock('above')?.children.map(({ id }) => id)).toEqual(canIndent ? ['line'] : []);
});
