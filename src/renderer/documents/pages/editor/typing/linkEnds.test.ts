// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { pageSchema } from '../pageSchema.tsx';
import { linkEnds } from './linkEnds.ts';

const OAK = 'https://example.com/oak';

test.each([
  [`${OAK}를`, OAK],
  [`${OAK},`, OAK],
  [OAK, OAK],
  [`${OAK}에서는`, OAK],
  ['https://example.com/wiki/한옥', 'https://example.com/wiki/한옥'],
  ['https://example.com/wiki/LG전자', 'https://example.com/wiki/LG전자'],
])('links only the address in %s', (text, address) => {
  vi.stubGlobal('ClipboardEvent', Event);
  vi.stubGlobal('DragEvent', Event);
  for (const type of ['typed', 'pasted']) {
    const editor = BlockNoteEditor.create({ schema: pageSchema, extensions: [linkEnds()] });
    editor.mount(document.body.appendChild(document.createElement('div')));
    if (type === 'pasted') editor.pasteHTML(`<p>See ${text} here</p>`);
    else for (const letters of [text, ' ']) editor.transact((change) => change.insertText(letters));
    const link = editor.domElement?.querySelector('a');
    expect([link?.textContent, link?.getAttribute('href')], type).toEqual([address, address]);
  }
});
