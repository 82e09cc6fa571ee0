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
});
