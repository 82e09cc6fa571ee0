// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { copyWithPictures } from './pictures/copyWithPictures.ts';
import { keepCursor } from './typing/keepCursor.ts';

const HIDDEN = [{ type: 'paragraph', content: 'Oak doors' }, { type: 'divider' }];
const LINES = [
  { id: 'notice', type: 'paragraph', content: 'Notice' },
  { id: 'toggle', type: 'toggleListItem', content: 'Clauses', children: HIDDEN },
  { id: 'end', type: 'paragraph', content: 'End' },
] as PagePartialBlock[];

test.each<[name: string, event: Event, left: string[]]>([
  ['copied', new Event('copy', { cancelable: true }), ['notice', 'toggle', 'end']],
  ['cut', new Event('cut', { cancelable: true }), ['notice', 'end']],
  ['deleted', new KeyboardEvent('keydown', { key: 'Delete', cancelable: true }), ['notice', 'end']],
  ['replaced with an input method', new Event('compositionstart'), ['notice', 'end']],
])('the hidden lines of a closed toggle are %s together with its title', (name, event, left) => {
  const extensions = [copyWithPictures(), keepCursor()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: LINES, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('toggle', 'end');
  const { head } = editor.prosemirrorState.selection;
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, 3, head)));
  const copied = new Map<string, string>();
  const clipboardData = {
    types: [],
    clearData: () => copied.clear(),
    setData: (type: string, text: string) => copied.set(type, text),
  };
  editor.domElement?.dispatchEvent(Object.assign(event, { clipboardData }));
  expect(editor.document.map(({ id }) => id)).toEqual(left);
  expect(editor.prosemirrorState.selection).toMatchObject({ from: 3, to: name === 'copied' ? head : 3 });
  const isCopied = event.type === 'copy' || event.type === 'cut';
  expect(copied.get('blocknote/html') ?? '').toMatch(isCopied ? /Oak doors.*divider/s : /^$/);
});
