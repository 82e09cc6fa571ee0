// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { NodeSelection } from 'prosemirror-state';
import { expect, test, vi } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { clipboardEvents } from './clipboardEvents.ts';

/** jsdom has none. */
class TestClipboardEvent extends Event {
  readonly clipboardData: unknown;
  constructor(type: string, init: ClipboardEventInit = {}) {
    super(type, init);
    this.clipboardData = init.clipboardData;
  }
}

test('cuts a selected image while the browser has no selection', () => {
  vi.stubGlobal('ClipboardEvent', TestClipboardEvent);
  const initialContent = [{ type: 'image' }, { type: 'checkListItem', content: 'Oak' }] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [clipboardEvents()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.domElement?.focus();
  editor.transact((change) => change.setSelection(NodeSelection.create(change.doc, 2)));
  const copied: string[] = [];
  const clipboardData = { clearData() {}, setData: (type: string) => copied.push(type) } as unknown as DataTransfer;
  const event = new TestClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true });
  document.body.dispatchEvent(event);
  expect(copied).toContain('text/html');
  expect(event.defaultPrevented).toBe(true);
  expect(editor.document.map(({ type }) => type)).toEqual(['checkListItem']);
});
