// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { imagesInRows } from './imagesInRows.ts';

const image = (id: string) => ({ id, type: 'image' }) as PagePartialBlock;
const line = (id: string) => ({ id, type: 'paragraph', content: id }) as PagePartialBlock;

function openRow() {
  const row = { id: 'row', type: 'imageRow', children: [image('oak'), image('ash')] } as PagePartialBlock;
  const initialContent = [line('title'), line('above'), row, line('below'), line('end')];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [imagesInRows()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // A row appears as the ids of its images joined by plus signs, and other blocks as their own id.
  const shown = () =>
    editor.document.map(({ id, children }) => (children.length ? children.map((child) => child.id).join('+') : id));
  return { editor, shown };
}

test('lines that are moved with the keyboard pass a row of images, and take the cursor with them', () => {
  const { editor, shown } = openRow();
  editor.setTextCursorPosition('above', 'end');
  editor.moveBlocksDown();
  // The line comes from above the row, so it is put below it instead of becoming a column.
  expect(shown()).toEqual(['title', 'oak+ash', 'above', 'below', 'end']);
  // The text goes wherever the cursor is, which proves that it moved along with the line.
  editor.insertInlineContent('!');
  expect(editor.getBlock('above')?.content).toMatchObject([{ text: 'above!' }]);
  editor.moveBlocksUp();
  expect(shown()).toEqual(['title', 'above', 'oak+ash', 'below', 'end']);
  editor.setSelection('title', 'above');
  editor.moveBlocksDown();
  expect(shown()).toEqual(['oak+ash', 'title', 'above', 'below', 'end']);
  expect(editor.getSelection()?.blocks.map(({ id }) => id)).toEqual(['title', 'above']);
  // A single undo reverts both the move and the correction that followed it.
  editor.undo();
  expect(shown()).toEqual(['title', 'above', 'oak+ash', 'below', 'end']);
});

test('a row of images takes images, but no lines', () => {
  const { editor, shown } = openRow();
  editor.insertBlocks([image('pine')], 'oak', 'after');
  expect(shown()).toEqual(['title', 'above', 'oak+pine+ash', 'below', 'end']);
  // One line among the added blocks is enough to move all of them out, including the image. They
  // are new and have no former place, so they go below the row.
  editor.insertBlocks([image('plan'), line('size')], 'oak', 'after');
  expect(shown()).toEqual(['title', 'above', 'oak+pine+ash', 'plan', 'size', 'below', 'end']);
  // Nothing but the line would be left in the row, and a row can't be empty, so the line replaces
  // the row itself.
  editor.replaceBlocks(['oak', 'pine', 'ash'], [line('sold')]);
  expect(shown()).toEqual(['title', 'above', 'sold', 'plan', 'size', 'below', 'end']);
});
