// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { insertItems } from './slashMenu.tsx';

/** Inserts a divider at the first block, types "ash", and returns all blocks. */
function typeBelowDivider(...initialContent: [PagePartialBlock, ...PagePartialBlock[]]): string[] {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition(initialContent[0].id ?? '');
  const { title } = editor.dictionary.slash_menu.divider;
  const divider = insertItems(editor as unknown as PageEditorCore).find((item) => item.title === title);
  divider?.onItemClick();
  editor.insertInlineContent('ash');
  return editor.document.map(({ type, content }) => `${type} ${listOf(content).map((part) => recordOf(part).text)}`);
}

test('inserts blocks below a selected image', () => {
  expect(typeBelowDivider({ id: 'oak', type: 'image' })).toEqual(['image ', 'divider ', 'paragraph ash']);
});

test('continues in a new line below a divider, and not in the next paragraph', () => {
  const lines = ['oak', 'door'].map((text): PagePartialBlock => ({ id: text, type: 'paragraph', content: text }));
  const [first, second] = lines;
  expect(first && second && typeBelowDivider(first, second)).toEqual([
    'paragraph oak',
    'divider ',
    'paragraph ash',
    'paragraph door',
  ]);
});
