// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { cursorInToggles } from './closedToggles.ts';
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

test('the cursor leaves a toggle that is closed, and an undo in its lines opens it', () => {
  const extensions = [cursorInToggles()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: LINES, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const arrow = editor.domElement?.querySelector<HTMLElement>('.bn-toggle-button');
  const line = editor.getBlock('toggle')?.children[0]?.id ?? '';
  editor.setTextCursorPosition(line, 'end');
  expect(arrow?.ariaExpanded).toBe('true');
  editor.insertInlineContent(' and windows');
  arrow?.click();
  expect(editor.getTextCursorPosition().block.id).toBe('toggle');
  editor.setTextCursorPosition('notice');
  expect(arrow?.ariaExpanded).toBe('false');
  editor.undo();
  expect(editor.getTextCursorPosition().block.id).toBe(line);
  expect(arrow?.ariaExpanded).toBe('true');
});
