// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { BlockNoteViewRaw } from '@blocknote/react';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { selectInlineImages } from './selectInlineImages.ts';

test('deletes the clicked seal and not the text at the cursor', async () => {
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
  await expect.poll(() => document.querySelector('[data-loading-image]')).not.toBeNull();
  editor.setTextCursorPosition(editor.document[0]!, 'end');
  document.querySelector('[data-loading-image]')?.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  editor.transact((change) => change.deleteSelection());
  expect(editor.prosemirrorState.doc.textBetween(0, editor.prosemirrorState.doc.content.size, '|', '*')).toMatch(
    /Contract\|+Signed: {2}Mina Kim/,
  );
  root.unmount();
});
