// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { findCurrentBlock, selectBlockForHandle } from './currentBlock.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';

/**
 * The nested item is not in the outer list of blocks, which lets the tests tell an outer block
 * from an inner one.
 */
function openPage(): PageEditorCore {
  const blocks = [
    { id: 'first', type: 'paragraph', content: 'first' },
    { id: 'item', type: 'bulletListItem', content: 'item', children: [{ id: 'nested', type: 'bulletListItem' }] },
    { id: 'last', type: 'paragraph', content: 'last' },
  ] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: blocks });
  editor.mount(document.body.appendChild(document.createElement('div')));
  return editor as unknown as PageEditorCore;
}

/**
 * Looks for the outermost element of the block, and gives null for an unknown id.
 */
const elementOf = (editor: PageEditorCore, id: string) =>
  editor.domElement?.querySelector(`[data-node-type="blockOuter"][data-id="${id}"]`) ?? null;

test('a command changes the given outer block, otherwise the one with the cursor', () => {
  const editor = openPage();
  editor.setTextCursorPosition('last');
  // "nested" exists, but findCurrentBlock only compares outer blocks. Like a deleted block or
  // null, it falls back to the cursor, which is in "last".
  const found = ['first', 'nested', 'deleted', null].map((id) => findCurrentBlock(editor, id)?.id);
  expect(found).toEqual(['first', 'last', 'last', 'last']);
});

test('using a handle moves the cursor to its block, but keeps a selection that contains the block', () => {
  const editor = openPage();
  editor.setTextCursorPosition('first');
  // The search goes from the inside outwards and stops at the first block with this id, so the
  // cursor gets into the nested item and not into the one around it.
  expect(selectBlockForHandle(editor, elementOf(editor, 'nested'))).toBe(true);
  expect(editor.getTextCursorPosition().block.id).toBe('nested');

  // The selection already overlaps "item", so using its handle must not shrink it to that block.
  editor.setSelection('first', 'item');
  selectBlockForHandle(editor, elementOf(editor, 'item'));
  expect(editor.getSelection()?.blocks.map(({ id }) => id)).toContain('first');

  expect(selectBlockForHandle(editor, null)).toBe(false);
});
