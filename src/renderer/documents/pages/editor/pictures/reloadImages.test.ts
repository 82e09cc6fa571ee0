// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { MISSING_IMAGE } from './pagePictures.ts';
import { reloadImages } from './reloadImages.ts';

test('shows images that were missing when the connection is back', async () => {
  let address = MISSING_IMAGE;
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'image', props: { url: 'tarvexbrd-asset:oak' } }] as PagePartialBlock[],
    extensions: [reloadImages()],
    resolveFileUrl: async () => address,
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const shown = () => editor.domElement?.querySelector('img')?.src;
  await expect.poll(shown).toBe(MISSING_IMAGE);
  address = 'data:image/png;base64,oak';
  dispatchEvent(new Event('online'));
  await expect.poll(shown).toBe(address);
});
