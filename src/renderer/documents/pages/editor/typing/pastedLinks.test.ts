// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { pageSchema } from '../pageSchema.tsx';
import { endLinksAtLineBreaks } from './pastedLinks.ts';

test('links each pasted address on its own, not together with the next line', async () => {
  vi.stubGlobal('ClipboardEvent', Event);
  vi.stubGlobal('DragEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema, extensions: [endLinksAtLineBreaks()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.pasteHTML('<p>Oak<br>https://example.com/1<br>https://example.com/2<br>Linen</p>');
  const links: [string, string][] = [];
  editor.prosemirrorState.doc.descendants(({ text, marks }) => {
    for (const { attrs } of marks) links.push([attrs.href, text ?? '']);
  });
  expect(links).toEqual([
    ['https://example.com/1', 'https://example.com/1'],
    ['https://example.com/2', 'https://example.com/2'],
  ]);
});
