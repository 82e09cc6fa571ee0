// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { SuggestionMenu } from '@blocknote/core/extensions';
import { expect, test, vi } from 'vitest';
import { unwantedMenu } from './unwantedMenu.ts';

test.each([
  ['', ' ', 1],
  ['방', 'Enter', 2],
])('after "/%s", the key "%s" closes the menu', (name, key, lines) => {
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue({ toJSON: () => ({}) } as DOMRect);
  const editor = BlockNoteEditor.create({ extensions: [unwantedMenu()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const menu = editor.getExtension(SuggestionMenu);
  menu?.openSuggestionMenu('/', { deleteTriggerCharacter: true });
  if (name) editor.insertInlineContent(name);
  expect(menu?.shown()).toBe(true);
  // The menu keeps all Enter keys from the editor.
  editor.domElement?.addEventListener('keydown', (event) => event.stopPropagation(), { capture: true });

  editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  expect(menu?.shown()).toBe(false);
  expect(editor.document).toHaveLength(lines);
});
