// @vitest-environment jsdom
import { BlockNoteEditor, type PartialBlock } from '@blocknote/core';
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
  expect(typeBelow(above, `${typed} `).type).toBe(type);
});

test.each([
  ['- 500,000', [], 'paragraph', '- 500,000'],
  ['- ₩1,500,000', [], 'paragraph', '- ₩1,500,000'],
  ['- 1,500,000', [], 'paragraph', '- 1,500,000'],
  ['- 2 chairs', [], 'bulletListItem', '2 chairs'],
  ['- 2,380mm', [], 'bulletListItem', '2,380mm'],
  ['- 500,000', [{ type: 'bulletListItem', content: '목공' }], 'bulletListItem', '500,000'],
] as const)('"%s" below %j becomes a %s', (typed, above, type, text) => {
  expect(typeBelow(above, typed)).toMatchObject({ type, content: [{ text }] });
});

function typeBelow(above: readonly PartialBlock[], typed: string) {
  const editor = BlockNoteEditor.create({
    initialContent: [...above, { type: 'paragraph' }],
    extensions: [typedDates()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition(editor.document.at(-1)?.id ?? '', 'end');
  const view = editor.prosemirrorView;
  for (const letter of typed) {
    const { from, to } = editor.prosemirrorState.selection;
    const insert = () => view.state.tr.insertText(letter, from, to);
    if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, letter, insert))) view.dispatch(insert());
  }
  return editor.document.at(-1) as (typeof editor.document)[number];
}
