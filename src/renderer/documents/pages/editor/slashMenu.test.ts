// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { insertItems, isAtWordStart } from './slashMenu.tsx';

test.each([
  ['', true],
  ['거실 ', true],
  ['착공 1', false],
  ['50,000원', false],
])('after "%s", a slash opens the menu: %s', (text, opens) => {
  const editor = BlockNoteEditor.create();
  editor.mount(document.body.appendChild(document.createElement('div')));
  if (text) editor.insertInlineContent(text);
  expect(isAtWordStart(editor.prosemirrorState)).toBe(opens);
});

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
