// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { isAtWordStart } from './slashMenu.tsx';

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
