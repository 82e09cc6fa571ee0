// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, it } from 'vitest';
import { undoShortcuts } from './undoShortcuts.ts';

it('does not undo when there is nothing to redo', () => {
  const editor = BlockNoteEditor.create({ extensions: [undoShortcuts()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.insertInlineContent('oak');
  const textAfter = (key: Partial<KeyboardEventInit>) => {
    const event = new KeyboardEvent('keydown', { key: 'z', keyCode: 90, ctrlKey: true, ...key });
    editor.prosemirrorView?.someProp('handleKeyDown', (handle) => handle(editor.prosemirrorView as never, event));
    return editor.prosemirrorState.doc.textContent;
  };
  expect([textAfter({}), textAfter({ shiftKey: true }), textAfter({ shiftKey: true })]).toEqual(['', 'oak', 'oak']);
  editor.unmount();
});

it('works while a link or a button has the focus, but not in other text fields', () => {
  const editor = BlockNoteEditor.create({ extensions: [undoShortcuts()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.insertInlineContent('oak');
  const textAfter = (focused: string, key: Partial<KeyboardEventInit> = {}) => {
    const target = document.body.appendChild(document.createElement(focused));
    target.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true, cancelable: true, ...key }),
    );
    return editor.prosemirrorState.doc.textContent;
  };
  expect([textAfter('input'), textAfter('a'), textAfter('button', { key: 'y' })]).toEqual(['oak', '', 'oak']);
});
