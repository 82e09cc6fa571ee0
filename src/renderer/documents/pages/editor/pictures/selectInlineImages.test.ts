// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { BlockNoteViewRaw } from '@blocknote/react';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { selectInlineImages } from './selectInlineImages.ts';

test('moves a dragged seal, and deletes a clicked one instead of the text at the cursor', async () => {
  const seal = { type: 'inlineImage', props: { url: 'tarvexbrd-asset:seal', name: 'seal.png' } };
  const blocks = [
    { type: 'paragraph', content: 'Contract' },
    { type: 'paragraph', content: ['Signed: ', seal, ' Mina Kim'] },
  ] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: blocks,
    extensions: [selectInlineImages()],
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(createElement(BlockNoteViewRaw, { editor: editor as never }));
  const shownSeal = () => document.querySelector('[data-inline-content-type=inlineImage]');
  await expect.poll(shownSeal).not.toBeNull();

  const dataTransfer = { clearData() {}, setData() {}, getData: () => '' };
  shownSeal()?.dispatchEvent(Object.assign(new Event('dragstart', { bubbles: true }), { dataTransfer }));
  const dragged = editor.prosemirrorView.dragging;
  expect([dragged?.slice.content.firstChild?.type.name, dragged?.move]).toEqual(['inlineImage', true]);

  editor.setTextCursorPosition(editor.document[0]!, 'end');
  shownSeal()?.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  editor.transact((change) => change.deleteSelection());
  expect(editor.prosemirrorState.doc.textBetween(0, editor.prosemirrorState.doc.content.size, '|', '*')).toMatch(
    /Contract\|+Signed: {2}Mina Kim/,
  );
  root.unmount();
});
