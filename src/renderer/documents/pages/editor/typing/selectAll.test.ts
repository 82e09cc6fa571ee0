// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { selectAll } from './selectAll.ts';

test.each([
  ['image', 'paragraph'],
  ['paragraph', 'estimate'],
  ['paragraph', 'paragraph'],
])('the second Ctrl+A selects a page from its %s to its %s', (...types) => {
  const initialContent = types.map((type) => ({ type, ...(type === 'paragraph' && { content: 'Oak' }) }));
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: initialContent as PagePartialBlock[],
    extensions: [selectAll()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  const line = editor.document.find(({ type }) => type === 'paragraph');
  editor.setTextCursorPosition(line?.id ?? '', 'end');
  const selected = () => {
    view?.someProp('handleKeyDown', (handle) =>
      handle(view, new KeyboardEvent('keydown', { key: 'a', ctrlKey: true })),
    );
    const names: string[] = [];
    editor.prosemirrorState.selection.content().content.descendants(({ type }) => {
      if (types.includes(type.name)) names.push(type.name);
    });
    return names;
  };
  expect(selected()).toEqual(['paragraph']);
  expect(selected()).toEqual(types);
});
