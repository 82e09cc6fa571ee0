// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { dragImages } from './dragImages.ts';

test('drags an image with its block', () => {
  // The ids double as addresses, so the copied HTML shows which block was dragged.
  const initialContent = ['oak', 'ash'].map((id) => ({ id, type: 'image', props: { url: id } })) as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [dragImages()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const image = editor.domElement?.querySelector('[data-id=ash] img');
  const dragged = new Map<string, string>();
  const dataTransfer = {
    clearData() {},
    getData: () => '',
    setData: (type: string, text: string) => dragged.set(type, text),
    setDragImage() {},
  };
  // The event starts at the image itself and has to bubble to the editor, where the plugin looks
  // up the surrounding block by its id.
  image?.dispatchEvent(Object.assign(new Event('dragstart', { bubbles: true }), { dataTransfer }));
  expect(dragged.get('blocknote/html')).toMatch(/blockContainer.*data-url="ash"/);
  // The other image must stay behind, since only the block under the mouse is dragged.
  expect(dragged.get('blocknote/html')).not.toContain('oak');
});
