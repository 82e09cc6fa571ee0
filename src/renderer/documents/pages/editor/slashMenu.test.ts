// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { insertItems } from './slashMenu.tsx';

test('inserts blocks below a selected image', () => {
  const initialContent = [{ id: 'oak', type: 'image' } as PagePartialBlock];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('oak');
  const { title } = editor.dictionary.slash_menu.divider;
  const divider = insertItems(editor as unknown as PageEditorCore).find((item) => item.title === title);
  divider?.onItemClick();
  expect(editor.document.map(({ type }) => type)).toEqual(['image', 'divider', 'paragraph']);
});
