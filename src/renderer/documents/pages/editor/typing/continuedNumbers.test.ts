// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { showBlocks } from '../showBlocks.ts';
import { continuedNumbers } from './continuedNumbers.ts';

const item = (id: string, start?: number, children: PagePartialBlock[] = []): PagePartialBlock => ({
  id,
  type: 'numberedListItem',
  props: start ? { start } : {},
  content: id,
  children,
});
const text = (id: string): PagePartialBlock => ({ id, type: 'paragraph', content: id });

function open(initialContent: PagePartialBlock[]): PageEditorCore {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [continuedNumbers()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  return editor as unknown as PageEditorCore;
}

/** Returns the text of each block with the number that the editor shows. */
function shown(editor: PageEditorCore): string {
  const blocks = [...(editor.domElement?.querySelectorAll('.bn-block-content') ?? [])];
  return blocks
    .map((block) => `${block.closest('[data-index]')?.getAttribute('data-index') ?? ''}${block.textContent}`)
    .join(' ');
}

const LIST = [item('a'), text('x'), item('b', 2), item('c'), item('d'), item('e')];

test.each<[string, (editor: PageEditorCore) => unknown, string]>([
  ['a split', (editor) => editor.updateBlock('d', { type: 'paragraph' }), '1a x 2b 3c d 4e'],
  ['a paragraph between', (editor) => editor.insertBlocks([text('y')], 'c', 'after'), '1a x 2b 3c y 4d 5e'],
  ['deleting the first item', (editor) => editor.removeBlocks(['b']), '1a x 2c 3d 4e'],
  ['deleting the first items', (editor) => editor.removeBlocks(['b', 'c']), '1a x 2d 3e'],
  [
    'moving the first item down',
    (editor) =>
      editor.transact(() => {
        editor.removeBlocks(['b']);
        editor.insertBlocks([text('y'), item('b', 2)], 'c', 'after');
      }),
    '1a x 2c y 3b 4d 5e',
  ],
  [
    'adding an empty item above',
    (editor) => editor.insertBlocks([{ type: 'numberedListItem' }], 'b', 'before'),
    '1a x 2 3b 4c 5d 6e',
  ],
  [
    'indenting an item',
    (editor) => {
      editor.setTextCursorPosition('c');
      editor.nestBlock();
    },
    '1a x 2b 1c 3d 4e',
  ],
])('continues the numbers after %s, and undoes it in one step', (_, edit, numbers) => {
  const editor = open(LIST);
  const before = shown(editor);
  expect(before).toBe('1a x 2b 3c 4d 5e');
  edit(editor);
  expect(shown(editor)).toBe(numbers);
  editor.undo();
  expect(shown(editor)).toBe(before);
  editor.redo();
  expect(shown(editor)).toBe(numbers);
});

test('does not change the numbers of a colleague', () => {
  const editor = open(LIST);
  const { document: blocks } = editor;
  showBlocks(editor, blocks.filter(({ id }) => id !== 'b') as never);
  expect(shown(editor)).toBe('1a x 1c 2d 3e');
});
