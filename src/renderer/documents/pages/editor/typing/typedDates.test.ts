// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { typedDates } from './typedDates.ts';

const LIST = [
  { type: 'numberedListItem', content: '철거' },
  { type: 'numberedListItem', content: '목공' },
] as const;

test.each([
  ['2027.', [], 'paragraph'],
  ['2027.', LIST, 'paragraph'],
  ['12.', LIST, 'paragraph'],
  ['12.', [], 'numberedListItem'],
  ['3.', LIST, 'numberedListItem'],
  ['1.', LIST, 'numberedListItem'],
  ['+', [], 'paragraph'],
  ['-', [], 'bulletListItem'],
])('"%s" and a space below %j become a %s', (typed, above, type) => {
  const editor = BlockNoteEditor.create({
    initialContent: [...above, { type: 'paragraph', content: typed }],
    extensions: [typedDates()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const [last] = editor.document.slice(-1);
  editor.setTextCursorPosition(last?.id ?? '', 'end');
  const view = editor.prosemirrorView;
  const { from, to } = editor.prosemirrorState.selection;
  view.someProp('handleTextInput', (handle) => handle(view, from, to, ' ', () => view.state.tr));
  expect(editor.document.at(-1)?.type).toBe(type);
});
