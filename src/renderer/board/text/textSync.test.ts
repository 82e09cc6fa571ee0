import { expect, it } from 'vitest';
import { createTextSync } from './textSync.ts';

function openEditor(text: string) {
  const board = { text };
  const editor = { text };
  const sync = createTextSync(
    { read: () => editor.text, show: (next) => (editor.text = next), save: (next) => (board.text = next) },
    text,
  );
  const type = (next: string, isComposing = false) => {
    editor.text = next;
    sync(board.text, isComposing);
  };
  const change = (next: string, isComposing = false) => {
    board.text = next;
    sync(board.text, isComposing);
  };
  return { board, editor, type, change, sync };
}

it('merges the changes of others while the editor is open', () => {
  const { board, editor, type, change } = openEditor('sofa');
  change('big sofa');
  expect(editor.text).toBe('big sofa');
  type('big sofa red');
  expect(board.text).toBe('big sofa red');
});

it('does not interrupt an input method while it composes a letter, and loses no text', () => {
  const { board, editor, type, change, sync } = openEditor('소파');
  type('소파 ㄱ', true);
  change('큰 소파 ㄱ', true);
  expect(editor.text).toBe('소파 ㄱ');
  type('소파 가', true);
  expect([editor.text, board.text]).toEqual(['소파 가', '큰 소파 가']);
  sync(board.text, false);
  expect(editor.text).toBe('큰 소파 가');
});

it('fits the box of a text again after its new empty line was removed', () => {
  const editor = { text: 'sofa', lines: 1 };
  let height = 1;
  const save = () => {
    height = editor.lines;
  };
  const sync = createTextSync({ read: () => editor.text, show() {}, save, canWait: () => true }, 'sofa');
  const type = (text: string, lines: number) => {
    Object.assign(editor, { text, lines });
    sync('sofa', false);
  };
  type('sofa\n', 2);
  expect(height).toBe(2);
  type('sofa', 1);
  expect(height).toBe(1);
});
